#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::linelog {
class LineWriter;
}

/// The launcher's settings are its process environment. It is complete before the first request, and then only read:
/// `os::GetEnv` (base/os/environment.h) gives any variable.
namespace lumeris::env {

/// Where the inventory is: the variables QZT_QJ_INVENTORY_ACCESS_*. Any of them may be empty.
struct InventoryAccess {
  std::string InventoryManagerProtocol;
  std::string InventoryManagerHost;
  std::string InventoryManagerPort;
  std::string InventoryManagerContextPath;  ///< "/" by default.
};

/// Gives the variables that have a default and are not set their defaults. Logs a failure.
bool CheckAndSetEnv(const linelog::LineWriter& log);

/// Fails at the first variable that is not set.
Result<InventoryAccess> LoadEnvironmentVariables();

}  // namespace lumeris::env
