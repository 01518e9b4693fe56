#include "pkg/server/wiring/alerting.h"
#include "pkg/server/wiring/routes.h"
#include "pkg/services/ngalert/api/prometheus/prometheus.h"
#include "pkg/services/ngalert/api/ruler/ruler.h"
#include "pkg/services/ngalert/api/testing/testing.h"
#include "pkg/services/ngalert/metrics/metrics.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/store/storeimpl/dbstore.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::wiring {

void WireAlertingRoutes(Graph& graph) {
  if (!graph.Alerting) {
    return;
  }
  const Alerting& alerting = *graph.Alerting;
  ngalert::metrics::API& metrics = alerting.Metrics->API;
  Serve<ngalert::api::RulerAPI>(graph, {.Cfg = graph.Cfg->UnifiedAlerting,
                                        .AccessControl = *graph.AccessControl,
                                        .Quotas = *graph.Quotas,
                                        .DB = *graph.SQLStore,
                                        .Rules = *alerting.Store,
                                        .Provenances = *alerting.Store,
                                        .Schedule = *alerting.Schedule,
                                        .Evaluator = *alerting.Evaluator,
                                        .Metrics = metrics});
  Serve<ngalert::api::PrometheusAPI>(graph, {.AccessControl = *graph.AccessControl,
                                             .Rules = *alerting.Store,
                                             .States = *alerting.StateManager,
                                             .Metrics = metrics});
  Serve<ngalert::api::TestingAPI>(graph, {.AccessControl = *graph.AccessControl,
                                          .Evaluator = *alerting.Evaluator,
                                          .Clock = *graph.Clock,
                                          .Metrics = metrics});
}

}  // namespace lumeris::wiring
