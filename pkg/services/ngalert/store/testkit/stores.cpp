/*
 * Builds an alerting store on the services of a test console, and makes a rule that is complete
 * enough to be stored.
 */
#include "pkg/services/ngalert/store/testkit/stores.h"

#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ngalert::store::testkit {

DBstore::Dependencies DependenciesOf(wiring::Graph& graph) {
  static const log::Logger logger = log::New("ngalert");
  return {graph.Cfg->UnifiedAlerting, *graph.SQLStore,   logger,           *graph.Folders,
          *graph.AccessControl,       *graph.Dashboards, *graph.Guardians, *graph.Clock};
}

// The base class starts the console before `store` is built from its services, and outlives the
// store on the way down.
StoresTest::StoresTest(std::string settings)
    : ConsoleTest(std::move(settings)), store(DependenciesOf(console.Services())) {}

models::AlertRule NewRule(std::string_view title) {
  // The condition "A" refers to the RefID of the only query, so the two have to change together.
  return {.OrgID = 1,
          .Title = std::string(title),
          .Condition = "A",
          .Data = {{.RefID = "A", .DatasourceUID = "__expr__", .Model = {R"({"type":"math","expression":"1"})"}}},
          .IntervalSeconds = 60,
          .NamespaceUID = "folder",
          .RuleGroup = "group",
          .NoDataState = models::NoDataStateNoData,
          .ExecErrState = models::ExecutionErrorStateError};
}

}  // namespace lumeris::ngalert::store::testkit
