#include "pkg/cmd/tessaly/application.h"

#include "base/errors/guard.h"
#include "base/flags/command.h"
#include "base/os/console.h"
#include "base/os/paint.h"
#include "pkg/cmd/tessaly-cli/commands/commands.h"

namespace lumeris::tessaly {

int RunApplication(const commands::Build& build, const std::vector<std::string>& arguments) {
  const flags::Command application{
      .Name = "lumeris",
      .Usage = "Lumeris server and command line interface",
      .Version = build.Version,
      .Commands = {cli::commands::CLICommand(build),
                   {.Name = "server",
                    .Usage = "server <server options>",
                    .Action =
                        [&](const flags::Invocation& line) { return commands::RunServer(build, line.Arguments()); },
                    .ReadsItsOwnFlags = true}},
  };
  int status = 0;
  const Result<> outcome = errors::Guard([&]() -> Result<> {
    status = TRY(flags::Run(application, arguments));
    return {};
  });
  if (!outcome) {
    os::Print("%s: %s %s\n", os::Paint(os::Color::Red, "Error"), os::Paint(os::Color::Red, "✗"), outcome.Err());
    return 1;
  }
  return status;
}

}  // namespace lumeris::tessaly
