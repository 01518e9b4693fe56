#include "admin-tools/command/suite_files.h"

#include "admin-tools/command/execution.h"
#include "base/os/accounts.h"
#include "base/os/environment.h"
#include "base/os/file.h"
#include "base/text/numbers.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"

namespace lumeris::command {
namespace {

constexpr std::string_view IdleTimeoutKey = "ZQ_AUTH_LOGIN_MAXIMUM_INACTIVE_LIFETIME_DURATION";
constexpr std::string_view AutoRefreshKey = "ZQ_DASHBOARDS_ENABLE_AUTO_REFRESH";

std::string TimeoutConfPath(const Folders& folders) {
  return folders.Data + "/tessaly/timeout.conf";
}

propertyfile::Attributes ReadableByAll(propertyfile::Attributes attributes) {
  attributes.Permissions = 0644;
  return attributes;
}

}  // namespace

std::string VtrClientPath(const Folders& folders) {
  return os::LookupEnv("VTR_CLIENT_FILE").value_or(folders.Data + "/system/.vtr_client");
}

std::string VtrConfigurationPath(const Folders& folders) {
  return os::LookupEnv("VTR_CONFIGURATION_FILE").value_or(folders.Data + "/system/.vtr_configuration");
}

std::string VtrCustomizeFilePath(const Folders& folders) {
  return os::LookupEnv("VTR_CUSTOMIZE_FILE").value_or(folders.Data + "/system/.vtr_customize");
}

std::string SystemEnvPath(const Folders& folders) {
  return folders.Data + "/system/.system_environment";
}

std::string TessalyUserConfPath(const Folders& folders) {
  return folders.Data + "/tessaly/user.conf";
}

Result<Properties> LoadAllLumerisProperties(const Folders& folders) {
  Properties all;
  for (const std::string_view name :
       {".vtr_client", ".vtr_configuration", ".vtr_customize", ".lumeris_host_info", ".product_info"}) {
    TRY(propertyfile::LoadPropertyFile(text::Format("%s/system/%s", folders.Data, name), all));
  }
  TRY(propertyfile::LoadPropertyFile(folders.Install + "/system/.lumeris_version", all));
  return all;
}

FileChange ChangeOfRootUrl(const Folders& folders, std::string_view publicUri) {
  return {.Path = TessalyUserConfPath(folders),
          .Values = {{"ZQ_SERVER_ROOT_URL", text::Concat(publicUri, "/lumeris")}},
          .Attributes = OwnedByZephrin};
}

FileChange ChangeOfHostInfo(const Folders& folders, std::string_view key, std::string_view value) {
  return {.Path = folders.Data + "/system/.lumeris_host_info",
          .Values = {{std::string(key), std::string(value)}},
          .Attributes = ReadableByAll(OwnedByArdentix)};
}

FileChange ChangeOfVtrUri(const Folders& folders, std::string_view vtrUri) {
  return {.Path = VtrCustomizeFilePath(folders), .Values = {{"VTR_URI", std::string(vtrUri)}}};
}

Result<> CheckChanges(const std::vector<FileChange>& changes) {
  for (const propertyfile::Attributes& owned : {OwnedByArdentix, OwnedByZephrin}) {
    TRY(os::LookupOwner(owned.User, owned.Group));
  }
  for (const FileChange& change : changes) {
    TRY(os::Stat(path::Dir(change.Path)));
    TRY(propertyfile::CheckProperties(change.Values));
  }
  return {};
}

Result<> MakeChange(const Tool& tool, const FileChange& change) {
  Result<> made = propertyfile::UpdatePropertyFile(change.Path, change.Values, change.Attributes);
  RestoreconIgnoreError(tool, change.Path);
  return made;
}

std::optional<TimeoutConfig> ReadTimeoutConfig(const Tool& tool) {
  const std::string path = TimeoutConfPath(tool.Folders);
  Properties data;
  if (const Result<> loaded = propertyfile::LoadPropertyFile(path, data); !loaded) {
    tool.Log.PutErrLog("fail to load %s : %s", path, loaded.Err());
    return std::nullopt;
  }
  for (const std::string_view key : {IdleTimeoutKey, AutoRefreshKey}) {
    if (!data.contains(key)) {
      tool.Log.PutInfoLog("The key (%s) is not found.", key);
      return std::nullopt;
    }
  }
  const std::string& timeout = data.find(IdleTimeoutKey)->second;
  const Result<Duration> idleTimeout = ParsePlainDuration(timeout);
  if (!idleTimeout) {
    tool.Log.PutErrLog("Fail to perse the specified duration (%v): %v", timeout, idleTimeout.Err());
    return std::nullopt;
  }
  const std::string& refresh = data.find(AutoRefreshKey)->second;
  const Result<bool> autoRefresh = text::ParseBool(refresh);
  if (!autoRefresh.Ok()) {
    tool.Log.PutErrLog("Fail to perse the specified bool (%v): %v", refresh, autoRefresh.Err());
    return std::nullopt;
  }
  return TimeoutConfig{*idleTimeout, *autoRefresh};
}

Result<> SaveTimeoutConfig(const Tool& tool, const TimeoutConfig& config) {
  const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(config.IdleTimeout).count();
  return MakeChange(tool, {.Path = TimeoutConfPath(tool.Folders),
                           .Values = {{std::string(IdleTimeoutKey), text::Format("%ds", seconds)},
                                      {std::string(AutoRefreshKey), text::Format("%t", config.AutoRefresh)}},
                           .Attributes = ReadableByAll(OwnedByZephrin)});
}

bool IsRegisteredWithVTR(const Tool& tool) {
  tool.Log.PutInfoLog("TZRM61003-I Checking whether or not Lumeris is registered with Vestrane");
  const std::string path = VtrClientPath(tool.Folders);
  if (os::Stat(path)) {
    return true;
  }
  tool.Log.PutInfoLog("TZRM61004-I %s does not exist, Lumeris is not registered with Vestrane", path);
  return false;
}

bool IsLumerisOvf(const Tool& tool) {
  Properties data;
  propertyfile::LoadPropertyFile(tool.Folders.Vestrane + "/conf/config_system.properties", data).Ignore();
  return data["VTR_PORTAL_INSTALL_LUMERIS_GATEWAY"] == "true";
}

}  // namespace lumeris::command
