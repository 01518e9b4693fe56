/*
 * Merges the plug-in settings stored for an organisation with defaults for installed plug-ins that
 * have none. Stored records go into the map first, then apps, then the whole installed list. The
 * defaults fill only ids that are still missing, so this order decides which value wins.
 */
#include "pkg/api/steps/plugin_settings.h"

#include "pkg/plugins/store.h"

namespace lumeris::api {

Result<PluginSettingsByID> PluginSettings(const Context& ctx, const plugins::Store& plugins,
                                          pluginsettings::Service& settings, int64_t orgID) {
  PluginSettingsByID byID;
  for (pluginsettings::InfoDTO& stored : TRY(settings.GetPluginSettings(ctx, orgID))) {
    // The key needs its own copy, since the record that holds the id is moved into the map.
    std::string id = stored.PluginID;
    byID.insert_or_assign(std::move(id), std::move(stored));
  }
  const auto addMissing = [&](const plugins::PluginDTO& plugin, bool enabled, bool pinned) {
    byID.try_emplace(plugin.ID, pluginsettings::InfoDTO{.PluginID = plugin.ID,
                                                        .OrgID = orgID,
                                                        .Enabled = enabled,
                                                        .Pinned = pinned,
                                                        .PluginVersion = plugin.Info.Version});
  };
  const std::vector<plugins::PluginPtr> installed = plugins.Plugins(ctx);
  // Apps first, since a plug-in that an app brings along is enabled when the app is.
  for (const plugins::PluginPtr& plugin : installed) {
    if (plugin->IsApp()) {
      addMissing(*plugin, plugin->AutoEnabled, plugin->AutoEnabled);
    }
  }
  // Apps are in the map by now, so this pass leaves them alone. A plug-in whose app is disabled or
  // unknown starts disabled.
  for (const plugins::PluginPtr& plugin : installed) {
    const auto app = byID.find(plugin->IncludedInAppID);
    addMissing(*plugin, plugin->IncludedInAppID.empty() || (app != byID.end() && app->second.Enabled), false);
  }
  return byID;
}

}  // namespace lumeris::api
