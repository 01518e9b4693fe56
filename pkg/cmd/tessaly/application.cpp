#include "pkg/cmd/tessaly/application.h"

#include <unistd.h>

#include "base/flags/flags.h"
#include "base/os/console.h"

namespace lumeris::tessaly {
namespace {

constexpr std::string_view Name = "lumeris";

struct Command {
  std::string_view name;
  std::string_view usage;
  int (*run)(const commands::Build& build, std::span<const std::string> arguments);
};

constexpr Command Commands[] = {
    {"server", "server <server options>", commands::RunServer},
};

void PrintHelp(const commands::Build& build) {
  os::Print("NAME:\n   %s - Lumeris server and command line interface\n\n", Name);
  os::Print("USAGE:\n   %s [global options] command [command options] [arguments...]\n\n", Name);
  os::Print("VERSION:\n   %s\n\nAUTHOR:\n   The Lumeris team\n\nCOMMANDS:\n", build.Version);
  for (const Command& command : Commands) {
    os::Print("   %-8s %s\n", command.name, command.usage);
  }
  os::Print("   help, h  shows this list\n\n");
  os::Print("GLOBAL OPTIONS:\n   --help, -h     show help\n   --version, -v  print the version\n");
}

std::string Red(std::string_view words) {
  return text::Format(isatty(STDOUT_FILENO) != 0 ? "\x1b[31m%s\x1b[0m" : "%s", words);
}

}  // namespace

int RunApplication(const commands::Build& build, const std::vector<std::string>& arguments) {
  bool showVersion = false;
  flags::FlagSet options{std::string(Name)};
  options.Add("version", &showVersion, "");
  options.Add("v", &showVersion, "");
  const Result<std::vector<std::string>> parsed =
      options.Parse(std::span(arguments).subspan(arguments.empty() ? 0 : 1));
  if (!parsed && !parsed.Is(flags::ErrHelp)) {
    os::Print("%s: %s %s\n", Red("Error"), Red("✗"), parsed.Err());
    return 1;
  }
  if (showVersion) {
    os::Print("%s version %s\n", Name, build.Version);
    return 0;
  }

  const std::vector<std::string> words = parsed.Or({});
  if (words.empty() || words.front() == "help" || words.front() == "h") {
    PrintHelp(build);
    return 0;
  }
  for (const Command& command : Commands) {
    if (command.name == words.front()) {
      return command.run(build, std::span(words).subspan(1));
    }
  }
  os::Print("%s: '%s' is not a %s command. See '%s --help'.\n", Name, words.front(), Name, arguments.front());
  return 1;
}

}  // namespace lumeris::tessaly
