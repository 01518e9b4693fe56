/*
 * Turns the installed app plugins into menu nodes. GetAppLinks loads the organization's plugin
 * settings once, keeps the apps that are enabled and open to the caller, and has AppLink build a
 * node for each from the pages and dashboards it includes.
 */
#include <algorithm>

#include "base/text/path.h"
#include "pkg/models/req_context.h"
#include "pkg/plugins/accesscontrol.h"
#include "pkg/plugins/store.h"
#include "pkg/services/navtree/navtreeimpl/service.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/setting/cfg.h"

namespace lumeris::navtree {
namespace {

// Places the apps between Data Connections (-1500) and Configuration (-1300).
constexpr int64_t WeightPlugin = -1400;

// A plugin without a settings record counts as disabled. AutoEnabled wins even over a record that
// says otherwise.
bool IsEnabled(const plugins::PluginDTO& plugin, const std::vector<pluginsettings::InfoDTO>& settings) {
  const auto setting = std::ranges::find(settings, plugin.ID, &pluginsettings::InfoDTO::PluginID);
  return plugin.AutoEnabled || (setting != settings.end() && setting->Enabled);
}

}  // namespace

Result<std::vector<NavLink>> ServiceImpl::GetAppLinks(const models::ReqContext& c) const {
  const std::vector<pluginsettings::InfoDTO> settings =
      TRY(services.PluginSettings.GetPluginSettings(c.Ctx(), c.OrgID));
  const accesscontrol::AccessCheck hasAccess = HasAccess(services.AccessControl, c);

  std::vector<NavLink> links;
  for (const plugins::PluginPtr& plugin : services.Plugins.Plugins(c.Ctx(), {plugins::TypeApp})) {
    if (IsEnabled(*plugin, settings) &&
        hasAccess(accesscontrol::FallbackSignedIn,
                  {plugins::ActionAppAccess, plugins::Scopes.GetResourceScope(plugin->ID)})) {
      if (std::optional<NavLink> link = AppLink(*plugin, c)) {
        links.push_back(std::move(*link));
      }
    }
  }
  // The apps share one weight, so their names give the order; equal names stay as the plugin store
  // listed them.
  std::ranges::stable_sort(links, {}, &NavLink::Text);
  return links;
}

std::optional<NavLink> ServiceImpl::AppLink(const plugins::PluginDTO& plugin, const models::ReqContext& c) const {
  const std::string& subURL = services.Cfg.AppSubURL;
  NavLink app{.Id = "plugin-page-" + plugin.ID,
              .Text = plugin.Name,
              .Section = std::string(NavSectionPlugin),
              .Img = plugin.Info.Logos.Small,
              .Url = HasTopnav() ? PageURL("/a/" + plugin.ID) : path::Join(subURL, plugin.DefaultNavURL),
              .SortWeight = WeightPlugin};
  for (const plugins::Includes& include : plugin.Includes) {
    if (!include.AddToNav || !c.HasUserRole(include.Role)) {
      continue;
    }
    if (include.Type == "page") {
      // A page without a path gets one from its slug: the page "home" of plugin "x" leads to
      // "/plugins/x/page/home".
      const std::string url =
          PageURL(include.Path.empty() ? "/plugins/" + plugin.ID + "/page/" + include.Slug : include.Path);
      // With several default pages the last one wins. The top navigation keeps the app's own
      // address.
      if (include.DefaultNav && !include.Path.empty() && !HasTopnav()) {
        app.Url = url;
      }
      app.Children.push_back({.Text = include.Name, .Icon = include.Icon, .Url = url});
    } else if (const std::string page = include.DashboardURLPath(); !page.empty()) {
      // Includes of other kinds appear only if they have a dashboard address.
      app.Children.push_back({.Text = include.Name, .Url = path::Join(subURL, page)});
    }
  }
  if (app.Children.empty()) {
    return std::nullopt;
  }
  // A single child with the app's own address would just repeat it. This must follow the test for
  // emptiness, which would otherwise drop the app.
  if (app.Children.size() == 1 && app.Children.front().Url == app.Url) {
    app.Children.clear();
  }
  return app;
}

}  // namespace lumeris::navtree
