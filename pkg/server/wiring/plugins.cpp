#include "pkg/infra/httpclient/httpclientprovider/provider.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/validations/oss.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::wiring {

Result<> WirePlugins(Graph& graph) {
  // Not the graph's, since the SDK keeps it for the life of the process.
  static const auto* const sdkLogger = new log::Logger(log::New("plugin.coreplugin"));
  backend::log::SetDefaultLogger(*sdkLogger);

  graph.Hooks = graph.Keep(hooks::ProvideService());
  auto* validator = graph.Keep(validations::ProvideValidator());
  graph.HTTPClientProvider =
      graph.Keep(httpclientprovider::New(*graph.Cfg, *validator, *graph.Tracer, graph.Metrics->Registry()));
  graph.FeatureManager = graph.Keep(TRY(featuremgmt::ProvideManagerService(*graph.Cfg, graph.Metrics->Registry())));
  graph.Toggles = graph.FeatureManager;
  return {};
}

}  // namespace lumeris::wiring
