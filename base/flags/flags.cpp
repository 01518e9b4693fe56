/*
 * Reads a command's flags into variables that the caller owns, and describes them for a usage
 * text. Add binds a name to a target and composes the description at once, while the target still
 * holds its default; Parse later overwrites the targets, going through the arguments from left to
 * right. The pointer type of the target picks the overloads of Describe and Assign, so a new kind
 * of flag needs both. When Parse fails, flags read before that point keep their new values.
 */
#include "base/flags/flags.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::flags {
namespace {

Result<> Assign(bool* target, std::string_view value) {
  *target = TRY(text::ParseBool(value));
  return {};
}

Result<> Assign(std::string* target, std::string_view value) {
  *target = value;
  return {};
}

Result<> Assign(uint64_t* target, std::string_view value) {
  *target = TRY(text::ParseUint(value, text::BaseFromPrefix));
  return {};
}

std::string Describe(const bool* initial, std::string_view help) {
  return text::Format("\n    \t%s%s", help, *initial ? " (default true)" : "");
}

std::string Describe(const std::string* initial, std::string_view help) {
  return text::Format(" string\n    \t%s%s", help, initial->empty() ? "" : text::Format(" (default %q)", *initial));
}

std::string Describe(const uint64_t* initial, std::string_view help) {
  return text::Format(" uint\n    \t%s%s", help, *initial == 0 ? "" : text::Format(" (default %d)", *initial));
}

}  // namespace

void FlagSet::Add(std::string name, Target target, std::string help) {
  flags[std::move(name)] = {target, std::visit([&](auto* initial) { return Describe(initial, help); }, target)};
}

Result<std::vector<std::string>> FlagSet::Parse(std::span<const std::string> arguments) {
  auto next = arguments.begin();
  // A lone "-" is an ordinary argument and ends the flags.
  while (next != arguments.end() && next->starts_with('-') && *next != "-") {
    const std::string_view argument = *next++;
    if (argument == "--") {
      break;
    }
    const text::Halves written = text::Cut(argument.substr(argument.starts_with("--") ? 2 : 1), "=");
    const std::string_view name = written.Before;
    if (name.empty() || name.starts_with('-')) {
      return errors::Format("bad flag syntax: %s", argument);
    }
    const auto flag = flags.find(name);
    if (flag == flags.end()) {
      // Decided only after the search, so a command may define its own "h" or "help".
      const bool asksForHelp = help == Help::Request && (name == "h" || name == "help");
      return asksForHelp ? ErrHelp : errors::Format("flag provided but not defined: -%s", name);
    }

    std::string_view value = written.After;
    // "-config=" counts as having a value: it sets an empty string and leaves the next argument
    // alone.
    if (!written.Found) {
      const bool isSwitch = std::holds_alternative<bool*>(flag->second.target);
      if (!isSwitch && next == arguments.end()) {
        return errors::Format("flag needs an argument: -%s", name);
      }
      // Whatever comes next is taken, dashes or not: "--config -v" sets config to "-v". A switch
      // takes nothing, so "-v false" turns v on and leaves "false" over.
      value = isSwitch ? std::string_view("true") : *next++;
    }
    TRY_OR(std::visit([value](auto* target) { return Assign(target, value); }, flag->second.target),
           errors::Format("invalid value %q for flag -%s: %w", value, name, error));
    flag->second.isGiven = true;
  }
  return std::vector<std::string>(next, arguments.end());
}

bool FlagSet::IsGiven(std::string_view name) const {
  const auto flag = flags.find(name);
  return flag != flags.end() && flag->second.isGiven;
}

std::string FlagSet::Usage() const {
  std::string usage = text::Format("Usage of %s:\n", command);
  for (const auto& [name, flag] : flags) {
    usage += text::Format("  -%s%s\n", name, flag.description);
  }
  return usage;
}

}  // namespace lumeris::flags
