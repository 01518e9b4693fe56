#pragma once

#include <map>
#include <string>

#include "base/context/context.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::backend {

struct CheckHealthRequest {
  backend::PluginContext PluginContext;
  std::map<std::string, std::string> Headers;  ///< The caller's headers that are forwarded.
};

enum class HealthStatus : int64_t { Unknown = 0, Ok = 1, Error = 2 };

/// "UNKNOWN", "OK" or "ERROR"; the number of any other value.
std::string String(HealthStatus status);

struct CheckHealthResult {
  HealthStatus Status = HealthStatus::Unknown;
  std::string Message;
  std::string JSONDetails;
};

class CheckHealthHandler {
 public:
  virtual ~CheckHealthHandler() = default;

  /// Bad health is a result. An error means that there was no check.
  virtual Result<CheckHealthResult> CheckHealth(const Context& ctx, const CheckHealthRequest& request) = 0;
};

struct CollectMetricsRequest {
  backend::PluginContext PluginContext;
};

struct CollectMetricsResult {
  std::string PrometheusMetrics;  ///< In the text format.
};

}  // namespace lumeris::backend
