#include <csignal>
#include <cstdlib>

#include "base/os/crash.h"
#include "base/os/environment.h"
#include "base/os/limits.h"
#include "base/text/strings.h"
#include "inventory/inventory/router.h"
#include "suite/addresses/addresses.h"
#include "suite/transport/transport.h"

namespace lumeris::inventory {
namespace {

constexpr std::string_view PortKey = "LUMERIS_INVENTORY_PORT";

/// An installation without the VTR variables is not connected to the sign-on server yet.
constexpr std::string_view RequiredEnvs[] = {PortKey, "VTR_CLIENT_ID", "VTR_CLIENT_SECRET", "VTR_TOKEN_URI"};

Result<> CheckEnv() {
  for (const std::string_view name : RequiredEnvs) {
    if (os::GetEnv(name).empty()) {
      return errors::Format("Environment variable: %s does not set.", name);
    }
  }
  return {};
}

/// Never succeeds.
Result<> Serve(const linelog::LineWriter& log) {
  TRY(CheckEnv());
  const auto report = [&log](linelog::Level, std::string_view text) { log.Write(text); };
  static const linelog::ReportLogger logger(report);
  logging::SetDefault(logger);
  const transport::Transports transports = TRY(transport::InitTransport(report));
  log.Write("Server started");
  const Registry registry(addresses::SignOnServerURL(os::GetEnv), {.Transport = transports.DefaultTransport}, log);
  return restserver::ListenAndServe(":" + os::GetEnv(PortKey), NewRouter(registry, log));
}

}  // namespace
}  // namespace lumeris::inventory

int main() {
  lumeris::os::ReportCrashes("inventory (" BUILD_COMMIT ")");
  std::signal(SIGPIPE, SIG_IGN);  // A peer that has gone away is a failed write, not the end of the process.
  lumeris::os::RaiseDescriptorLimit();
  static lumeris::linelog::StreamSink standardError(stderr);
  static const lumeris::linelog::LineWriter log(standardError);
  log.Write(lumeris::inventory::Serve(log).Err().Text());
  std::_Exit(EXIT_FAILURE);  // Tasks of base/ may still run, and would miss what destructors take away.
}
