#pragma once

#include <map>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::flags {

inline constexpr errors::Named ErrHelp{"flag: help requested"};

/// What "-h" and "-help" are to a command that does not define them.
enum class Help { Request, UnknownFlag };

/// The flags of a command. They are written with one or two dashes, and their value after "=" or as the next
/// argument; a switch is set by its name alone, or given a value after "=".
class FlagSet {
 public:
  using Target = std::variant<bool*, std::string*, uint64_t*>;

  explicit FlagSet(std::string command, Help help = Help::Request) : command(std::move(command)), help(help) {}

  /// What `target` holds now is the default. It must outlive the set.
  void Add(std::string name, Target target, std::string help);

  /// Sets the targets and returns what follows the flags: all from the first other argument on, or after "--".
  /// A request for help fails with `ErrHelp`.
  Result<std::vector<std::string>> Parse(std::span<const std::string> arguments);

  /// Whether the flag was among the arguments, be it with its default.
  bool IsGiven(std::string_view name) const;

  /// The list of flags by name, with their help texts and defaults.
  std::string Usage() const;

 private:
  struct Flag {
    Target target;
    std::string description;
    bool isGiven = false;
  };

  std::string command;
  Help help;
  std::map<std::string, Flag, std::less<>> flags;
};

}  // namespace lumeris::flags
