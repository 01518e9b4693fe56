#include "pkg/cmd/tessaly-server/commands/server.h"

#include <algorithm>
#include <array>
#include <csignal>

#include "base/errors/guard.h"
#include "base/flags/flags.h"
#include "base/os/console.h"
#include "base/os/memory.h"
#include "base/os/signals.h"
#include "base/tasks/clock.h"
#include "base/tasks/group.h"
#include "base/tasks/signal.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/cmd/tessaly-server/commands/diagnostics.h"
#include "pkg/infra/log/config.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/process/process.h"
#include "pkg/server/wiring/wiring.h"
#include "pkg/setting/load.h"
#include "pkg/setting/process.h"

namespace lumeris::commands {
namespace {

constexpr Duration ShutdownTimeout = 30s;

Result<std::unique_ptr<wiring::Graph>> LoadAndWire(const setting::CommandLineArgs& arguments,
                                                   wiring::Environment environment) {
  setting::Cfg cfg = TRY(setting::NewCfgFromArgs(arguments));
  return wiring::Initialize(std::move(cfg), std::move(environment));
}

struct ServerFlags {
  setting::CommandLineArgs settings;
  server::Options options;
  std::string packaging = "unknown";
  bool version = false;
  bool verboseVersion = false;
  ProfilingDiagnostics profiling;
  TracingDiagnostics tracing;
};

Result<ServerFlags> ParseFlags(std::span<const std::string> arguments) {
  ServerFlags parsed;
  std::string configOverrides;
  flags::FlagSet set("server");
  set.Add("config", &parsed.settings.Config, "path to config file");
  set.Add("homepath", &parsed.settings.HomePath, "path to Lumeris install/home path, defaults to working directory");
  set.Add("pidfile", &parsed.options.PidFile, "path to pid file");
  set.Add("packaging", &parsed.packaging, "describes the way Lumeris was installed");
  set.Add("configOverrides", &configOverrides,
          "Configuration options to override defaults as a string. e.g. cfg:default.paths.log=/dev/null");
  set.Add("v", &parsed.version, "prints current version and exits");
  set.Add("vv", &parsed.verboseVersion, "prints current version, all dependencies and exits");
  set.Add("profile", &parsed.profiling.Enabled, "Turn on pprof profiling");
  set.Add("profile-addr", &parsed.profiling.Addr, "Define custom address for profiling");
  set.Add("profile-port", &parsed.profiling.Port, "Define custom port for profiling");
  set.Add("tracing", &parsed.tracing.Enabled, "Turn on tracing");
  set.Add("tracing-file", &parsed.tracing.File, "Define tracing output file");

  const Result<std::vector<std::string>> rest = set.Parse(arguments);
  if (!rest) {
    if (!rest.Is(flags::ErrHelp)) {
      os::PrintError("%s\n", rest.Err());
    }
    os::PrintError("%s", set.Usage());
    return rest.Err();
  }
  parsed.settings.Args = text::Split(configOverrides, " ");
  parsed.settings.Args.insert(parsed.settings.Args.end(), rest->begin(), rest->end());
  return parsed;
}

void PrintVersion(const Build& build, bool withDependencies) {
  os::Print("Version %s (commit: %s, branch: %s)\n", build.Version, build.Commit, build.Branch);
  if (withDependencies) {
    os::Print("Dependencies:\n%s\n", text::Join(build.Dependencies, "\n"));
  }
}

void RecordBuild(const Build& build, std::string_view packaging) {
  constexpr std::array<std::string_view, 6> Packagings{"dev", "deb", "rpm", "docker", "brew", "hosted"};
  const bool isKnown = std::ranges::find(Packagings, packaging) != Packagings.end();

  int64_t stamp = text::ParseInt(build.Stamp).Or(0);
  if (stamp == 0) {
    stamp = tasks::Clock::System().Now().Unix();
  }
  setting::MutableProcess().Build = {build.Version, build.Commit, build.Branch, stamp,
                                     std::string(isKnown ? packaging : "unknown")};
  metrics::Catalogue::Default().SetBuildInformation(build.Version, build.Commit, build.Branch, stamp);
}

void WarnOfElevatedPrivileges() {
  const Result<bool> elevated = process::IsRunningWithElevatedPrivileges();
  if (!elevated.Ok()) {
    os::PrintError("Error checking server process execution privilege. error: %s\n", elevated.Err());
  } else if (*elevated) {
    os::Print("Lumeris server is running with elevated privileges. This is not recommended\n");
  }
}

/// Acts on signals up to the first that asks for the end, and returns that. Later ones have no effect.
Result<std::string> AwaitEndSignal(const Context& ctx) {
  int signal = TRY(os::AwaitSignal(ctx));
  for (; signal == SIGHUP; signal = TRY(os::AwaitSignal(ctx))) {
    if (const Result<> reloaded = log::Reload(); !reloaded) {
      os::PrintError("Failed to reload loggers: %s\n", reloaded.Err());
    }
  }
  return text::Format("System signal: %s", signal == SIGINT ? "interrupt" : "terminated");
}

Result<> StartAndRun(const Build& build, const ServerFlags& flags) {
  const auto trace = MUST(TraceFile::Start(flags.tracing));
  RecordBuild(build, flags.packaging);
  WarnOfElevatedPrivileges();

  Result<std::unique_ptr<wiring::Graph>> graph;
  const CancelScope starting = Context::Background().WithCancel();
  tasks::Signal started;
  tasks::Group listener;
  const auto handleSignals = [&]() -> Result<> {
    TRY(os::CatchSignals({SIGHUP, SIGINT, SIGTERM}));
    listener.Start([&](const Context& ctx) -> Result<> {
      const std::string reason = TRY(AwaitEndSignal(ctx));
      starting.Cancel();
      TRY(started.Wait(ctx));
      if (!(*graph)->Server->Shutdown(ctx.WithTimeout(ShutdownTimeout), reason)) {
        os::PrintError("Timed out waiting for server to shut down\n");
      }
      return {};
    });
    return {};
  };

  graph = LoadAndWire(flags.settings, {.Clock = tasks::Clock::System(),
                                       .Metrics = metrics::Catalogue::Default(),
                                       .Options = flags.options,
                                       .BeforePlugins = handleSignals,
                                       .Starting = starting});
  if (!graph) {
    os::PrintError("Failed to start Lumeris. error: %s\n", graph.Err());
    return graph.Err();
  }
  started.Set();
  tasks::Group trimming;
  trimming.Start([](const Context& ctx) { return os::ReturnFreedMemory(ctx, tasks::Clock::System()); });
  server::Server& server = *(*graph)->Server;
  Result<> outcome = server.Run();
  return server.ExitCode(outcome) == 0 ? Result<>() : outcome;
}

Result<> ExecuteServer(const Build& build, const ServerFlags& flags) {
  Result<> outcome = errors::Guard([&] { return StartAndRun(build, flags); });
  if (const auto* caught = outcome ? nullptr : outcome.Err().Payload<errors::Caught>()) {
    log::New("cli").Report("Critical error", "reason", caught->Reason, "stackTrace", caught->Stack);
  }
  if (const Result<> closed = log::Close(); !closed) {
    os::PrintError("Failed to close log: %s\n", closed.Err());
  }
  return outcome;
}

Result<> Run(const Build& build, std::span<const std::string> arguments) {
  ServerFlags flags = TRY(ParseFlags(arguments));
  if (flags.version || flags.verboseVersion) {
    PrintVersion(build, flags.verboseVersion);
    return {};
  }
  TRY(flags.profiling.OverrideWithEnv());
  TRY(flags.tracing.OverrideWithEnv());
  const auto profiling = StartProfiling(flags.profiling);
  return ExecuteServer(build, flags);
}

}  // namespace

int RunServer(const Build& build, std::span<const std::string> arguments) {
  const Result<> outcome = Run(build, arguments);
  if (!outcome) {
    os::PrintError("%s\n", outcome.Err());
    return 1;
  }
  return 0;
}

}  // namespace lumeris::commands
