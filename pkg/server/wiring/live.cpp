#include "pkg/server/wiring/live.h"

#include "base/localcache/cache.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/services/comments/comments.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/live/features/dashboard.h"
#include "pkg/services/live/features/features.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/liveimpl/channels.h"
#include "pkg/services/live/liveimpl/hub_log.h"
#include "pkg/services/live/liveimpl/zephrin_live.h"
#include "pkg/services/live/liveplugin/liveplugin.h"
#include "pkg/services/live/managedstream/managedstreamimpl/runner.h"
#include "pkg/services/live/runstream/manager.h"
#include "pkg/services/live/survey/survey.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

void WireLiveHub(Graph& graph) {
  static const log::Logger logger = log::New("live.hub");
  static const live::HubLog hubLog(logger);
  graph.Live = graph.Keep(std::make_unique<Live>());
  graph.Live->Node = graph.Keep(std::make_unique<hub::Node>(
      hub::Node::Options{.Clock = *graph.Clock, .Log = hubLog, .Metrics = graph.Metrics->Registry()}));
}

Result<> WireLive(Graph& graph) {
  Live& own = *graph.Live;
  hub::Node& node = *own.Node;
  const bool isShared = !graph.Cfg->LiveHAEngine.empty();
  log::New("live").Debug("ZephrinLive initialization", "ha", isShared);
  survey::Caller* surveys = nullptr;
  if (isShared) {
    const std::string& redis = graph.Cfg->LiveHAEngineAddress;
    TRY(node.Join(redis));
    own.ManagedStreams = graph.Keep(TRY(managedstream::NewSharedRunner(node, *graph.Clock, redis)));
    surveys = graph.Keep(std::make_unique<survey::Caller>(*own.ManagedStreams, node));
  } else {
    own.ManagedStreams = graph.Keep(managedstream::NewRunner(node, *graph.Clock));
  }
  own.PluginPublisher = graph.Keep(std::make_unique<liveplugin::ChannelLocalPublisher>(node));
  const auto* contexts =
      graph.Keep(std::make_unique<liveplugin::ContextGetter>(*graph.PluginContexts, *graph.DataSourceCache));
  auto* pluginStreams =
      graph.Keep(std::make_unique<runstream::Manager>(runstream::Manager::Services{.Clock = *graph.Clock,
                                                                                   .Node = node,
                                                                                   .Publisher = *own.PluginPublisher,
                                                                                   .Contexts = *contexts,
                                                                                   .Plugins = *graph.PluginStore}));

  const auto dashboards = std::make_shared<features::DashboardHandler>(node, *graph.Dashboards, *graph.Guardians);
  own.Dashboards = dashboards.get();
  own.Channels = graph.Keep(std::make_unique<live::Channels>(live::Channels::Services{
      .Features = {{"dashboard", dashboards},
                   {"broadcast", std::make_shared<features::BroadcastRunner>(*graph.LocalCache)},
                   {"comment", std::make_shared<features::CommentHandler>(*graph.CommentPermissions)}},
      .ManagedStreams = *own.ManagedStreams,
      .PluginStreams = *pluginStreams,
      .PluginContexts = *contexts,
      .Plugins = *graph.PluginStore,
      .DataSources = *graph.DataSourceCache,
      .AccessControl = *graph.AccessControl}));
  pipeline::Pipeline* pipeline = nullptr;
  if (graph.Toggles->IsEnabled(featuremgmt::FlagLivePipeline)) {
    TRY(WireLivePipeline(graph));
    pipeline = own.Pipeline;
  }
  auto* decisions =
      graph.Keep(std::make_unique<live::Decisions>(live::Decisions::Services{.Cfg = *graph.Cfg,
                                                                             .Node = node,
                                                                             .Channels = *own.Channels,
                                                                             .Queries = *graph.Queries,
                                                                             .Users = *graph.Users,
                                                                             .AccessControl = *graph.AccessControl,
                                                                             .AccessService = *graph.AccessService,
                                                                             .Pipeline = pipeline}));
  live::ZephrinLive* service = graph.Keep(TRY(live::ZephrinLive::New({.Cfg = *graph.Cfg,
                                                                      .Clock = *graph.Clock,
                                                                      .Node = node,
                                                                      .ManagedStreams = *own.ManagedStreams,
                                                                      .PluginStreams = *pluginStreams,
                                                                      .Decisions = *decisions,
                                                                      .UsageStats = *graph.UsageStats,
                                                                      .Surveys = surveys})));
  own.Service = service;
  own.Background = service;
  if (surveys != nullptr) {
    TRY(surveys->SetupHandlers());
  }
  return {};
}

}  // namespace lumeris::wiring
