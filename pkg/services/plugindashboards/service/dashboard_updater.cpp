/*
 * Brings the dashboards of apps into the database, renews them and takes them away. Enabling an
 * app, by an event on the bus, and a start that finds another version than the noted one both lead
 * to the same sync: it lists the app's dashboards, deletes the removed ones, imports those whose
 * revision differs and then notes the app's version. Disabling an app deletes what is stored for
 * it without a listing. The noted version is what one start hands to the next, so it is written
 * only after a sync without failures.
 */
#include "pkg/services/plugindashboards/service/dashboard_updater.h"

#include "pkg/bus/bus.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/plugin_events.h"
#include "pkg/plugins/store.h"
#include "pkg/services/dashboardimport/dashboardimport.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/plugindashboards/plugindashboards.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::plugindashboards::service {
namespace {

/// The user as whom the updater saves, who may do just that. Reading and writing folders is for the library panels of
/// imported dashboards, which lie in folders too.
user::SignedInUser UpdatingUser(int64_t orgID) {
  const std::string allFolders = dashboards::FolderScopes.GetResourceAllScope();
  user::ScopesByAction permissions;
  for (const std::string_view action : {dashboards::ActionDashboardsCreate, dashboards::ActionDashboardsWrite,
                                        dashboards::ActionFoldersRead, dashboards::ActionFoldersWrite}) {
    // The scope covers all folders, since an imported dashboard may have been moved to another one
    // and is renewed there.
    permissions[std::string(action)] = {allFolders};
  }
  // The permissions are filed under orgID, the one organisation this user acts in.
  return {.OrgID = orgID,
          .OrgRole = roletype::RoleAdmin,
          .Login = "zephrin_dashboard_updater",
          .Permissions = {{orgID, std::move(permissions)}}};
}

class AppDashboardUpdater final : public DashboardUpdater {
 public:
  explicit AppDashboardUpdater(const UpdaterDependencies& services) : services(services) {
    // The listener keeps a bare pointer to this object, so the updater has to live as long as the
    // bus may publish to it.
    services.Bus.AddEventListener<models::PluginStateChangedEvent>(
        [this](const Context& ctx, const models::PluginStateChangedEvent& event) {
          return HandlePluginStateChanged(ctx, event);
        });
  }

  void UpdateAppDashboards(const Context& ctx) override {
    logger.Debug("Looking for app dashboard updates");
    // 0 asks for the settings of all organisations; each carries its own OrgID, under which it is
    // synced below.
    const auto settings = services.PluginSettings.GetPluginSettings(ctx, 0);
    if (!settings) {
      logger.Error("Failed to get all plugin settings", "error", settings.Err());
      return;
    }
    for (const pluginsettings::InfoDTO& setting : *settings) {
      // A disabled app isn't even looked up, and a plug-in that the store doesn't have gives null.
      // Both are passed over, and their noted version stays.
      const plugins::PluginPtr plugin = setting.Enabled ? services.Plugins.Plugin(ctx, setting.PluginID) : nullptr;
      // Any difference counts, so a step back from 2.0 to 1.0 syncs too, as does the empty version
      // left by a first sync that failed.
      if (plugin && plugin->Info.Version != setting.PluginVersion) {
        SyncPluginDashboards(ctx, *plugin, setting.OrgID);
      }
    }
  }

 private:
  Result<> HandlePluginStateChanged(const Context& ctx, const models::PluginStateChangedEvent& event) {
    logger.Info("Plugin state changed", "pluginId", event.PluginId, "enabled", event.Enabled);
    if (event.Enabled) {
      const plugins::PluginPtr plugin = services.Plugins.Plugin(ctx, event.PluginId);
      if (!plugin) {
        return errors::Format("plugin %s not found. Could not sync plugin dashboards", event.PluginId);
      }
      // A sync that fails is only logged, so the publisher of the event still gets success; the
      // version that wasn't noted brings the retry.
      SyncPluginDashboards(ctx, *plugin, event.OrgId);
      return {};
    }
    for (const models::Dashboard& dashboard :
         TRY(services.DashboardsOfPlugins.GetDashboardsByPluginID(ctx, event.OrgId, event.PluginId))) {
      // The first failure ends the loop and is returned. The dashboards before it have been
      // deleted by then, those after it haven't been tried.
      TRY(Delete(ctx, event.OrgId, event.PluginId, dashboard.Id, dashboard.Slug));
    }
    return {};
  }

  /// Failures are logged. As long as there are any, the next start tries again.
  void SyncPluginDashboards(const Context& ctx, const plugins::PluginDTO& plugin, int64_t orgID) {
    logger.Info("Syncing plugin dashboards to DB", "pluginId", plugin.ID);
    const auto listed = services.PluginDashboards.ListPluginDashboards(ctx, orgID, plugin.ID);
    if (!listed) {
      logger.Error("Failed to load app dashboards", "error", listed.Err());
      return;
    }
    // Leaving here keeps the old version in the setting, which makes the next start come back to
    // this app.
    if (!Update(ctx, orgID, plugin.ID, *listed)) {
      return;
    }
    // An UPDATE that matches no row succeeds as well, so a missing setting would go unnoticed
    // without this read.
    if (const auto setting = services.PluginSettings.GetPluginSettingByPluginID(ctx, orgID, plugin.ID); !setting) {
      logger.Error("Failed to read plugin setting by ID", "error", setting.Err());
      return;
    }
    if (const Result<> noted =
            services.PluginSettings.UpdatePluginSettingPluginVersion(ctx, orgID, plugin.ID, plugin.Info.Version);
        !noted) {
      logger.Error("Failed to update plugin setting version", "error", noted.Err());
    }
  }

  /// Returns whether all went well. A dashboard that fails holds up no other.
  bool Update(const Context& ctx, int64_t orgID, const std::string& pluginID,
              const std::vector<PluginDashboard>& listed) {
    bool isComplete = true;
    // Collects the outcome of each step: a failure is logged and remembered, and the loops go on.
    const auto note = [&](const Result<>& updated) {
      if (!updated) {
        logger.Error("Failed to auto update app dashboard", "pluginId", pluginID, "error", updated.Err());
        isComplete = false;
      }
    };
    // First, since a file whose title has changed still has the uid of the dashboard that is to go.
    for (const PluginDashboard& entry : listed) {
      if (entry.Removed) {
        note(Delete(ctx, orgID, pluginID, entry.DashboardId, entry.Slug));
      }
    }
    for (const PluginDashboard& entry : listed) {
      // An entry not yet imported has ImportedRevision 0, while a file without a revision counts
      // as 1, so it is imported. Afterwards both sides read as 1 and it is left alone. A lower
      // revision is taken too, such as 2 after 3.
      if (!entry.Removed && entry.ImportedRevision != entry.Revision) {
        note(AutoUpdateAppDashboard(ctx, orgID, entry));
      }
    }
    return isComplete;
  }

  // A new entry is imported with the uid and folder that the import chooses; an imported one is
  // overwritten in place, once its title is known to be free in its folder.
  Result<> AutoUpdateAppDashboard(const Context& ctx, int64_t orgID, const PluginDashboard& entry) {
    logger.Info("Auto updating App dashboard", "dashboard", entry.Title, "newRev", entry.Revision, "oldRev",
                entry.ImportedRevision);
    const user::SignedInUser user = UpdatingUser(orgID);
    // With TakeOverSharing a public link outlives the deletion and new import of a dashboard with
    // the same uid.
    dashboardimport::ImportDashboardRequest request{
        .PluginId = entry.PluginId, .Path = entry.Reference, .TakeOverSharing = true};
    if (entry.Imported) {
      // It stays in its folder: another dashboard in the General folder may have its name.
      const models::Dashboard imported =
          TRY(services.Dashboards.GetDashboard(ctx, {.Id = entry.DashboardId, .OrgId = orgID, .WithoutData = true}));
      // The uid comes from the stored dashboard, so the import hits that one even if the file now
      // has another uid.
      request.Overwrite = true;
      request.Uid = imported.Uid;
      request.FolderId = imported.FolderId;
      // This has to come before the import, which overwrites and so would no longer stop at a name
      // that is taken.
      TRY(RequireOwnName(ctx, user, imported, entry.Title));
    }
    return services.Import.ImportDashboard(ctx, user, request).Status();
  }

  /// Overwriting would replace somebody else's dashboard that has the new title.
  Result<> RequireOwnName(const Context& ctx, const user::SignedInUser& user, const models::Dashboard& imported,
                          std::string_view title) {
    // A trial save with nothing but the title, the id and the folder. The command is built for its
    // checks and then dropped, so nothing is stored.
    dashboards::SaveDashboardDTO save{
        .OrgId = user.OrgID, .User = &user, .Overwrite = true, .Dashboard = models::NewDashboard(title)};
    save.Dashboard.SetId(imported.Id);
    save.Dashboard.FolderId = imported.FolderId;
    TRY(services.Dashboards.BuildSaveDashboardCommand(ctx, save, /*validateAlerts=*/false,
                                                      /*validateProvisionedDashboard=*/false));
    // The call above gets the save to work on and may set another id in it: that of the dashboard
    // which has this title in the folder. If 7 went in and 9 comes out, the name is somebody
    // else's.
    return save.Dashboard.Id == imported.Id ? Result<>() : dashboards::ErrDashboardNameExistsInFolder;
  }

  Result<> Delete(const Context& ctx, int64_t orgID, std::string_view pluginID, int64_t dashboardID,
                  std::string_view slug) {
    logger.Info("Deleting plugin dashboard", "pluginId", pluginID, "dashboard", slug);
    return services.DashboardsOfPlugins.DeletePluginDashboard(ctx, dashboardID, orgID);
  }

  // A copy of the struct, but its members are references, so the services themselves must outlive
  // the updater.
  const UpdaterDependencies services;
  const log::Logger logger = log::New("plugindashboards");
};

}  // namespace

std::unique_ptr<DashboardUpdater> ProvideDashboardUpdater(const UpdaterDependencies& dependencies) {
  return std::make_unique<AppDashboardUpdater>(dependencies);
}

}  // namespace lumeris::plugindashboards::service
