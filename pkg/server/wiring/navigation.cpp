#include "pkg/server/wiring/blocks.h"
#include "pkg/services/navtree/navtreeimpl/navtree.h"

namespace lumeris::wiring {

void WireNavigation(Graph& graph) {
  graph.NavTree = graph.Keep(navtree::ProvideService({.Cfg = *graph.Cfg,
                                                      .AccessControl = *graph.AccessControl,
                                                      .Plugins = *graph.PluginStore,
                                                      .PluginSettings = *graph.PluginSettings,
                                                      .Stars = *graph.Stars,
                                                      .Features = *graph.Toggles,
                                                      .Dashboards = *graph.Dashboards,
                                                      .Guardians = *graph.Guardians,
                                                      .AccessService = *graph.AccessService,
                                                      .KVStore = *graph.KVStore,
                                                      .APIKeys = *graph.APIKeys}));
}

}  // namespace lumeris::wiring
