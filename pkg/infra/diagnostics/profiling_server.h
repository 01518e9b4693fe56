#pragma once

#include <memory>
#include <string_view>

#include "base/tasks/group.h"

namespace lumeris::http {
class Server;
}

namespace lumeris::net {
class Listener;
}

namespace lumeris::diagnostics {

/// Serves the process's profiles over plain HTTP to anybody who can connect; /debug/pprof/ lists them.
/// Destroying it breaks off the profiles that are being taken.
class ProfilingServer {
 public:
  /// Listens on "host:port". Only if that succeeds does it start the recording of waits and allocations, which then
  /// goes on for the rest of the process's life.
  static Result<std::unique_ptr<ProfilingServer>> Start(std::string_view address);
  ~ProfilingServer();

 private:
  ProfilingServer() = default;

  std::unique_ptr<net::Listener> listener;
  std::unique_ptr<http::Server> server;
  tasks::Group serving;
};

}  // namespace lumeris::diagnostics
