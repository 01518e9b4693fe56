#pragma once

#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/tsdb/influxdb/models/datasource_info.h"
#include "plugin-sdk/backend/data.h"
#include "plugin-sdk/backend/datasource/instance_provider.h"
#include "plugin-sdk/backend/diagnostics.h"

namespace lumeris::httpclient {
class Provider;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::influxdb {

/// The back end "influxdb". A data source speaks one of two languages: the queries of a request in InfluxQL travel as
/// one HTTP request, those in Flux (pkg/tsdb/influxdb/flux) one by one.
class Service final : public backend::QueryDataHandler, public backend::CheckHealthHandler {
 public:
  Service(const httpclient::Provider& clients, const tasks::Clock& clock);

  /// In InfluxQL, whatever fails before the answer is there fails the whole request.
  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;

  /// Counts the measurements or buckets.
  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override;

 private:
  Result<http::Request> CreateRequest(const Context& ctx, const models::DatasourceInfo& info,
                                      std::string_view query) const;
  backend::CheckHealthResult CheckFluxHealth(const Context& ctx, const models::DatasourceInfo& info,
                                             const backend::CheckHealthRequest& request) const;
  backend::CheckHealthResult CheckInfluxQLHealth(const Context& ctx, const models::DatasourceInfo& info) const;
  /// Healthy when there is a first field, whose rows are the counted things.
  backend::CheckHealthResult JudgeAnswer(backend::QueryDataResponse response, std::string_view things,
                                         std::string_view ifFailed, std::string_view ifEmpty) const;
  backend::CheckHealthResult GetHealthCheckMessage(std::string_view message,
                                                   const std::optional<Error>& error = {}) const;

  const tasks::Clock& clock;
  const log::Logger glog;
  backend::instancemgmt::InstanceManager<models::DatasourceInfo> im;
};

}  // namespace lumeris::influxdb
