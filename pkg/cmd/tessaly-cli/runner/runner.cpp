#include "pkg/cmd/tessaly-cli/runner/runner.h"

#include <csignal>

#include "base/os/signals.h"
#include "base/tasks/clock.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/server/wiring/blocks.h"
#include "pkg/server/wiring/legacy_alerting.h"
#include "pkg/setting/cfg.h"

namespace lumeris::cli::runner {

Result<> Runner::HandleSignals() {
  TRY(os::CatchSignals({SIGHUP, SIGINT, SIGTERM}));
  listener.Start([this](const Context& ctx) -> Result<> {
    TRY(os::AwaitSignal(ctx));
    running.Cancel();
    return {};
  });
  return {};
}

Result<std::unique_ptr<Runner>> Runner::Initialize(setting::Cfg cfg) {
  std::unique_ptr<Runner> runner(new Runner);
  wiring::Graph& graph = runner->Services;
  graph.Clock = &tasks::Clock::System();
  graph.Metrics = &metrics::Catalogue::Default();
  graph.Cfg = graph.Keep(std::move(cfg));

  TRY(wiring::WireFoundation(graph));
  TRY(runner->HandleSignals());
  TRY(wiring::WirePlugins(graph, runner->running));
  wiring::WireInfrastructure(graph);
  TRY(wiring::WireSecrets(graph));
  TRY(wiring::WireAccess(graph));
  wiring::WireDataSources(graph);
  wiring::WireSignInRecords(graph);
  wiring::WireAccounts(graph);
  wiring::WireDashboardStore(graph);
  TRY(wiring::WireResourcePermissions(graph));
  wiring::WireAlertExtraction(graph);
  wiring::WireDashboards(graph);
  wiring::WireUsers(graph);
  return runner;
}

}  // namespace lumeris::cli::runner
