#include "admin-tools/command/execution.h"
#include "admin-tools/command/frame.h"
#include "admin-tools/command/registration.h"
#include "admin-tools/vorathvtr/server.h"

namespace lumeris {

using namespace command;

namespace {

bool IsSynchronizedDisabled(const Tool& tool) {
  const std::string path = SystemEnvPath(tool.Folders);
  Properties data;
  if (const Result<> loaded = propertyfile::LoadPropertyFile(path, data); !loaded) {
    tool.Log.PutErrLog("fail to load %s : %s", path, loaded.Err());
  }
  return data["QZT_QJ_DISABLE_SYNC_TIMEOUT_CONFIG"] == "true";
}

Result<vorathvtr::SessionSetting> GetSessionSettings(const Tool& tool, const Properties& properties) {
  const Context ctx = TRY(GetAccessTokenByClientCredentials(tool, properties));
  const vorathvtr::Server server({.Transport = tool.Transports.DefaultTransport}, vorathvtr::ServerUrl(properties));
  return TRY_OR(server.GetSessionSettings(ctx), VtrGeneralCommunicationError(error));
}

/// The settings of the sign-on server. Nothing when they can't be learnt, or would let nobody work.
std::optional<TimeoutConfig> ReadVtrTimeoutConfig(const Tool& tool) {
  if (!IsRegisteredWithVTR(tool)) {
    return std::nullopt;
  }
  const Result<Properties> properties = LoadAllLumerisProperties(tool.Folders);
  if (!properties) {
    tool.Log.PutErrLog("Fail to load properties:%v", properties.Err());
    return std::nullopt;
  }
  if (!vorathvtr::HasServerUrl(*properties)) {
    tool.Log.PutInfoLog("VTR URI is not configured. Skip synchronization.");
    return std::nullopt;
  }
  const Result<vorathvtr::SessionSetting> settings = GetSessionSettings(tool, *properties);
  if (!settings) {
    tool.Log.PutErrLog("%s", settings.Err());
    return std::nullopt;
  }
  if (settings->IdleTimeout <= 0) {
    return std::nullopt;
  }
  return TimeoutConfig{std::chrono::seconds(settings->IdleTimeout), settings->AutoRefreshWithoutTimeout};
}

Result<> SycnConfigWithVtr(const Tool& tool, const Invocation&) {
  if (IsSynchronizedDisabled(tool)) {
    tool.Log.PutInfoLog("TZRM61055-I Idle timeout synchronization will be skipped.");
    return {};
  }
  const std::optional<TimeoutConfig> latest = ReadVtrTimeoutConfig(tool);
  if (!latest) {
    tool.Log.PutInfoLog(
        "TZRM61056-I Idle timeout synchronization will be skipped because the latest idle timeout configuration cannot "
        "be retrieved from Vestrane.");
    return {};
  }
  const std::optional<TimeoutConfig> current = ReadTimeoutConfig(tool);
  if (current == latest) {
    tool.Log.PutInfoLog(
        "TZRM61057-I Idle timeout synchronization will be skipped because the latest idle timeout configuration is the "
        "same as the current configuration. Idle Timeout:%s, Auto Refresh:%t.",
        latest->IdleTimeout, latest->AutoRefresh);
    return {};
  }
  tool.Log.PutInfoLog("TZRM61058-I The idle timeout configuration will be updated. Idle Timeout:%s, Auto Refresh:%t.",
                      latest->IdleTimeout, latest->AutoRefresh);
  if (Result<> saved = SaveTimeoutConfig(tool, *latest); !saved) {
    tool.Log.PutErrLog("TZRM61060-E Failed to persist idle timeout configuration. error : %s.", saved.Err());
    return saved;
  }
  TRY(LumerisGuiServiceController(tool).RestartIfStarted());
  tool.Log.PutInfoLog("TZRM61059-I The idle timeout configuration has been updated.");
  return {};
}

}  // namespace
}  // namespace lumeris

int main(int count, char** arguments) {
  return lumeris::command::RunApp({.Name = "syncmerle",
                                   .Usage = "Syncronize configuration with Vestrane",
                                   .Action = lumeris::SycnConfigWithVtr,
                                   .Mode = lumeris::clilog::Mode::Background,
                                   .StartMessage = "TZRM61022-I syncmerle is started",
                                   .EndMessage = "TZRM61023-I syncmerle completed successfully",
                                   .FailureStatus = 252,
                                   .ClosesUnopenedLog = false},
                                  "/", {arguments, arguments + count});
}
