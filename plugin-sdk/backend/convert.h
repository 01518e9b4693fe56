#pragma once

#include <optional>

#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/resource.h"

// Sources that call the conversions must also include plugin-sdk/backend/pluginv2/services.h.
namespace pluginv2 {
class CallResourceRequest;
class DataQuery;
class DataSourceInstanceSettings;
class PluginContext;
class QueryDataRequest;
class QueryDataResponse;
class TimeRange;
}  // namespace pluginv2

namespace lumeris::backend {

/// The messages in which the host sends records to a plug-in's process. They keep nothing of the records.
///
/// Times and spans become milliseconds, cut toward zero. A time that 64 bits of nanoseconds cannot count wraps around,
/// and plug-ins know the unset time by the number that this gives.
struct ConvertToProtobuf {
  static ::pluginv2::PluginContext PluginContext(const backend::PluginContext& context);
  /// `Type` is not sent.
  static std::optional<::pluginv2::DataSourceInstanceSettings> DataSourceInstanceSettings(
      const std::optional<backend::DataSourceInstanceSettings>& settings);
  static ::pluginv2::TimeRange TimeRange(const backend::TimeRange& range);
  static ::pluginv2::DataQuery DataQuery(const backend::DataQuery& query);
  static ::pluginv2::QueryDataRequest QueryDataRequest(const backend::QueryDataRequest& request);
  static ::pluginv2::CallResourceRequest CallResourceRequest(const backend::CallResourceRequest& request);
};

struct ConvertFromProtobuf {
  /// Every response has a list of frames, if an empty one. One frame that does not decode fails the whole.
  static Result<backend::QueryDataResponse> QueryDataResponse(const ::pluginv2::QueryDataResponse& message);
};

}  // namespace lumeris::backend
