/*
 * Registers the front end's settings, index page, rendering, documentation, metrics and avatar
 * routes. The settings area is built first because the index page is constructed with a reference
 * to it. The finished page is then published in graph.IndexPage, where the account and content
 * wiring pick it up, so this has to run before them.
 */
#include "pkg/api/avatar/avatar.h"
#include "pkg/api/documentation/documentation.h"
#include "pkg/api/frontendlogging/metrics.h"
#include "pkg/api/frontendsettings/frontend_settings.h"
#include "pkg/api/index/index_page.h"
#include "pkg/api/render/render.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/rendering/rendering.h"

namespace lumeris::wiring {

void WireShellRoutes(Graph& graph) {
  // Built by hand instead of through Serve, which returns nothing, because the index page below
  // needs the object. Features is the FeatureManager here, while the index page and the
  // documentation area get Toggles.
  auto* settings = graph.Keep(std::make_unique<api::FrontendSettingsAPI>(
      api::FrontendSettingsAPI::Services{.Cfg = *graph.Cfg,
                                         .Features = *graph.FeatureManager,
                                         .Plugins = *graph.PluginStore,
                                         .PluginSettings = *graph.PluginSettings,
                                         .DataSources = *graph.DataSources,
                                         .Filter = *graph.DataSourceFilter,
                                         .SecretsPlugin = *graph.SecretsPlugin,
                                         .UpdateChecker = *graph.UpdateChecker,
                                         .RenderService = *graph.Rendering->Service,
                                         .Previews = *graph.Rendering->Previews}));
  settings->RegisterRoutes(*graph.RouteRegister);
  // Takes settings by reference, so both objects must stay in the graph together.
  auto* index =
      graph.Keep(std::make_unique<api::IndexPage>(api::IndexPage::Services{.Cfg = *graph.Cfg,
                                                                           .Features = *graph.Toggles,
                                                                           .FrontendSettings = *settings,
                                                                           .Hooks = *graph.Hooks,
                                                                           .UpdateChecker = *graph.UpdateChecker,
                                                                           .AccessControl = *graph.AccessControl,
                                                                           .AccessService = *graph.AccessService,
                                                                           .Dashboards = *graph.Dashboards,
                                                                           .Preferences = *graph.Preferences,
                                                                           .Users = *graph.Users,
                                                                           .Navigation = *graph.NavTree}));
  index->RegisterRoutes(*graph.RouteRegister);
  // A plain pointer for other areas to borrow; the object itself is held through Keep. Until this
  // line has run, user, short URL and public dashboard routes cannot be wired.
  graph.IndexPage = index;
  // Uses the same Rendering service as the front end settings above, so graph.Rendering must be
  // set even where nothing is rendered.
  Serve<api::RenderAPI>(graph, {.Cfg = *graph.Cfg, .Renderer = *graph.Rendering->Service});
  Serve<api::DocumentationAPI>(graph, {.Cfg = *graph.Cfg, .Features = *graph.Toggles, .Social = *graph.Social});
  Serve<api::FrontendMetricsAPI>(graph, {.Metrics = *graph.Metrics});
  Serve<api::AvatarCacheServer>(graph, {.Cfg = *graph.Cfg, .Clock = *graph.Clock});
}

}  // namespace lumeris::wiring
