#include "base/os/environment.h"
#include "pkg/infra/tracing/tracingimpl/exporters.h"
#include "pkg/infra/tracing/tracingimpl/opentelemetry.h"
#include "pkg/models/org.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/server/wiring/live.h"
#include "pkg/services/live/hub/node.h"
#include "pkg/services/live/liveplugin/liveplugin.h"
#include "pkg/services/live/pipeline/pipelineimpl/channel_pipeline.h"
#include "pkg/services/live/pipeline/pipelineimpl/dev_rules.h"
#include "pkg/services/live/pipeline/pipelineimpl/file_storage.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_cache.h"
#include "pkg/services/live/pipeline/pipelineimpl/rule_trial.h"
#include "pkg/services/live/pipeline/pipelineimpl/writers.h"
#include "pkg/services/org/org.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {
namespace {

bool IsSet(std::string_view variable) {
  return !os::GetEnv(variable).empty();
}

/// Shows developers every step of the pipeline, in a Jaeger collector on this machine.
tracing::Tracer* NewPipelineTracer(Graph& graph) {
  using namespace tracing::tracingimpl;
  Origin origin{.Resource = {{"service.name", "zephrin"}, {"environment", "dev"}, {"ID", int64_t{1}}},
                .Scope = "zq.live.pipeline"};
  auto exporter = NewJaegerCollectorExporter({.URL = MUST(ParseEndpoint("http://localhost:14268/api/traces"))}, origin);
  return graph.Keep(std::make_unique<Opentelemetry>(OpentelemetryConfig(), std::move(exporter), *graph.Clock));
}

/// A file that can't be read stops the start. What is wrong with the rules of one organisation doesn't.
Result<pipeline::RuleBuilder*> NewRuleBuilder(Graph& graph, const pipeline::RuleServices& services) {
  if (IsSet("ZQ_LIVE_DEV_BUILDER")) {
    return graph.Keep(std::make_unique<pipeline::DevRuleBuilder>(services));
  }
  auto* storage = graph.Keep(std::make_unique<pipeline::FileStorage>(graph.Cfg->DataPath, services, *graph.Secrets));
  TRY(storage->ListChannelRules({}, 1));
  TRY(storage->ListWriteConfigs({}, 1));
  graph.Live->RuleStorage = storage;
  return graph.Keep(std::make_unique<pipeline::StorageRuleBuilder>(services, *storage, *graph.Secrets));
}

}  // namespace

Result<> WireLivePipeline(Graph& graph) {
  static const log::Logger logger = log::New("live");
  Live& own = *graph.Live;
  const pipeline::RuleServices services{.Clock = *graph.Clock,
                                        .Node = *own.Node,
                                        .ManagedStreams = *own.ManagedStreams,
                                        .Channels = *own.Channels,
                                        .Writers = *graph.Keep(std::make_unique<pipeline::Writers>(*graph.Clock))};
  pipeline::RuleBuilder* builder = TRY(NewRuleBuilder(graph, services));
  auto* rules = graph.Keep(std::make_unique<pipeline::CacheSegmentedTree>(*builder, *graph.Clock));
  for (const models::OrgDTO& org :
       TRY_OR(graph.Orgs->Search({}, {}), errors::Format("can't get org list: %w", error))) {
    if (const auto built = rules->Get(org.Id, ""); !built) {
      logger.Error("Error building channel rules", "orgId", org.Id, "error", built.Err());
    }
  }

  tracing::Tracer* tracer = IsSet("ZQ_LIVE_PIPELINE_TRACE") ? NewPipelineTracer(graph) : nullptr;
  auto* built = graph.Keep(std::make_unique<pipeline::ChannelPipeline>(*rules, tracer));
  own.Pipeline = built;
  own.RuleTrial = graph.Keep(std::make_unique<pipeline::RuleTrial>(services, *built));
  own.PluginPublisher->UsePipeline(*built);
  if (IsSet("ZQ_LIVE_PIPELINE_DEV")) {
    graph.Keep(std::make_unique<pipeline::TestDataPoster>(*graph.Clock));
  }
  return {};
}

}  // namespace lumeris::wiring
