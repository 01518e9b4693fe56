/*
 * Turns a health status into text; a value outside the enumeration passes the switch and is
 * printed as its number.
 */
#include "plugin-sdk/backend/diagnostics.h"

#include <utility>

namespace lumeris::backend {

std::string String(HealthStatus status) {
  switch (status) {
    case HealthStatus::Unknown:
      return "UNKNOWN";
    case HealthStatus::Ok:
      return "OK";
    case HealthStatus::Error:
      return "ERROR";
  }
  return std::to_string(std::to_underlying(status));
}

}  // namespace lumeris::backend
