#include "pkg/services/provisioning/plugins/plugins.h"

#include <algorithm>

#include "base/text/path.h"
#include "pkg/infra/log/log.h"
#include "pkg/plugins/store.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/provisioning/plugins/config.h"
#include "pkg/services/provisioning/utils/files.h"
#include "pkg/services/provisioning/utils/orgs.h"
#include "pkg/services/provisioning/utils/passed_over.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::plugins {
namespace {

class PluginProvisioner {
 public:
  explicit PluginProvisioner(const Services& services) : services(services) {}

  Result<> ApplyChanges(const Context& ctx, std::string_view directory) const {
    utils::PassedOver passedOver;
    for (const AppFromConfig& app : TRY(ReadConfig(ctx, directory))) {
      if (const Result<> applied = Apply(ctx, app); !applied) {
        TRY(passedOver.Note(utils::InEntry(app.Path, app.PluginID, applied.Err())));
      }
    }
    return passedOver.Outcome();
  }

 private:
  /// The entries of all files.
  Result<std::vector<AppFromConfig>> ReadConfig(const Context& ctx, std::string_view directory) const {
    logger.Debug("Looking for plugin provisioning files", "path", directory);
    std::vector<AppFromConfig> apps;
    const Result<std::vector<std::string>> paths = utils::ConfigFiles(directory);
    if (!paths) {
      logger.Error("Failed to read plugin provisioning files from directory", "path", directory, "error", paths.Err());
      return apps;
    }
    for (const std::string& path : *paths) {
      logger.Debug("Parsing plugin provisioning file", "path", directory, "file.Name", lumeris::path::Base(path));
      const utils::File file = TRY(utils::ReadRegularFile(path));
      for (AppFromConfig& app : TRY_OR(ParsePluginConfig(file.Content), errors::Format("%s: %w", path, error))) {
        app.Path = path;
        apps.push_back(std::move(app));
      }
    }
    logger.Debug("Validating plugins");
    for (const AppFromConfig& app : apps) {
      if (services.Plugins.Plugin(ctx, app.PluginID) == nullptr) {
        return errors::Format("%s: plugin not installed: %q", app.Path, app.PluginID);
      }
    }
    return apps;
  }

  Result<> Apply(const Context& ctx, const AppFromConfig& app) const {
    const int64_t orgID = TRY(utils::ResolveOrg(ctx, services.Store, app.OrgID, app.OrgName));
    const Result<pluginsettings::DTO> stored =
        services.PluginSettings.GetPluginSettingByPluginID(ctx, orgID, app.PluginID);
    if (!stored && !stored.Is(pluginsettings::PluginSettingNotFoundError)) {
      return stored.Err();
    }
    logger.Info("Updating app from configuration ", "type", app.PluginID, "enabled", app.Enabled);
    return services.PluginSettings.UpdatePluginSetting(ctx, {.Enabled = app.Enabled,
                                                             .Pinned = true,
                                                             .JSONData = simplejson::Json(app.JSONData),
                                                             .SecureJSONData = app.SecureJSONData,
                                                             .PluginVersion = stored ? stored->PluginVersion : "",
                                                             .PluginID = app.PluginID,
                                                             .OrgID = orgID});
  }

  const Services services;
  const log::Logger logger = log::New("provisioning.plugins");
};

}  // namespace

Result<> Provision(const Context& ctx, std::string_view directory, const Services& services) {
  return PluginProvisioner(services).ApplyChanges(ctx, directory);
}

}  // namespace lumeris::provisioning::plugins
