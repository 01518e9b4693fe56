#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "base/flags/flags.h"
#include "base/os/crash.h"
#include "base/os/environment.h"
#include "base/os/limits.h"
#include "base/os/signals.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "proxy/answers/answers.h"
#include "proxy/forwarding/router.h"
#include "suite/addresses/addresses.h"

namespace lumeris {
namespace {

using linelog::Level;

constexpr std::string_view ProgramName = "apigard-server";
constexpr std::string_view Version = "1.0.0";

constexpr std::string_view InternalIPKey = "LUMERIS_INTERNAL_IP";

/// They may be empty.
constexpr std::string_view RequiredEnvs[] = {
    "QZT_QJ_INVENTORY_ACCESS_PROTOCOL",
    "QZT_QJ_INVENTORY_ACCESS_HOST",
    "QZT_QJ_INVENTORY_ACCESS_PORT",
    InternalIPKey,
    "LUMERIS_APIGW_PORT",
    "VTR_CLIENT_ID",
    "VTR_CLIENT_SECRET",
    "VTR_ISSUER_URI",
    "VTR_AUTHORIZATION_URI",
    "VTR_TOKEN_URI",
    "VTR_USER_INFO_URI",
    "VTR_LOGOUT_URI",
    "VTR_SCOPES",
};

struct Address {
  std::string Host = "0.0.0.0";
  uint64_t Port = 25082;
};

Error NotSet(std::string_view name) {
  return errors::Format("Environment variable: %s not set.", name);
}

Result<> CheckEnv() {
  for (const std::string_view name : RequiredEnvs) {
    if (!os::LookupEnv(name)) {
      return NotSet(name);
    }
  }
  return addresses::ProductHost(os::GetEnv).empty() ? NotSet(InternalIPKey) : Result<>();
}

oidc::Settings ReadSignInSettings() {
  return {.ProductURL = addresses::ProductURL(os::GetEnv),
          .IssuerURI = os::GetEnv("VTR_ISSUER_URI"),
          .AuthorizationURI = os::GetEnv("VTR_AUTHORIZATION_URI"),
          .TokenURI = os::GetEnv("VTR_TOKEN_URI"),
          .UserInfoURI = os::GetEnv("VTR_USER_INFO_URI"),
          .LogoutURI = os::GetEnv("VTR_LOGOUT_URI"),
          .ClientID = os::GetEnv("VTR_CLIENT_ID"),
          .ClientSecret = os::GetEnv("VTR_CLIENT_SECRET"),
          .Scopes = os::GetEnv("VTR_SCOPES")};
}

resolver::Resolver NewResolver(const transport::Transports& transports, const linelog::LineWriter& log) {
  const std::string protocol = os::GetEnv("QZT_QJ_INVENTORY_ACCESS_PROTOCOL");
  const std::string host = os::GetEnv("QZT_QJ_INVENTORY_ACCESS_HOST");
  const std::string port = os::GetEnv("QZT_QJ_INVENTORY_ACCESS_PORT");
  const std::string contextPath = os::GetEnv("QZT_QJ_INVENTORY_ACCESS_URL_CONTEXT_PATH");
  return {{.Protocol = protocol, .Host = host, .Port = port, .ContextPath = contextPath}, transports, log};
}

/// Ends the process when the command line asks for something else than serving, or can't be understood.
Address ParseCommandLine(std::span<const std::string> arguments) {
  Address address;
  bool showsVersion = false;
  flags::FlagSet options{std::string(ProgramName)};
  options.Add("host", &address.Host, "Host Name");
  options.Add("port", &address.Port, "Port Number");
  options.Add("p", &address.Port, "Port Number");
  for (const char* name : {"version", "v"}) {
    options.Add(name, &showsVersion, "Print the version");
  }
  const Result<std::vector<std::string>> rest = options.Parse(arguments);
  if (rest.Is(flags::ErrHelp)) {
    std::fputs(options.Usage().c_str(), stdout);
    std::exit(EXIT_SUCCESS);
  }
  if (!rest || !rest->empty()) {
    const std::string reason = rest ? "unexpected argument: " + rest->front() : std::string(rest.Err().Text());
    std::fputs(text::Concat(reason, "\n\n", options.Usage()).c_str(), stderr);
    std::exit(EXIT_FAILURE);
  }
  if (showsVersion) {
    std::puts(text::Concat(ProgramName, " version ", Version).c_str());
    std::exit(EXIT_SUCCESS);
  }
  return address;
}

/// From now on SIGHUP, SIGINT, SIGTERM and SIGQUIT end the process with a line in the log.
Result<> LogTerminated(const linelog::LineWriter& log, tasks::Group& watch) {
  TRY(os::CatchSignals({SIGHUP, SIGINT, SIGTERM, SIGQUIT}));
  watch.Start([&log](const Context& ctx) -> Result<> {
    const int number = TRY(os::AwaitSignal(ctx));
    log.Print(Level::Info, "%s is being terminated with signal %d...", ProgramName, number);
    std::_Exit(128 + number);  // Requests may still run, and would miss what destructors take away.
  });
  return {};
}

/// Never succeeds.
Result<> Serve(std::span<const std::string> arguments, const linelog::LineWriter& log) {
  TRY(CheckEnv());
  const auto report = [&log](Level level, std::string_view text) { log.Write(level, text); };
  static const linelog::ReportLogger logger(report);
  logging::SetDefault(logger);
  const transport::Transports transports = TRY(transport::InitTransport(report));
  const Address address = ParseCommandLine(arguments);

  log.Print(Level::Info, "%s started. initializing...", ProgramName);
  tasks::Group watch;
  TRY(LogTerminated(log, watch));
  oidc::SignIn signIn(ReadSignInSettings(), transports.DefaultTransport, log, tasks::Clock::System());
  const resolver::Resolver resolver = NewResolver(transports, log);
  const std::string place = text::Format("%s:%d", addresses::BracketedHost(address.Host), address.Port);
  log.Print(Level::Info, "%s starting listening on %s...", ProgramName, place);
  return restserver::ListenAndServe(place, forwarding::NewRouter(signIn, resolver, transports, log));
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  lumeris::os::ReportCrashes(lumeris::text::Concat(lumeris::ProgramName, " (" BUILD_COMMIT ")"));
  std::signal(SIGPIPE, SIG_IGN);  // A peer that has gone away is a failed write, not the end of the process.
  lumeris::os::RaiseDescriptorLimit();
  static lumeris::linelog::StreamSink standardError(stderr);
  static lumeris::linelog::OneLineSink lines(standardError);
  static const lumeris::linelog::LineWriter log(lines);
  const std::vector<std::string> given(arguments + 1, arguments + count);
  const lumeris::Result<> outcome = lumeris::Serve(given, log);
  log.Write(lumeris::linelog::Level::Fatal, outcome.Err().Text());
  std::_Exit(EXIT_FAILURE);
}
