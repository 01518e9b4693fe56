#pragma once

#include "base/tasks/group.h"
#include "pkg/server/wiring/graph.h"

namespace lumeris::cli::runner {

/// The server's services up to those of users, for the calls of one command: nothing listens, and nothing runs in the
/// background but the plug-ins that have processes, which end with this object.
class Runner {
 public:
  static Result<std::unique_ptr<Runner>> Initialize(setting::Cfg cfg);

  /// For all that the command does. It ends when a signal asks the process to end.
  const Context& GetContext() const { return running; }

  wiring::Graph Services;

 private:
  Runner() = default;

  /// From now on a signal no longer ends the process itself, which would leave plug-ins behind.
  Result<> HandleSignals();

  const CancelScope running = Context::Background().WithCancel();
  tasks::Group listener;
};

}  // namespace lumeris::cli::runner
