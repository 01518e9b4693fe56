/*
 * Takes a tool from its command line to its exit status. `RunApp` opens the log first, because the
 * later steps report to it. `RunLogged` then loads the environment, sets up the transports, which
 * depend on it, and reads the edition, before `Execute` parses the options and calls the tool's
 * action. A step that fails returns its own status, and an opened log gets its last entry however
 * the run ended.
 */
#include "admin-tools/command/frame.h"

#include <algorithm>
#include <array>
#include <csignal>

#include "admin-tools/command/suite_files.h"
#include "base/flags/flags.h"
#include "base/os/console.h"
#include "base/text/path.h"
#include "base/text/strings.h"

namespace lumeris::command {
namespace {

// Failures before the tool's own work. 255 is also the default of `App::FailureStatus`, so that
// status alone doesn't tell the two apart.
enum StartFailure { TransportFailed = 253, EnvironmentFailed = 254, LoggerFailed = 255 };

constexpr std::array EnvVarKeysForTransport = {transport::SkipVerificationKey, transport::CertificateFolderKey};

void InitializeEdition(Tool& tool) {
  const std::string path = tool.Folders.Install + "/system/.lumeris_edition";
  propertyfile::Properties data;
  // A missing edition file doesn't stop the tool: it is logged, and `tool.Edition` keeps the value
  // it had.
  if (const Result<> loaded = propertyfile::LoadPropertyFile(path, data); !loaded) {
    tool.Log.PutErrLog("fail to load %s : %s", path, loaded.Err());
    return;
  }
  const std::string& value = data["EDITION"];
  tool.Log.PutInfoLog("edition : %s", value);
  tool.Edition = edition::ResolveEdition(value);
}

/// The options with their usage texts in one column.
std::string DescribeOptions(const std::vector<Option>& options, std::string_view productName) {
  const auto nameOf = [](const Option& option) {
    return text::Concat("--", option.Name, option.IsSwitch ? "" : " value");
  };
  std::vector<Option> visible;
  size_t width = 0;
  for (const Option& option : options) {
    if (!option.Usage.empty()) {
      visible.push_back(option);
      width = std::max(width, nameOf(option).size());
    }
  }
  return text::Join(visible, "\n   ", [&](const Option& option) {
    std::string line = nameOf(option);
    // The column starts two blanks after the longest name. With "--applicationName value" of 23
    // characters the texts begin after 25, so "--vtrUri value" with 14 gets 11 blanks.
    line.resize(width + 2, ' ');
    return line + text::ReplaceAll(option.Usage, "%s", productName);
  });
}

void ShowHelp(const App& app, const Tool& tool, std::string_view program) {
  // A tool without visible options still gets the last line, which then has just its three blanks.
  os::Print("NAME:\n   %s - %s\n%sUSAGE:\n   %s %s\n%s   %s\n", app.Name, app.Usage, app.BetweenHelpSections,
            path::Base(program), app.ArgsUsage, app.BetweenHelpSections,
            DescribeOptions(app.Options, tool.ProductShortDisplayName()));
}

Result<Invocation> Parse(const App& app, std::span<const std::string> arguments) {
  struct Value {
    std::string Text;
    bool IsOn = false;
  };
  // The flags keep pointers to these values while more are added. A map doesn't move its elements
  // when it grows; a vector would, and leave the earlier pointers dangling.
  std::map<std::string_view, Value> values;
  flags::FlagSet flags{std::string(app.Name), flags::Help::UnknownFlag};
  for (const Option& option : app.Options) {
    Value& value = values[option.Name];
    const flags::FlagSet::Target target =
        option.IsSwitch ? flags::FlagSet::Target(&value.IsOn) : flags::FlagSet::Target(&value.Text);
    flags.Add(std::string(option.Name), target, "");
  }
  Invocation invocation;
  invocation.Arguments = TRY(flags.Parse(arguments));
  for (const Option& option : app.Options) {
    const Value& value = values[option.Name];
    // A switch counts when it ended up on, so "=false" leaves it out. An option with a value
    // counts once it was given, even with an empty text.
    if (option.IsSwitch ? value.IsOn : flags.IsGiven(option.Name)) {
      invocation.Options.emplace(option.Name, value.Text);
    }
  }
  return invocation;
}

Result<> Execute(const App& app, const Tool& tool, std::span<const std::string> arguments) {
  // The first argument is the program's name, so the list must not be empty.
  const Result<Invocation> invocation = Parse(app, arguments.subspan(1));
  if (!invocation) {
    // Printed directly and not through the log, so a tool in background mode shows it as well.
    os::Print("Incorrect Usage. %s\n\n", invocation.Err());
    ShowHelp(app, tool, arguments.front());
    return invocation.Err();
  }
  return app.Action(tool, *invocation);
}

int RunLogged(const App& app, Tool& tool, std::span<const std::string> arguments) {
  const Result<> loaded = propertyfile::LoadEnvFile(SystemEnvPath(tool.Folders), EnvVarKeysForTransport);
  if (!loaded) {
    tool.Log.Stderr("%s", loaded.Err());
    return EnvironmentFailed;
  }
  const auto report = [&tool](linelog::Level level, std::string_view text) {
    // Levels other than errors are all logged as information.
    tool.Log.Put(level == linelog::Level::Error ? level : linelog::Level::Info, text);
  };
  const Result<transport::Transports> transports = transport::InitTransport(report, transport::ToolMessages);
  if (!transports) {
    tool.Log.Stderr("%s", transports.Err());
    return TransportFailed;
  }
  tool.Transports = *transports;
  InitializeEdition(tool);

  if (!app.StartMessage.empty()) {
    tool.Log.PutInfoLog("%s", app.StartMessage);
  }
  if (const Result<> outcome = Execute(app, tool, arguments); !outcome) {
    tool.Log.Stderr("%s%s", outcome.Err(), app.AfterError);
    // An action chooses its own exit status, and whether the help follows, by returning an error
    // that carries a `CommandError`.
    const auto* error = outcome.Err().Payload<CommandError>();
    if (error != nullptr && error->ShowUsage) {
      ShowHelp(app, tool, arguments.front());
    }
    return error != nullptr ? error->CmdExitCode : app.FailureStatus;
  }
  if (!app.EndMessage.empty()) {
    tool.Log.PutInfoLog("%s", app.EndMessage);
  }
  return 0;
}

}  // namespace

int RunApp(const App& app, std::string_view root, const std::vector<std::string>& arguments) {
  std::signal(SIGPIPE, SIG_IGN);  // A peer that has gone away is a failed write, not the end of the process.
  Tool tool(root);
  const Result<> opened = tool.Log.Open(text::Format("%s/cli/%s.log", tool.Folders.Log, app.Name), app.Mode);
  if (!opened) {
    // The log can't take this message, so it goes straight to standard error, whatever the tool's
    // mode.
    os::PrintError("TZRM61024-E Initialization failed: %s\n", opened.Err());
    if (app.ClosesUnopenedLog) {
      tool.Log.Close();
    }
    return LoggerFailed;
  }
  const int status = RunLogged(app, tool, arguments);
  tool.Log.Close();
  return status;
}

}  // namespace lumeris::command
