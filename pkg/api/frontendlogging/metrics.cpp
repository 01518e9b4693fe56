#include "pkg/api/frontendlogging/metrics.h"

#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/middleware/guards.h"

namespace lumeris::api {

void FrontendMetricsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  routes.Post("/api/frontend-metrics", middleware::RequireSignedIn,
              routing::Wrap(this, &FrontendMetricsAPI::PostFrontendMetrics));
}

response::Response FrontendMetricsAPI::PostFrontendMetrics(models::ReqContext& c) const {
  const auto command = TRY(request::Bound<metrics::PostFrontendMetricsCommand>(c));
  for (const metrics::FrontendMetricEvent& event : command.Events) {
    if (const metrics::FrontendMetricsRecorder* record = services.Metrics.FrontendRecorder(event.Name)) {
      (*record)(event);
    } else {
      c.Logger.Debug("Received unknown frontend metric", "metric", event.Name);
    }
  }
  return response::Empty(http::StatusOK);
}

}  // namespace lumeris::api
