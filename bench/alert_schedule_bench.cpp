// The whole server with SQLite and 10,000 alert rules, each every 10 seconds: a query of the built-in test data, a
// reduction and a comparison, of which one in ten fires. Each should be evaluated in every ten seconds of a minute,
// with at most half a processor and 64 threads more than without rules. There, alerting should add at most 5 ms to the
// start and 3 MiB to the memory, the alert managers apart.

#include <malloc.h>

#include <cstdio>
#include <thread>

#include "base/os/memory.h"
#include "bench/lib/process.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"

namespace lumeris {
namespace {

using testkit::Console;

constexpr int Rules = 10'000;
constexpr int GroupSize = 10;
constexpr int Periods = 6;
constexpr int Rounds = 9;

ngalert::models::AlertRule Rule(int number) {
  const auto expression = [](std::string refID, std::string_view model) {
    return ngalert::models::AlertQuery{
        .RefID = std::move(refID), .DatasourceUID = "__expr__", .Model = {std::string(model)}};
  };
  return {.OrgID = 1,
          .Title = text::Format("Load of host %d", number),
          .Condition = "C",
          .Data = {{.RefID = "A",
                    .RelativeTimeRange = {.From = 10min},
                    .DatasourceUID = "td",
                    .Model = {text::Format(R"({"refId":"A","startValue":%d,"spread":0})", number % 10 == 0 ? 100 : 0)}},
                   expression("B", R"({"refId":"B","type":"reduce","reducer":"last","expression":"A"})"),
                   expression("C", R"({"refId":"C","type":"math","expression":"$B > 50"})")},
          .IntervalSeconds = 10,
          .NamespaceUID = "hosts",
          .RuleGroup = text::Format("Group %d", number / GroupSize),
          .RuleGroupIndex = number % GroupSize + 1,
          .NoDataState = ngalert::models::NoDataStateNoData,
          .ExecErrState = ngalert::models::ExecutionErrorStateError,
          .Annotations = {{"summary", "The load is {{ $values.B }}"}},
          .Labels = {{"severity", "critical"}}};
}

double Missed(const ngalert::metrics::Scheduler& metrics) {
  std::vector<prom::Family> families;
  metrics.EvaluationMissed.Collect(families);
  double missed = 0;
  for (const prom::Family& family : families) {
    for (const prom::Series& series : family.Series) {
      missed += series.Value;
    }
  }
  return missed;
}

/// Returns in the middle of the last tenth of a second of a period, when its evaluations have begun.
void AwaitEndOfPeriod() {
  constexpr Duration Period = 10s;
  const Duration passed = std::chrono::system_clock::now().time_since_epoch() % Period;
  std::this_thread::sleep_for((Period * 2 - 50ms - passed) % Period);
}

void EvaluateForAMinute() {
  Console console(Console::Options{.Settings = "[database]\npath = {folder}/console.db", .RealTime = true});
  testkit::Caller admin = console.As(console.Admin());
  admin.Post("/api/datasources", R"({"name":"td","uid":"td","type":"testdata","access":"proxy"})");
  admin.Post("/api/folders", R"({"title":"Hosts","uid":"hosts"})");
  AwaitEndOfPeriod();
  const int64_t idleThreads = OfProcess("Threads");

  std::vector<ngalert::models::AlertRule> rules;
  while (rules.size() < Rules) {
    rules.push_back(Rule(int(rules.size())));
  }
  const wiring::Alerting& alerting = *console.Services().Alerting;
  MUST(alerting.Store->InsertAlertRules({}, std::move(rules)));
  // The first evaluations of all have something to prepare.
  AwaitEndOfPeriod();
  std::this_thread::sleep_for(1s);
  AwaitEndOfPeriod();

  const ngalert::metrics::Scheduler& metrics = alerting.Metrics->Scheduler;
  const double missedBefore = Missed(metrics);
  const double start = ProcessorSeconds();
  int64_t threads = 0;
  for (int period = 0; period < Periods; ++period) {
    const double before = metrics.EvalTotal.With({"1"}).Value();
    for (int second = 0; second < 9; ++second) {
      std::this_thread::sleep_for(1s);
      threads = std::max(threads, OfProcess("Threads"));
    }
    AwaitEndOfPeriod();
    std::printf("%.0f evaluations in ten seconds (of %d)\n", metrics.EvalTotal.With({"1"}).Value() - before, Rules);
  }
  std::printf("%.0f evaluations missed (none)\n%.2f processors used (at most 0.5)\n", Missed(metrics) - missedBefore,
              (ProcessorSeconds() - start) / (Periods * 10));
  std::printf("%ld threads more than without rules (at most 64)\n", threads - idleThreads);
}

/// What a server without rules costs; `settings` say whether it has alerting.
struct Idle {
  explicit Idle(const char* settings) : settings(settings) {}

  void Measure() {
    const size_t before = mallinfo2().uordblks;
    std::unique_ptr<Console> console;
    start.Run([&] { console = std::make_unique<Console>(settings); });
    kibibytes = std::min(kibibytes, static_cast<double>(mallinfo2().uordblks - before) / 1024);
  }

  const char* settings;
  Timing start;
  double kibibytes = 1e9;
};

void StartWithoutRules() {
  Idle without("[unified_alerting]\nenabled = false\n[alerting]\nenabled = false");
  Idle with("[unified_alerting]\ndisabled_orgs = 1");  // It gets no alert manager.
  for (int round = 0; round < Rounds; ++round) {
    without.Measure();
    with.Measure();
  }
  std::printf("Without rules, the start takes %.1f ms more than without alerting (at most 5)\n",
              with.start.Best - without.start.Best);
  std::printf("and the server %.0f KiB (at most 3072)\n", with.kibibytes - without.kibibytes);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::log::SetOutputs({});
  lumeris::StartWithoutRules();
  lumeris::EvaluateForAMinute();
}
