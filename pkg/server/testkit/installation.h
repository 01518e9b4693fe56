#pragma once

#include <csignal>
#include <memory>
#include <string>
#include <vector>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::testkit {

/// The built program with its conf and public folders in a home of its own, run by a user without privileges. For
/// what only a process shows: arguments, signals, exits, files. Fixtures derive from it, in a program that the build
/// makes after `tessaly`.
class Installation {
 public:
  Installation();

  /// The command that runs the server on `port`, with more arguments.
  Command Server(const std::vector<std::string>& arguments = {}) const;

  /// Returns when it listens.
  static std::unique_ptr<Process> Start(const Command& command);

  /// Expects a clean exit, and returns all that the server wrote.
  static std::string Stop(Process& server, int signal = SIGTERM);

  const TempFolder home;
  const std::string port = std::to_string(FreePort());
  const std::string address = "127.0.0.1:" + port;
};

}  // namespace lumeris::testkit
