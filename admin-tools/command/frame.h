#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "admin-tools/command/tool.h"

/// What the administration tools share: their start and end, and all that they do to this machine.
namespace lumeris::command {

struct Option {
  std::string_view Name;
  /// In the help, with "%s" for the product's name. Without it the help doesn't show the option.
  std::string_view Usage{};
  bool IsSwitch = false;  ///< It takes no value.
};

/// The command line as it was given.
struct Invocation {
  std::map<std::string, std::string, std::less<>> Options;  ///< Those that were given, and not "=false".
  std::vector<std::string> Arguments;                       ///< What follows them.

  /// "" when there is none.
  std::string_view FirstArgument() const { return Arguments.empty() ? "" : std::string_view(Arguments.front()); }
};

/// A tool. Its texts appear in its help and its log file.
struct App {
  std::string_view Name;
  std::string_view Usage;
  std::string_view ArgsUsage = "[arguments...]";
  std::vector<Option> Options{};
  Result<> (*Action)(const Tool& tool, const Invocation& invocation) = nullptr;

  clilog::Mode Mode = clilog::Mode::Console;
  std::string_view StartMessage{};
  std::string_view EndMessage{};

  // Scripts may read what the tools write, so these small differences between them stay.
  std::string_view BetweenHelpSections = "\n";
  std::string_view AfterError{};
  int FailureStatus = 255;  ///< After an error that is no `CommandError`.
  /// Whether a log that was never opened is closed at the end, which writes one more line to standard error.
  bool ClosesUnopenedLog = true;
};

/// Runs a tool in its surroundings and returns the status with which the process is to end. Everything that it uses
/// begins at `root`. `arguments` begin with the program's name.
int RunApp(const App& app, std::string_view root, const std::vector<std::string>& arguments);

}  // namespace lumeris::command
