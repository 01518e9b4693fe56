#include "pkg/server/wiring/rendering.h"

#include "pkg/server/wiring/blocks.h"
#include "pkg/services/rendering/renderingimpl/service.h"

namespace lumeris::wiring {

Result<> WireRendering(Graph& graph) {
  auto* service = graph.Keep(TRY(rendering::RenderingService::New({.Cfg = *graph.Cfg,
                                                                   .Clock = *graph.Clock,
                                                                   .Metrics = *graph.Metrics,
                                                                   .RemoteCache = *graph.RemoteCache,
                                                                   .RendererPluginManager = *graph.RendererPlugins})));
  graph.Rendering = graph.Keep(std::make_unique<Rendering>());
  graph.Rendering->Service = service;
  graph.Rendering->Background = service;
  return {};
}

}  // namespace lumeris::wiring
