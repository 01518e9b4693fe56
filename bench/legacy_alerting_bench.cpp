// The rules of legacy alerting, on SQLite. Reading 10,000 of them anew should take at most twice the time of reading
// their rows, and at most 120 times that of 100 rules. When 1,000 are due together and their data source answers after
// two seconds, all should be done within three, with less than 100 MiB of memory more.

#include <cstdio>
#include <fstream>

#include "base/os/memory.h"
#include "base/tasks/wait.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/alerting/engineimpl/rule_reader.h"
#include "pkg/services/alerting/testkit/server.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/tsdb/legacydata/request_handler.h"

namespace lumeris::alerting {
namespace {

constexpr int Few = 100;
constexpr int Together = 1000;
constexpr int Many = 10'000;

/// Answers after two seconds.
struct Slow final : legacydata::RequestHandler {
  Result<legacydata::DataResponse> HandleRequest(const Context& ctx, const datasources::DataSource&,
                                                 const legacydata::DataQuery&) override {
    TRY(tasks::Sleep(ctx, 2s));
    return legacydata::DataResponse{
        .Results = {{"A", {.Series = {{.Name = "load", .Points = {{null::FloatFrom(1), {}}}}}}}}};
  }
};

/// A figure of /proc/self/status, in KiB.
int64_t MemoryKiB(std::string_view name) {
  std::ifstream status("/proc/self/status");
  std::string word;
  int64_t size = 0;
  while (status >> word) {
    if (word == name) {
      status >> size;
    }
  }
  return size;
}

class Benchmark {
 public:
  Benchmark()
      : source(MUST(graph.DataSources->AddDataSource(ctx, {.Name = "td", .Type = "testdata", .OrgId = 1})).Id) {}

  void Run() {
    Store(Few);
    const double few = BestMilliseconds(20, [&] { return Read(); });
    Store(Many);
    Timing rows;
    Timing rules;
    for (int round = 0; round < 5; ++round) {
      rows.Run([&] { return MUST(server.Alerts->GetAllAlertQueryHandler(ctx)); });
      rules.Run([&] { return Read(); });
    }
    std::printf(
        "Reading 10,000 rules takes %.0f ms: %.2f times as long as their rows (at most 2), %.0f times as long "
        "as 100 rules (at most 120)\n",
        rules.Best, rules.Best / rows.Best, rules.Best / few);
    Store(Together);
    EvaluateTogether();
  }

 private:
  void Store(int count) {
    const simplejson::Json settings = MUST(simplejson::NewJson(text::Format(
        R"({"conditions":[{"type":"query","query":{"params":["A","5m","now"],"datasourceId":%d,"model":{"refId":"A",)"
        R"("scenarioId":"random_walk","datasource":{"type":"testdata","uid":"td"}}},"reducer":{"type":"avg"},)"
        R"("evaluator":{"type":"gt","params":[90]},"operator":{"type":"and"}}],"frequency":"1s","for":"5m",)"
        R"("name":"Load","message":"The load is high","notifications":[{"uid":"ops"}],"alertRuleTags":{"team":"a"}})",
        source)));
    std::vector<models::Alert> stored;
    for (int panel = 1; panel <= count; ++panel) {
      stored.push_back({.OrgId = 1,
                        .DashboardId = 1,
                        .PanelId = panel,
                        .Name = text::Format("Load of host %d", panel),
                        .Message = "The load is high",
                        .Frequency = 1,
                        .Settings = settings.DeepCopy()});
    }
    MUST(graph.DashboardStore->SaveAlerts(ctx, 1, std::move(stored)));
  }

  std::vector<Rule> Read() { return MUST(FetchRules(ctx, *server.Alerts, testkit::Conditions)); }

  /// At their interval of a second, all are due at the first tick and evaluated from the second on.
  void EvaluateTogether() {
    for (const models::Alert& alert : MUST(server.Alerts->GetAllAlertQueryHandler(ctx))) {
      MUST(server.Alerts->SetAlertState(ctx, {.AlertId = alert.Id, .State = models::AlertStateOK}));
    }
    server.Start();
    clock.AwaitTimers(1);
    std::ofstream("/proc/self/clear_refs") << 5;  // The peak begins anew.
    const int64_t before = MemoryKiB("VmRSS:");
    const double taken = Milliseconds([&] {
      clock.Advance(2s);
      server.AwaitAttempts(Together);
    });
    std::printf("1,000 rules that wait 2 s for their data take %.2f s (at most 3) and %.0f MiB (under 100)\n",
                taken / 1000, static_cast<double>(MemoryKiB("VmHWM:") - before) / 1024);
  }

  const Context ctx;
  lumeris::testkit::Console console{
      "force_migration = true\n[unified_alerting]\nenabled = false\n[alerting]\nenabled = true"};
  const wiring::Graph& graph = console.Services();
  lumeris::testkit::ManualClock clock{console.Clock.Now()};
  Slow data;
  testkit::Server server{graph, clock, data};
  const int64_t source;
};

}  // namespace
}  // namespace lumeris::alerting

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::log::SetOutputs({});
  lumeris::alerting::Benchmark().Run();
}
