#pragma once

#include "base/http/client.h"
#include "launch-service/env/env.h"
#include "suite/transport/transport.h"

namespace lumeris::restapi {

/// How the operations reach other servers. Made once, before the first request, and never changed.
struct Settings {
  /// For the inventory: `Transports.For(host)`.
  transport::Transports Transports;
  env::InventoryAccess Inventory;
  /// For the Ardentix servers. It trusts whom the default transport trusts, gives each call 20 seconds and follows no
  /// redirect: a 3xx is an answer like any other.
  http::Client LauncherClient;
};

/// Logs the certificates that it loads. Fails when nobody can be trusted, or a variable for the inventory is missing.
Result<Settings> ConfigureSettings(const linelog::LineWriter& log);

}  // namespace lumeris::restapi
