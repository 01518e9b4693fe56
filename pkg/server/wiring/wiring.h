#pragma once

#include <functional>
#include <memory>

#include "base/net/listener.h"
#include "pkg/server/server.h"
#include "pkg/server/wiring/graph.h"

namespace lumeris::wiring {

/// What the server takes from its process, and a test brings itself. The clock and the metrics outlive the graph.
struct Environment {
  tasks::Clock& Clock;
  metrics::Catalogue& Metrics;  ///< Takes the metrics of one server only.
  server::Options Options;
  std::unique_ptr<net::Listener> Listener;  ///< If there is one, the HTTP server serves on that.
  /// Called before the first process of a plug-in is started. A server that a signal kills would leave that behind.
  std::function<Result<>()> BeforePlugins;
  Context Starting;  ///< Once it ends, no plug-in's process is waited for.
};

/// Builds every service of the server, once each and in a fixed order. When it returns, the database is migrated, all
/// routes are registered and the server is ready to run. The first step that fails ends it, with that step's error.
Result<std::unique_ptr<Graph>> Initialize(setting::Cfg cfg, Environment environment);

}  // namespace lumeris::wiring
