#include "pkg/middleware/request_metrics.h"

#include "base/prom/registry.h"
#include "base/text/numbers.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/middleware/logger.h"
#include "pkg/middleware/route_name.h"
#include "pkg/services/featuremgmt/toggles.h"

namespace lumeris::middleware {
namespace {

class InFlight {
 public:
  explicit InFlight(prom::Gauge& gauge) : gauge(gauge) { gauge.Inc(); }
  InFlight(const InFlight&) = delete;
  InFlight& operator=(const InFlight&) = delete;
  ~InFlight() { gauge.Dec(); }

 private:
  prom::Gauge& gauge;
};

/// Each label value is a series for good, and a client can make up methods without end.
std::string_view MethodLabel(std::string_view method) {
  for (const std::string_view known :
       {"GET", "POST", "PUT", "DELETE", "PATCH", "OPTIONS", "HEAD", "TRACE", "CONNECT"}) {
    if (method == known) {
      return method;
    }
  }
  return "unknown";
}

class Meter {
 public:
  Meter(const featuremgmt::FeatureToggles& features, prom::Registry& registry, metrics::Catalogue& catalogue,
        const tasks::Clock& clock)
      : features(features),
        catalogue(catalogue),
        clock(clock),
        inFlight(
            registry.Add<prom::Gauge>({.Namespace = "zephrin",
                                       .Name = "http_request_in_flight",
                                       .Help = "A gauge of requests currently being served by Ardentix lumeris."})),
        durations(
            registry.AddVec<prom::Histogram>({.Namespace = "zephrin",
                                              .Name = "http_request_duration_seconds",
                                              .Help = "Histogram of latencies for HTTP requests.",
                                              .Buckets = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10, 25}},
                                             {"handler", "status_code", "method"})) {}

  void Measure(const http::Handler& next, http::ResponseWriter& writer, http::Request& request) const {
    const web::Rw response(writer, request);
    const Instant start = clock.Monotonic();
    const InFlight counted(inFlight);
    next(*response, request);
    ObserveDuration(request, response->Status(), clock.Since(start));
    CountResponse(request.RequestURI, response->Status());
  }

 private:
  std::string_view HandlerLabel(const http::Request& request, int status) const {
    if (const auto name = RouteOperationName(request)) {
      return *name;
    }
    if (status == http::StatusNotFound) {
      return "notfound";
    }
    if (features.IsEnabled(featuremgmt::FlagLogRequestsInstrumentedAsUnknown)) {
      logger.Warn("request instrumented as unknown", "path", WithoutSecrets(request.URL.Path), "status_code", status);
    }
    return "unknown";
  }

  void ObserveDuration(const http::Request& request, int status, Duration elapsed) const {
    const std::string code = text::FormatInt(status == 0 ? http::StatusOK : status);
    prom::Histogram& histogram = durations.With({HandlerLabel(request, status), code, MethodLabel(request.Method)});
    const double seconds = std::chrono::duration<double>(elapsed).count();
    if (std::string traceID = tracing::TraceIDFromContext(request.Context, /*sampledOnly=*/true); !traceID.empty()) {
      histogram.ObserveWithExemplar(seconds, {{"traceID", std::move(traceID)}});
    } else {
      histogram.Observe(seconds);
    }
  }

  prom::CounterVec& CountersFor(std::string_view uri) const {
    if (uri.starts_with("/api/datasources/proxy")) {
      return catalogue.ProxyResponseStatus;
    }
    return uri.starts_with("/api/") ? catalogue.ApiResponseStatus : catalogue.PageResponseStatus;
  }

  void CountResponse(std::string_view uri, int status) const {
    const bool hasSeries =
        status == http::StatusOK || status == http::StatusNotFound || status == http::StatusInternalServerError;
    CountersFor(uri).With({hasSeries ? text::FormatInt(status) : "unknown"}).Inc();
  }

  const featuremgmt::FeatureToggles& features;
  metrics::Catalogue& catalogue;
  const tasks::Clock& clock;
  prom::Gauge& inFlight;
  prom::HistogramVec& durations;
  log::Logger logger = log::New("middleware.request-metrics");
};

}  // namespace

web::Middleware RequestMetrics(const featuremgmt::FeatureToggles& features, prom::Registry& registry,
                               metrics::Catalogue& catalogue, const tasks::Clock& clock) {
  return [meter = Meter(features, registry, catalogue, clock)](http::Handler next) -> http::Handler {
    return [meter, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      meter.Measure(next, writer, request);
    };
  };
}

}  // namespace lumeris::middleware
