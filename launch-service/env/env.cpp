/*
 * Fills in defaults for inventory variables that are not set, and reads the four variables into
 * one struct. The two functions share nothing but the process environment, so CheckAndSetEnv has
 * to run before LoadEnvironmentVariables wherever defaults are wanted.
 */
#include "launch-service/env/env.h"

#include "base/os/environment.h"
#include "suite/linelog/line_writer.h"
#include "suite/transport/transport.h"

namespace lumeris::env {
namespace {

constexpr std::string_view ProtocolKey = "QZT_QJ_INVENTORY_ACCESS_PROTOCOL";
constexpr std::string_view HostKey = "QZT_QJ_INVENTORY_ACCESS_HOST";
constexpr std::string_view PortKey = "QZT_QJ_INVENTORY_ACCESS_PORT";
constexpr std::string_view ContextPathKey = "QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH";

// The port has no entry, so it must be set from outside, or loading fails even after the defaults
// are in.
constexpr std::pair<std::string_view, std::string_view> EnvDefaults[] = {
    {ProtocolKey, "https"},
    {HostKey, transport::LocalHost},
    {ContextPathKey, "/"},
};

}  // namespace

bool CheckAndSetEnv(const linelog::LineWriter& log) {
  for (const auto& [name, value] : EnvDefaults) {
    // A variable that is set but empty counts as set: an empty host stays empty.
    if (os::LookupEnv(name)) {
      continue;
    }
    if (const Result<> set = os::SetEnv(name, value); !set) {
      log.Write(text::Format("Error setting default environment variable %s: %v", name, set.Err()));
      return false;
    }
  }
  return true;
}

Result<InventoryAccess> LoadEnvironmentVariables() {
  const auto load = [](std::string_view name, std::string_view what) -> Result<std::string> {
    if (std::optional<std::string> value = os::LookupEnv(name)) {
      return *std::move(value);
    }
    return errors::Format("loading inventory manager %s failed", what);
  };
  InventoryAccess access;
  // Each TRY returns at once, so the error names the first missing variable in this order.
  access.InventoryManagerProtocol = TRY(load(ProtocolKey, "protocol"));
  access.InventoryManagerHost = TRY(load(HostKey, "host"));
  access.InventoryManagerPort = TRY(load(PortKey, "port"));
  access.InventoryManagerContextPath = TRY(load(ContextPathKey, "path"));
  return access;
}

}  // namespace lumeris::env
