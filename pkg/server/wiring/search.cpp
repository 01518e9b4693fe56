#include "pkg/server/wiring/search.h"

#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/searchV2/searchimpl/http_service.h"
#include "pkg/services/searchV2/searchimpl/service.h"
#include "pkg/tsdb/zephrinds/zephrinds.h"

namespace lumeris::wiring {

void WireSearch(Graph& graph) {
  auto* service = graph.Keep(std::make_unique<searchV2::StandardSearchService>(
      searchV2::StandardSearchService::Services{.Cfg = *graph.Cfg,
                                                .SQLStore = *graph.SQLStore,
                                                .Events = *graph.EntityEvents,
                                                .AccessService = *graph.AccessService,
                                                .Tracer = *graph.Tracer,
                                                .Features = *graph.Toggles,
                                                .Clock = *graph.Clock,
                                                .Metrics = graph.Metrics->Registry()}));
  graph.Search = graph.Keep(std::make_unique<Search>());
  graph.Search->Service = service;
  graph.Search->Background = service;
  if (!service->IsDisabled()) {
    graph.ConsoleSources->Search = service;
  }
  Serve<searchV2::SearchHTTPService>(graph, {.Search = *service});
}

}  // namespace lumeris::wiring
