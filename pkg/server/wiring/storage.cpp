#include "pkg/server/wiring/storage.h"

#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/rendering.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/store/storeimpl/service.h"
#include "pkg/tsdb/zephrinds/zephrinds.h"

namespace lumeris::wiring {

Result<> WireStorage(Graph& graph) {
  graph.Storage = graph.Keep(std::make_unique<Storage>());
  graph.Storage->Service = graph.Keep(TRY(store::StandardStorageService::New({.Cfg = *graph.Cfg,
                                                                              .Features = *graph.Toggles,
                                                                              .DB = *graph.SQLStore,
                                                                              .Clock = *graph.Clock,
                                                                              .Quotas = *graph.Quotas,
                                                                              .Renderer = *graph.Rendering->Service})));
  graph.ConsoleSources->Store = graph.Storage->Service;
  return {};
}

}  // namespace lumeris::wiring
