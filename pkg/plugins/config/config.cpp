#include "pkg/plugins/config/config.h"

#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"
#include "pkg/setting/provider.h"
#include "pkg/util/strings.h"

namespace lumeris::plugins::config {
namespace {

/// A list that the provider has now wins over the one from the start.
std::vector<std::string> ListOr(const setting::KeyValue& key, const std::vector<std::string>& fallback) {
  const std::string list = key.Value();
  return list.empty() ? fallback : util::SplitAtCommas(list);
}

}  // namespace

Cfg NewCfg(const setting::Provider& settings, const setting::Cfg& cfg) {
  // Not through `MustBool`, which would leave "false" in the settings where they say "production".
  const ini::Key mode = cfg.Raw.Section(ini::DefaultSection).Key("app_mode");
  const setting::Section plugins = settings.Section("plugins");
  const setting::Section aws = settings.Section("aws");
  const setting::Section azure = settings.Section("azure");
  return {
      .DevMode = mode.Bool().value_or(mode.MustWord(setting::Dev) == setting::Dev),
      .PluginsPath = cfg.PluginsPath,
      .PluginSettings = cfg.PluginSettings,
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
