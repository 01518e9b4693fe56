#pragma once

#include <memory>

#include "base/net/listener.h"
#include "pkg/server/server.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/setting/load.h"

namespace lumeris::wiring {

/// Builds every service of the server, once each and in a fixed order. When it returns, the database is migrated, all
/// routes are registered and the server is ready to run. The first step that fails ends it, with that step's error.
///
/// Once for a process: it loads the process's settings and fills its metrics registry.
/// With a `listener` the HTTP server serves on that.
Result<std::unique_ptr<Graph>> Initialize(const setting::CommandLineArgs& arguments, const server::Options& options,
                                          std::unique_ptr<net::Listener> listener = nullptr);

}  // namespace lumeris::wiring
