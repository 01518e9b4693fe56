#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::flags {

class Invocation;

/// A flag of a command, which is also one of all commands below it.
struct Option {
  std::string Name;
  std::string Usage;
  bool IsSwitch = false;  ///< It takes no value.
  std::string Default{};
  std::string Variable{};  ///< Of the environment; it gives the value where the command line doesn't.
};

/// A program, or one of its commands, with those below it. Each has the flag "help", and one with commands below it
/// also has the command "help".
struct Command {
  std::string Name;
  std::string Usage;
  std::vector<std::string> Aliases{};
  std::string Version{};  ///< If there is one, the flag "version" shows it, whatever follows.
  std::vector<Option> Options{};
  std::vector<Command> Commands{};
  /// Returns the exit status. A command without an action shows its help.
  std::function<Result<int>(const Invocation&)> Action{};
  bool ReadsItsOwnFlags = false;  ///< All that follows its name are its arguments.
};

/// A command as it was given.
class Invocation {
 public:
  Invocation(const Command& command, const Invocation* above);

  /// Takes this command's flags, and keeps what follows them. Fails with `ErrHelp` as `FlagSet` does.
  Result<> Parse(std::span<const std::string> words);

  // A flag is looked up in this command first, then in each above it. One that none of them has is false or empty.
  bool Bool(std::string_view name) const;
  std::string String(std::string_view name) const;

  const std::vector<std::string>& Arguments() const { return arguments; }

  /// The names of the commands down to this one.
  std::string Path() const;

 private:
  const Command& command;
  const Invocation* const above;
  std::map<std::string, bool, std::less<>> switches;
  std::map<std::string, std::string, std::less<>> texts;
  std::vector<std::string> arguments;
};

/// Runs the command that the words name and returns its exit status. The first word is the program's own name.
Result<int> Run(const Command& program, const std::vector<std::string>& words);

}  // namespace lumeris::flags
