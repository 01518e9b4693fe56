#include "pkg/infra/httpclient/httpclientprovider/provider.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/plugins/backendplugin/provider/provider.h"
#include "pkg/plugins/manager/client/client.h"
#include "pkg/plugins/manager/installer.h"
#include "pkg/plugins/manager/loader/loader.h"
#include "pkg/plugins/manager/signature/calculator.h"
#include "pkg/plugins/manager/store/store.h"
#include "pkg/plugins/repo/repo.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/featuremgmt/featuremgmtimpl/manager.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/validations/oss.h"
#include "pkg/setting/cfg.h"
#include "plugin-sdk/backend/log/log.h"

namespace lumeris::wiring {
namespace {

/// Fills the store and all that works on the same plug-ins.
Result<> LoadPlugins(Graph& graph, const Context& ctx) {
  plugins::config::Cfg* cfg = graph.Keep(plugins::config::NewCfg(*graph.SettingsProvider, *graph.Cfg));
  graph.PluginCfg = cfg;
  graph.PluginRegistry = graph.Keep(std::make_unique<plugins::registry::InMemory>());
  graph.PluginProcesses = graph.Keep(std::make_unique<plugins::process::Manager>(*graph.PluginRegistry, *graph.Clock));
  graph.PluginStorage = graph.Keep(std::make_unique<plugins::storage::FS>(cfg->PluginsPath, log::New("loader.fs")));
  plugins::signature::Calculator signatures = TRY(plugins::signature::NewCalculator(*graph.Cfg));
  const plugins::loader::Services services{.Cfg = *cfg,
                                           .Registry = *graph.PluginRegistry,
                                           .BackEnds = provider::ProvideService(*graph.CoreBackEnds, *graph.Tracer),
                                           .Signatures = std::move(signatures),
                                           .Processes = *graph.PluginProcesses,
                                           .Storage = *graph.PluginStorage,
                                           .Metrics = *graph.Metrics};
  graph.PluginLoader = graph.Keep(std::make_unique<plugins::loader::Loader>(services));
  graph.PluginErrors = graph.PluginLoader;

  auto* store = graph.Keep(
      TRY(plugins::store::ProvideService(ctx, *graph.Cfg, *cfg, *graph.PluginRegistry, *graph.PluginLoader)));
  graph.PluginStore = store;
  graph.PluginRoutes = store;
  graph.SecretsPlugins = store;
  graph.RendererPlugins = store;
  graph.PluginClient = graph.Keep(
      std::make_unique<plugins::client::Service>(*graph.PluginRegistry, *cfg, graph.Metrics->Registry(), *graph.Clock));

  const auto* repository = graph.Keep(std::make_unique<plugins::repo::Manager>(
      graph.Cfg->PluginRepositoryURL, /*skipVerifyTLS=*/false, log::New("plugin.repository"), *graph.Clock));
  graph.PluginInstaller = graph.Keep(std::make_unique<plugins::manager::PluginInstaller>(
      *repository, *graph.PluginStorage, *graph.PluginRegistry, *graph.PluginLoader));
  return {};
}

}  // namespace

Result<> WirePlugins(Graph& graph, const Context& ctx) {
  // Not the graph's, since the SDK keeps it for the life of the process.
  static const auto* const sdkLogger = new log::Logger(log::New("plugin.coreplugin"));
  backend::log::SetDefaultLogger(*sdkLogger);

  graph.Hooks = graph.Keep(hooks::ProvideService());
  graph.RequestValidator = graph.Keep(validations::ProvideValidator());
  graph.HTTPClientProvider = graph.Keep(
      httpclientprovider::New(*graph.Cfg, *graph.RequestValidator, *graph.Tracer, graph.Metrics->Registry()));
  graph.FeatureManager = graph.Keep(TRY(featuremgmt::ProvideManagerService(*graph.Cfg, graph.Metrics->Registry())));
  graph.Toggles = graph.FeatureManager;

  WireBackEnds(graph);
  return LoadPlugins(graph, ctx);
}

}  // namespace lumeris::wiring
