#include <algorithm>
#include <csignal>
#include <cstdlib>

#include "base/net/listener.h"
#include "base/os/crash.h"
#include "base/os/environment.h"
#include "base/os/executable.h"
#include "base/os/signals.h"
#include "base/tasks/group.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "launch-service/logfile/rotating_file.h"
#include "launch-service/restapi/configure_api.h"
#include "launch-service/restapi/serve.h"
#include "launch-service/servicemanager/service_manager.h"
#include "launch-service/winini/winini.h"

namespace lumeris {
namespace {

using linelog::Level;
using servicemanager::Status;

constexpr int64_t DefaultPort = 25081;

constexpr errors::Named ErrCheckEnv{"CheckEnv error."};

/// Two levels above the folder of the program.
Result<std::string> GetHomeDirectory() {
  return path::Join(path::Dir(TRY(os::ExecutablePath())), "..", "..");
}

void ReportUnexpected(const linelog::Report& events, const Error& error) {
  events(Level::Error, text::Format("Unexpected error occurred: %v", error));
}

/// Lines that the log file refuses go to standard error.
class LogSink final : public io::Writer {
 public:
  explicit LogSink(std::string path) : file(std::move(path)) {}

  Result<> Write(std::string_view line) override { return file.Write(line) ? Result<>() : standardError.Write(line); }

 private:
  logfile::RotatingFile file;
  linelog::StreamSink standardError{stderr};
};

/// What the process does as a service.
class UjrwService {
 public:
  Result<> Start(const linelog::Report& events) {
    const std::string home = TRY_OR(GetHomeDirectory(), (ReportUnexpected(events, error), error));
    log.emplace(lines.emplace(logFile.emplace(path::Join(home, "log/ujrw-launcher/ujrw-launcher.log"))));
    const auto report = [this](Level level, std::string_view text) { log->Write(level, text); };
    logging::SetDefault(baseLog.emplace(report));
    for (const std::string_view name : {".system_environment", ".lumeris_host_info", ".vtr_customize"}) {
      if (const Result<> loaded = winini::LoadToEnvIgnoreSection(path::Join(home, "data/system", name)); !loaded) {
        log->Write(text::Format("Failed to load environment file: %s %v", name, loaded.Err()));
        events(Level::Error, text::Format("Error loading %s file: %v", name, loaded.Err()));
        return loaded;
      }
    }
    if (!env::CheckAndSetEnv(*log)) {
      events(Level::Error, ErrCheckEnv.Text);
      return ErrCheckEnv;
    }
    TRY_OR(transport::InitTransport(report), (events(Level::Error, error.Text()), error));
    TRY(os::CatchSignals({SIGINT, SIGTERM}));
    events(Level::Info, "Server started");  // First, for the server may end the process at once.
    running.Start([this, events](const Context& ctx) { return Run(ctx, events); });
    return {};
  }

  void Wait() { running.Wait().Ignore(); }

 private:
  static int64_t ChoosePort(const linelog::Report& events) {
    const std::optional<std::string> text = os::LookupEnv("LUMERIS_LAUNCHER_PORT");
    return text ? TRY_OR(text::ParseInt(*text), (ReportUnexpected(events, error), DefaultPort)) : DefaultPort;
  }

  [[noreturn]] static void Exit() { std::_Exit(EXIT_FAILURE); }

  Result<> Run(const Context& ctx, const linelog::Report& events) const {
    const auto fail = [this](const Error& error) {
      log->Write(text::Format("Failed to serve: %v", error));
      Exit();
    };
    const auto listener =
        TRY_OR(net::Listen(ctx, net::Network::TCP, text::Format(":%d", ChoosePort(events))), (fail(error), error));
    const Result<restapi::Settings> settings = restapi::ConfigureSettings(*log);
    if (!settings) {
      log->Write(Level::Fatal, settings.Err().Text());
      Exit();
    }
    restapi::UjrwLauncherAPI api;
    restapi::ConfigureAPI(api, *settings, *log);
    if (const Result<> served = restapi::ServeUntilInterrupted(*listener, restapi::Serve(std::move(api)), *log);
        !served) {
      fail(served.Err());
    }
    return {};
  }

  std::optional<LogSink> logFile;
  std::optional<linelog::OneLineSink> lines;
  std::optional<linelog::LineWriter> log;
  std::optional<linelog::ReportLogger> baseLog;
  tasks::Group running;
};

/// Whether the service is now as the verb wants it.
bool HasSucceeded(const servicemanager::Service& service, std::string_view verb, const linelog::Report& events) {
  if (verb == "uninstall") {
    return true;
  }
  const Result<Status> status = servicemanager::QueryStatus(service);
  if (!status) {
    events(Level::Error, "The status of the service could not be retrieved. See the Event Viewer or log files.");
    return false;
  }
  return *status == (verb == "start" || verb == "restart" ? Status::Running : Status::Stopped);
}

Result<> Control(const servicemanager::Service& service, std::string_view verb) {
  using enum servicemanager::Verb;
  constexpr std::pair<std::string_view, servicemanager::Verb> Verbs[] = {
      {"install", Install}, {"uninstall", Uninstall}, {"start", Start}, {"stop", Stop}, {"restart", Restart}};
  const auto* const known = std::ranges::find(Verbs, verb, [](const auto& entry) { return entry.first; });
  const Result<> outcome = known != std::end(Verbs) ? servicemanager::Control(service, known->second)
                                                    : errors::Format("Unknown action %s", verb);
  TRY_OR(outcome, errors::Format("Failed to %s %s: %w", verb, service.DisplayName, error));
  return {};
}

/// Returns the exit status.
int ControlService(const servicemanager::Service& service, std::string_view verb, const linelog::Report& events) {
  if (const Result<> outcome = Control(service, verb); !outcome) {
    events(Level::Error, text::Format("Failed (%s) : %v\n", verb, outcome.Err()));
    return EXIT_FAILURE;
  }
  tasks::Sleep({}, 1s).Ignore();
  if (HasSucceeded(service, verb, events)) {
    events(Level::Info, text::Format("Succeeded (%s)\n", verb));
  } else {
    events(Level::Error,
           text::Format("Failed (%s) : Unexpected error occurred. See the Event Viewer or log files.\n", verb));
  }
  return EXIT_SUCCESS;
}

int Main(std::span<char*> arguments) {
  static UjrwService launcher;
  const servicemanager::Service service{
      .Name = "LumerisLauncherService",
      .DisplayName = "Lumeris Launcher Service",
      .Description = "Lumeris Launcher Service",
      .Start = [](const linelog::Report& events) { return launcher.Start(events); },
      .Wait = [] { launcher.Wait(); },
      .Stop = [](const linelog::Report& events) { events(Level::Info, "Server stopped"); },
  };
  const Result<linelog::Report> events = servicemanager::OpenEvents(service.Name);
  if (!events) {
    return EXIT_FAILURE;
  }
  if (arguments.size() > 1) {
    return ControlService(service, arguments[1], *events);
  }
  return servicemanager::Run(service) ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  lumeris::os::ReportCrashes("ujrw-launcher-server (" BUILD_COMMIT ")");
  std::_Exit(lumeris::Main({arguments, static_cast<size_t>(count)}));  // Requests may still run.
}
