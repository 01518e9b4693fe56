// The evaluation of alert rules, with their states saved in SQLite: a query of the built-in test data, a reduction and
// a comparison, of which one in ten fires. An evaluation should take at most 4 times the processor time of the same
// request through the expressions alone, with 10,000 rules at most 1.2 times that with 100, and a rule with one state
// at most 10 KiB of memory.

#include <malloc.h>

#include <atomic>
#include <cstdio>

#include "base/os/memory.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "bench/lib/process.h"
#include "pkg/expr/data_source.h"
#include "pkg/expr/service.h"
#include "pkg/infra/log/output.h"
#include "pkg/services/ngalert/eval/evalimpl/evaluator.h"
#include "pkg/services/ngalert/image/image.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/state/stateimpl/manager.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::ngalert {
namespace {

// The number of tasks that Evaluate runs side by side.
constexpr int Tasks = 32;
constexpr int Rounds = 5;
constexpr size_t Few = 100;
constexpr size_t Many = 10'000;

// Gives the same error for every rule, so that making images has no part in the measured time.
class NoImages final : public image::ImageService {
  Result<models::Image> NewImage(const Context&, const models::AlertRule&) override {
    return image::ErrRuleWithoutDashboard;
  }
};

// Holds a console with its services and, on top of them, the evaluator and the state manager under
// test. Run makes the rules, evaluates them once unmeasured, takes the times and last the memory,
// which uses up the manager and the rules.
class Benchmark {
 public:
  Benchmark() {
    // The queries made by Make and the lookup in Transform find this source by its uid, "td".
    MUST(console.Services().DataSources->AddDataSource(
        {}, {.Name = "td", .Type = "testdata", .Access = datasources::DsAccess("proxy"), .Uid = "td", .OrgId = 1}));
  }

  void Run() {
    // The size before each addition is the number of the new rule, so the rules are numbered from
    // 0 to 9,999.
    while (rules.size() < Many) {
      rules.push_back(Make(rules.size()));
    }
    // Not measured: what is done only for a rule's first evaluation, such as creating its state,
    // would otherwise weigh on the first round.
    Evaluate(Many);

    double alone = 1e9;
    double few = 1e9;
    double many = 1e9;
    // The three kinds take turns, so that a slow spell of the machine does not strike just one of
    // them. The smallest cost of the rounds counts, as disturbances only ever add time.
    for (int round = 0; round < Rounds; ++round) {
      alone = std::min(alone, Cost(Many, [&] { Transform(Many); }));
      // 100 evaluations would be a short time to measure, so the same 100 rules go round 20 times
      // and the cost is divided by 2,000.
      few = std::min(few, Cost(Few * 20, [&] {
                       for (int i = 0; i < 20; ++i) {
                         Evaluate(Few);
                       }
                     }));
      many = std::min(many, Cost(Many, [&] { Evaluate(Many); }));
    }
    std::printf(
        "The request alone takes %.0f us, an evaluation with its state %.0f us: %.1f times as much (at most 4)\n",
        alone, many, many / alone);
    std::printf("With 100 rules it takes %.0f us, ratio %.2f (at most 1.2)\n", few, many / few);

    // Measured by what is freed, for the connections to the database have caches too.
    const size_t full = mallinfo2().uordblks;
    // Both have to go before the memory is read again, since the states belong to the manager and
    // the rules are shared pointers. Nothing can be evaluated after this.
    manager.reset();
    rules.clear();
    // The bytes in use before less those in use now, for each rule: 51,200,000 bytes freed would
    // be 5,120 a rule, or 5 KiB. clear() keeps the vector's own array, so that is not counted.
    const double each = static_cast<double>(full - mallinfo2().uordblks) / Many / 1024;
    std::printf("A rule with one state takes %.1f KiB (at most 10)\n", each);
  }

 private:
  /// The processor time of `work` for one of `count` items, in microseconds.
  template <class Work>
  static double Cost(size_t count, const Work& work) {
    const double start = ProcessorSeconds();
    work();
    // Half a second for 10,000 items, for example, is 50 microseconds each.
    return (ProcessorSeconds() - start) * 1e6 / static_cast<double>(count);
  }

  // Makes a rule whose outcome follows from its number alone, so that each run has the same share
  // of firing rules.
  state::PreparedRulePtr Make(size_t number) const {
    const auto expression = [](std::string refID, std::string_view model) {
      return models::AlertQuery{.RefID = std::move(refID), .DatasourceUID = "__expr__", .Model = {std::string(model)}};
    };
    models::AlertRule rule = store::testkit::NewRule(text::Format("Load of host %d", number));
    rule.UID = text::Format("rule%06d", number);
    rule.Condition = "C";
    rule.IntervalSeconds = 10;
    // A gives a flat series, B takes its last value and C compares that with 50. Rule 20 gets 100
    // and fires, rule 21 gets 0 and does not: 1,000 of the 10,000 fire. Without spread the values
    // cannot wander over the threshold.
    rule.Data = {{.RefID = "A",
                  .RelativeTimeRange = {.From = 10min, .To = 0s},
                  .DatasourceUID = "td",
                  .Model = {text::Format(R"({"refId":"A","startValue":%d,"spread":0})", number % 10 == 0 ? 100 : 0)}},
                 expression("B", R"({"refId":"B","type":"reduce","reducer":"last","expression":"A"})"),
                 expression("C", R"({"refId":"C","type":"math","expression":"$B > 50"})")};
    for (models::AlertQuery& query : rule.Data) {
      MUST(query.PreSave());
    }
    rule.Labels = {{"severity", "critical"}};
    rule.Annotations = {{"summary", "The load is {{ $values.B }}"}};
    // The title and the uid differ from rule to rule, so no two rules have the same set of labels.
    data::Labels extra{{"alertname", rule.Title},
                       {"__alert_rule_uid__", rule.UID},
                       {"__alert_rule_namespace_uid__", "folder"},
                       {"zephrin_folder", "Hosts"}};
    return std::make_shared<const state::PreparedRule>(std::make_shared<const models::AlertRule>(rule),
                                                       std::move(extra));
  }

  // The yardstick: sends the queries of the same rules straight to the expressions, with no
  // evaluator and no state manager. It goes one by one where Evaluate uses many tasks, which is
  // comparable because processor time is measured, not elapsed time. At least `count` rules must
  // have been made.
  void Transform(size_t count) const {
    const wiring::Graph& services = console.Services();
    // Looked up once for all the requests, so its share in the cost of each is negligible.
    const auto source = MUST(services.DataSourceCache->GetDatasourceByUID({}, "td", user, true));
    const auto expressions = std::make_shared<const datasources::DataSource>(
        datasources::DataSource{.Id = expr::DatasourceID, .Uid = std::string(expr::DatasourceUID)});
    const Time now = Now();
    for (size_t i = 0; i < count; ++i) {
      expr::Request request{.OrgId = 1, .Headers = {{"FromAlert", "true"}, {"X-Cache-Skip", "true"}}};
      for (const models::AlertQuery& query : rules[i]->Condition.Queries) {
        // The ten minutes repeat the relative range that Make gives query A; if the two differ,
        // the requests are no longer the same.
        request.Queries.push_back({.RefID = query.RefID,
                                   .TimeRange = {now - 10min, now},
                                   .DataSource = query.IsExpression() ? expressions : source,
                                   .JSON = query.Model.Text});
      }
      MUST(services.Expressions->TransformData({}, request));
    }
  }

  // Evaluates the first `count` rules and passes the results to the state manager. The tasks use
  // the counter and `count` by reference, so the group must be waited for before this returns.
  void Evaluate(size_t count) {
    std::atomic<size_t> next = 0;
    tasks::Group group;
    for (int task = 0; task < Tasks; ++task) {
      group.Start([&](const Context& ctx) -> Result<> {
        // next++ yields the old value and is atomic, so no rule is taken twice. Each task draws
        // one number too many and stops at it: with 100 rules the counter ends at 132.
        for (size_t i = next++; i < count; i = next++) {
          const Time now = Now();
          const eval::Results results = evaluator.ConditionEval(ctx, user, rules[i]->Condition, now);
          // Each rule has one series and so one result. Anything else stops the benchmark, for the
          // time of a failing evaluation would say nothing.
          if (results.size() != 1 || results.HasErrors()) {
            errors::Fail("the evaluation failed");
          }
          // The callback drops the states it is given, so sending alerts is not part of the cost.
          manager->ProcessEvalResults(ctx, now, *rules[i], results, [](const std::vector<state::StatePtr>&) {});
        }
        return {};
      });
    }
    MUST(group.Wait());
  }

  // The evaluator and the manager are given this same clock.
  Time Now() const { return console.Services().Clock->Now(); }

  // The members below are built from the console's services, so it has to be declared first, which
  // also makes it the last to be destroyed.
  testkit::Console console{testkit::Console::Options{.RealTime = true}};
  const user::SignedInUser user{.OrgID = 1};
  store::DBstore store{store::testkit::DependenciesOf(console.Services())};
  prom::Registry registry;
  metrics::NGAlert metrics{registry};
  NoImages images;
  eval::EvaluatorImpl evaluator{{.Cfg = *console.Services().Cfg,
                                 .DataSourceCache = *console.Services().DataSourceCache,
                                 .ExpressionService = *console.Services().Expressions,
                                 .Clock = *console.Services().Clock}};
  // Held by pointer so that Run can destroy it early and measure what that frees. It is built from
  // the store, the metrics and the images above, which must outlast it.
  std::unique_ptr<state::ManagerImpl> manager = std::make_unique<state::ManagerImpl>(
      state::ManagerImpl::Dependencies{.Metrics = metrics,
                                       .ExternalURL = {},
                                       .RuleStore = store,
                                       .InstanceStore = store,
                                       .KVStore = *console.Services().KVStore,
                                       .DashboardService = *console.Services().Dashboards,
                                       .ImageService = images,
                                       .Clock = *console.Services().Clock,
                                       .AnnotationsRepo = *console.Services().Annotations});
  std::vector<state::PreparedRulePtr> rules;
};

}  // namespace

}  // namespace lumeris::ngalert

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  // Without outputs, writing log lines neither adds to the times nor mixes with the printed
  // results.
  lumeris::log::SetOutputs({});
  lumeris::ngalert::Benchmark().Run();
}
