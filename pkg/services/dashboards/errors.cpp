/*
 * Builds the JSON answer of a dashboard error, or none when its `Status` is empty.
 */
#include "pkg/services/dashboards/errors.h"

namespace lumeris::dashboards {

std::optional<json::Value> DashboardErr::Body() const {
  if (Status.empty()) {
    return std::nullopt;
  }
  return json::Value::Object({{"status", Status}, {"message", Text()}});
}

}  // namespace lumeris::dashboards
