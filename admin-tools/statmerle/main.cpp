#include "admin-tools/command/frame.h"
#include "admin-tools/command/registration.h"
#include "admin-tools/vorathvtr/server.h"
#include "base/text/numbers.h"

namespace lumeris {

using namespace command;

namespace {

Result<vorathvtr::ApplicationServiceUpdatedStatus> GenerateStatus(const Tool& tool, Properties& properties) {
  const int64_t internalVersion = TRY_OR(text::ParseInt(properties["INTERNAL_VERSION"], 10, 32),
                                         InvalidEnvironmentError("The value of INTERNAL_VERSION is invalid"));
  const TimeoutConfig config = ReadTimeoutConfig(tool).value_or(TimeoutConfig());
  return vorathvtr::ApplicationServiceUpdatedStatus{.DisplayVersion = properties["DISPLAY_VERSION"],
                                                    .InternalVersion = static_cast<int32_t>(internalVersion),
                                                    .IdleTimeout = static_cast<int32_t>(config.IdleTimeout / 1s),
                                                    .AutoRefreshWithoutTimeout = config.AutoRefresh};
}

Result<> UpdateStatus(const Tool& tool, const Invocation&) {
  const std::string_view name = tool.ProductShortDisplayName();
  if (!IsRegisteredWithVTR(tool)) {
    tool.Log.PutInfoLog("TZRM61042-I Skip update of %s status because %s is not registered with Vestrane", name, name);
    return {};
  }
  Properties properties = TRY(LoadAllLumerisProperties(tool.Folders));
  if (!vorathvtr::HasServerUrl(properties)) {
    tool.Log.PutInfoLog("TZRM61043-I Skip update of %s status", name);
    return {};
  }
  const std::string appId = properties["LUMERIS_APPLICATION_ID"];
  if (appId.empty()) {
    return InvalidEnvironmentError("Application ID is empty");
  }
  const vorathvtr::Server server({.Transport = tool.Transports.DefaultTransport}, vorathvtr::ServerUrl(properties));
  const Context ctx = TRY(GetAccessTokenByClientCredentials(tool, properties));
  const auto status = TRY(GenerateStatus(tool, properties));
  TRY_OR(server.UpdateStatus(ctx, appId, status), VtrGeneralCommunicationError(error));
  return {};
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  return lumeris::command::RunApp({.Name = "statmerle",
                                   .Usage = "Update Ardentix lumeris status on Vestrane",
                                   .ArgsUsage = "",
                                   .Action = lumeris::UpdateStatus,
                                   .Mode = lumeris::clilog::Mode::Background,
                                   .StartMessage = "TZRM61047-I Start the command",
                                   .EndMessage = "TZRM61048-I Completed successfully"},
                                  "/", {arguments, arguments + count});
}
