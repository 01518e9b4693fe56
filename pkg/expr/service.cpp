#include "pkg/expr/service.h"

#include "base/tasks/clock.h"
#include "pkg/expr/commands.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/allowance.h"

namespace lumeris::expr {
namespace {

Result<bool> IsHidden(const Node& node) {
  if (!node.Hide.IsNull() && !node.Hide.IsBool()) {
    return errors::Format("expected hide to be a bool, got type %s for refId %v", TypeName(node.Hide), node.RefID);
  }
  return node.Hide.AsBool().value_or(false);
}

backend::QueryDataResponse ResponseOf(const mathexp::Vars& vars) {
  backend::QueryDataResponse response;
  for (const auto& [refID, results] : vars) {
    response.Responses[refID].Frames = results.AsDataFrames(refID);
  }
  return response;
}

/// Adds the values of all expressions to those of the data sources.
Result<> Compute(const Context& ctx, const DataPipeline& pipeline, mathexp::Vars& vars, mathexp::Budget& budget) {
  for (const Node& node : pipeline) {
    if (const auto* command = std::get_if<CMDNode>(&node.Kind)) {
      TRY(ctx.Check());
      vars[node.RefID] = TRY(command->Command->Execute(ctx, vars, budget));
    }
  }
  return {};
}

}  // namespace

Service::Service(const Dependencies& dependencies)
    : cfg(dependencies.Cfg),
      clock(dependencies.Clock),
      services{dependencies.BackEnds, dependencies.DataSources, logger},
      durations(dependencies.Metrics.AddVec<prom::Summary>({.Name = "expressions_queries_duration_milliseconds",
                                                            .Help = "Expressions query summary",
                                                            .Objectives = {{0.5, 0.05}, {0.9, 0.01}, {0.99, 0.001}}},
                                                           {"status"})) {}

Result<backend::QueryDataResponse> Service::TransformData(const Context& ctx, const Request& request) const {
  if (!cfg.ExpressionsEnabled) {
    return errors::New("server side expressions are disabled");
  }
  const Instant start = clock.Monotonic();
  Result<backend::QueryDataResponse> response = Transform(ctx, request);
  const std::chrono::duration<double, std::milli> elapsed = clock.Since(start);
  durations.With({response.Ok() ? "success" : "failure"}).Observe(elapsed.count());
  return response;
}

Result<backend::QueryDataResponse> Service::Transform(const Context& ctx, const Request& request) const {
  const DataPipeline pipeline = TRY(BuildPipeline(request));
  mathexp::Vars vars = TRY(Run(ctx, pipeline));
  for (const Node& node : pipeline) {
    if (TRY(IsHidden(node))) {
      vars.erase(node.RefID);
    }
  }
  return ResponseOf(vars);
}

Result<backend::QueryDataResponse> Service::ExecutePipeline(const Context& ctx, const DataPipeline& pipeline) const {
  return ResponseOf(TRY(Run(ctx, pipeline)));
}

Result<mathexp::Vars> Service::Run(const Context& ctx, const DataPipeline& pipeline) const {
  const Context asking = tsdb::WithAllowance(ctx);
  mathexp::Vars vars;
  mathexp::Budget budget(ctx);
  // All data sources are asked first: an expression may take points or a place, for which other requests wait.
  for (const Node& node : pipeline) {
    if (const auto* query = std::get_if<DSNode>(&node.Kind)) {
      TRY(ctx.Check());
      mathexp::Results answer = TRY(query->Execute(asking, services));
      budget.Raise(answer);
      vars[node.RefID] = std::move(answer);
    }
  }
  Result<> computed = Compute(ctx, pipeline, vars, budget);
  if (computed.Is(tsdb::ErrNoPlace)) {
    // The values are dropped while the request waits for a place, or many that wait could fill the memory.
    for (const Node& node : pipeline) {
      if (std::holds_alternative<CMDNode>(node.Kind)) {
        vars.erase(node.RefID);
      }
    }
    budget.StartAgain();
    computed = Compute(ctx, pipeline, vars, budget);
  }
  TRY(computed);
  budget.ReleaseUnused();
  return vars;
}

}  // namespace lumeris::expr
