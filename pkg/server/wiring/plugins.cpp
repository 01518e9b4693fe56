#include "pkg/infra/httpclient/httpclientprovider/provider.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/validations/oss.h"

namespace lumeris::wiring {

Result<> WirePlugins(Graph& graph) {
  graph.Hooks = graph.Keep(hooks::ProvideService());
  auto* validator = graph.Keep(validations::ProvideValidator());
  graph.HTTPClientProvider =
      graph.Keep(httpclientprovider::New(*graph.Cfg, *validator, *graph.Tracer, graph.Metrics->Registry()));
  graph.FeatureManager = graph.Keep(TRY(featuremgmt::ProvideManagerService(*graph.Cfg, graph.Metrics->Registry())));
  graph.Toggles = graph.FeatureManager;
  return {};
}

}  // namespace lumeris::wiring
