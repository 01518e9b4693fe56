/*
 * Finds the command that a line of words names, reads flags on the way, and runs the action or
 * prints help. Execution::Run handles one level: it builds an Invocation, parses that command's
 * flags, then calls itself with the words that are left. The Invocations form a chain through
 * their pointers to the one above, which is how a command sees flags given before its name.
 */
#include "base/flags/command.h"

#include <algorithm>

#include "base/flags/flags.h"
#include "base/os/console.h"
#include "base/os/environment.h"
#include "base/text/strings.h"

namespace lumeris::flags {
namespace {

using Words = std::span<const std::string>;

/// Two columns.
class Table {
 public:
  void Add(std::string left, std::string_view right) { rows.emplace_back(std::move(left), right); }

  void Print(std::string_view title) const {
    size_t width = 0;
    for (const auto& [left, right] : rows) {
      width = std::max(width, left.size());
    }
    os::Print("\n%s:\n", title);
    for (const auto& [left, right] : rows) {
      // The subtraction can't wrap, as width is the longest left side. Next to "--folder value"
      // with 14 characters, "--quiet" with 7 gets 7 spaces of padding.
      os::Print("   %s%s  %s\n", left, std::string(width - left.size(), ' '), right);
    }
  }

 private:
  std::vector<std::pair<std::string, std::string>> rows;
};

std::string Describe(const Option& option) {
  std::string description = option.Usage;
  if (!option.Default.empty()) {
    description += text::Format(" (default: %q)", option.Default);
  }
  if (!option.Variable.empty()) {
    description += text::Format(" [$%s]", option.Variable);
  }
  return description;
}

void PrintHelp(const Command& command, std::string_view path) {
  const bool isGroup = !command.Commands.empty();
  os::Print("NAME:\n   %s - %s\n", path, command.Usage);
  os::Print("\nUSAGE:\n   %s [options] %s[arguments...]\n", path, isGroup ? "command [command options] " : "");
  if (!command.Version.empty()) {
    os::Print("\nVERSION:\n   %s\n", command.Version);
  }
  if (isGroup) {
    Table commands;
    for (const Command& each : command.Commands) {
      std::vector<std::string> names{each.Name};
      names.insert(names.end(), each.Aliases.begin(), each.Aliases.end());
      commands.Add(text::Join(names, ", "), each.Usage);
    }
    commands.Add("help, h", "Shows a list of commands or help for one command");
    commands.Print("COMMANDS");
  }
  Table options;
  for (const Option& option : command.Options) {
    options.Add(text::Concat("--", option.Name, option.IsSwitch ? "" : " value"), Describe(option));
  }
  if (!command.Version.empty()) {
    options.Add("--version, -v", "print the version");
  }
  options.Add("--help, -h", "show help");
  options.Print("OPTIONS");
}

// The result points into the group's own list; null means that neither a name nor an alias
// matches.
const Command* Find(const Command& group, std::string_view name) {
  const auto found = std::ranges::find_if(group.Commands, [name](const Command& command) {
    return command.Name == name || std::ranges::count(command.Aliases, name) != 0;
  });
  return found == group.Commands.end() ? nullptr : &*found;
}

/// One run of a program.
class Execution {
 public:
  Execution(const Command& program, std::string_view file) : program(program), file(file) {}

  Result<int> Run(const Command& command, const Invocation* above, Words words) const {
    Invocation invocation(command, above);
    const std::string path = invocation.Path();
    // A request for help arrives as an error, so it is told apart before the real failures and
    // ends with status 0.
    if (const Result<> parsed = invocation.Parse(words); parsed.Is(ErrHelp)) {
      PrintHelp(command, path);
      return 0;
    } else if (!parsed) {
      return parsed.Err();
    }
    // Comes before any look at the remaining words, so "shop -v stock none" prints the version and
    // does not complain about "none".
    if (!command.Version.empty() && invocation.Bool("version")) {
      os::Print("%s version %s\n", program.Name, program.Version);
      return 0;
    }
    const Words rest = invocation.Arguments();
    if (command.Commands.empty()) {
      return command.Action(invocation);
    }
    const bool asksForHelp = !rest.empty() && (rest.front() == "help" || rest.front() == "h");
    // True when no words are left, or when "help" stands alone; "help stock" goes on with the
    // second word.
    if (rest.size() == (asksForHelp ? 1 : 0)) {
      PrintHelp(command, path);
      return 0;
    }
    const std::string& name = rest[asksForHelp ? 1 : 0];
    const Command* next = Find(command, name);
    if (next == nullptr) {
      // The path begins with the program's name. Without it "shop stock" leaves " stock", which is
      // put behind the file as typed: "./shop stock --help".
      const std::string_view below = std::string_view(path).substr(program.Name.size());
      os::Print("%s: '%s' is not a %s command. See '%s%s --help'.\n", path, name, path, file, below);
      return 1;
    }
    if (asksForHelp) {
      PrintHelp(*next, text::Concat(path, " ", next->Name));
      return 0;
    }
    // The invocation in this stack frame outlives the nested run, which keeps a pointer to it.
    return Run(*next, &invocation, rest.subspan(1));
  }

 private:
  const Command& program;
  const std::string_view file;
};

}  // namespace

Invocation::Invocation(const Command& command, const Invocation* above) : command(command), above(above) {
  for (const Option& option : command.Options) {
    if (option.IsSwitch) {
      switches[option.Name] = false;
    } else {
      // The environment goes before the default, and a flag on the command line overwrites both in
      // Parse.
      const std::optional<std::string> set = option.Variable.empty() ? std::nullopt : os::LookupEnv(option.Variable);
      texts[option.Name] = set.value_or(option.Default);
    }
  }
  if (!command.Version.empty()) {
    switches["version"] = false;
  }
}

Result<> Invocation::Parse(Words words) {
  if (command.ReadsItsOwnFlags) {
    arguments.assign(words.begin(), words.end());
    return {};
  }
  FlagSet set(command.Name);
  // The set gets pointers to the map's values, which stay valid since a std::map does not move its
  // elements.
  for (auto& [name, target] : switches) {
    set.Add(name, &target, "");
  }
  for (auto& [name, target] : texts) {
    set.Add(name, &target, "");
  }
  if (!command.Version.empty()) {
    // Both spellings write the same value, whose entry the constructor has already made.
    set.Add("v", &switches["version"], "");
  }
  arguments = TRY(set.Parse(words));
  return {};
}

bool Invocation::Bool(std::string_view name) const {
  const auto found = switches.find(name);
  // A flag that this command declares hides one of the same name above, even when it wasn't given
  // here.
  return found != switches.end() ? found->second : above != nullptr && above->Bool(name);
}

std::string Invocation::String(std::string_view name) const {
  const auto found = texts.find(name);
  return found != texts.end() ? found->second : above != nullptr ? above->String(name) : "";
}

std::string Invocation::Path() const {
  return above == nullptr ? command.Name : text::Concat(above->Path(), " ", command.Name);
}

Result<int> Run(const Command& program, const std::vector<std::string>& words) {
  // A local copy, since Execution keeps only a view of it.
  const std::string file = words.empty() ? program.Name : words.front();
  return Execution(program, file).Run(program, nullptr, Words(words).subspan(words.empty() ? 0 : 1));
}

}  // namespace lumeris::flags
