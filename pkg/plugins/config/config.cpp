#include "pkg/plugins/config/config.h"

#include "base/text/strings.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/setting/provider.h"

namespace lumeris::plugins::config {
namespace {

/// A list that the provider has now wins over the one from the start. Its items stand as written.
std::vector<std::string> ListOr(const setting::KeyValue& key, const std::vector<std::string>& fallback) {
  const std::string list = key.Value();
  return list.empty() ? fallback : text::Split(list, ",");
}

std::map<std::string, std::map<std::string, std::string>> PluginSettings(const setting::Provider& settings) {
  constexpr std::string_view Prefix = "plugin.";
  std::map<std::string, std::map<std::string, std::string>> byID;
  for (const auto& [name, keys] : settings.Current()) {
    if (!name.starts_with(Prefix)) {
      continue;
    }
    auto& values = byID[name.substr(Prefix.size())];
    for (const auto& [key, redacted] : keys) {
      values[key] = settings.Section(name).KeyValue(key).Value();
    }
  }
  return byID;
}

}  // namespace

Cfg NewCfg(const setting::Provider& settings, const setting::Cfg& cfg) {
  const setting::KeyValue mode = settings.KeyValue(ini::DefaultSection, "app_mode");
  const setting::Section plugins = settings.Section("plugins");
  const setting::Section aws = settings.Section("aws");
  const setting::Section azure = settings.Section("azure");
  return {
      .DevMode = mode.MustBool(mode.MustString(setting::Dev) == setting::Dev),
      .PluginsPath = cfg.PluginsPath,
      .PluginSettings = PluginSettings(settings),
      .PluginsAllowUnsigned = ListOr(plugins.KeyValue("allow_loading_unsigned_plugins"), cfg.PluginsAllowUnsigned),
      .AWSAllowedAuthProviders = ListOr(aws.KeyValue("allowed_auth_providers"), cfg.AWSAllowedAuthProviders),
      .AWSAssumeRoleEnabled = aws.KeyValue("assume_role_enabled").MustBool(cfg.AWSAssumeRoleEnabled),
      .Azure = {.Cloud = azure.KeyValue("cloud").MustString(cfg.Azure.Cloud),
                .ManagedIdentityEnabled =
                    azure.KeyValue("managed_identity_enabled").MustBool(cfg.Azure.ManagedIdentityEnabled),
                .ManagedIdentityClientId =
                    azure.KeyValue("managed_identity_client_id").MustString(cfg.Azure.ManagedIdentityClientId)},
      .BuildVersion = cfg.BuildVersion,
      .LogDatasourceRequests = cfg.IsFeatureToggleEnabled(featuremgmt::FlagDatasourceLogger),
  };
}

}  // namespace lumeris::plugins::config
