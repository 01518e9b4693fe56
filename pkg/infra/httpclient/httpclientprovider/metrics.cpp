/*
 * Measures the requests and connections of data source clients in a Prometheus registry. Metrics
 * are registered once, when a middleware or hook is made; the callbacks then run for each client,
 * take its label from `DataSourceLabel` and wrap its sender or dialer. `MeasuringRoundTripper`
 * covers a request from sending to the reading of its body, and `TrackingDialer` covers a
 * connection from the attempt to the close in `TrackedConn`. The wrappers hold references into the
 * registry.
 */
#include "pkg/infra/httpclient/httpclientprovider/metrics.h"

#include <atomic>
#include <cerrno>

#include "base/net/errors.h"
#include "base/net/forwarding_conn.h"
#include "base/os/error.h"
#include "base/prom/registry.h"
#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/httpclient/readers.h"
#include "pkg/infra/metrics/metricutil/metricutil.h"

namespace lumeris::httpclientprovider {
namespace {

using httpclient::Options;

// A missing label and one that cannot be sanitised both give no value, on which the callers leave
// the client as it was.
std::optional<std::string> DataSourceLabel(const Options& options) {
  const auto name = options.Labels.find("datasource_name");
  if (name == options.Labels.end()) {
    return std::nullopt;
  }
  return TRY_OR(metricutil::SanitizeLabelName(name->second), std::nullopt);
}

// Holds references, so the copies kept by the middleware and by each round tripper count into the
// same metrics. The size buckets double from 128 bytes, and 14 of them reach 128 * 2^13 = 1048576
// bytes.
struct RequestMetrics {
  explicit RequestMetrics(prom::Registry& registry)
      : Total(registry.AddVec<prom::Counter>({.Namespace = "zephrin",
                                              .Name = "datasource_request_total",
                                              .Help = "A counter for outgoing requests for a data source"},
                                             {"datasource", "code", "method"})),
        Seconds(registry.AddVec<prom::Histogram>(
            {.Namespace = "zephrin",
             .Name = "datasource_request_duration_seconds",
             .Help = "histogram of durations of outgoing data source requests sent from Lumeris",
             .Buckets = {0.005, 0.01, 0.025, 0.05, 0.1, 0.25, 0.5, 1, 2.5, 5, 10, 25, 50, 100}},
            {"datasource", "code", "method"})),
        ResponseSize(
            registry.AddVec<prom::Histogram>({.Namespace = "zephrin",
                                              .Name = "datasource_response_size_bytes",
                                              .Help = "histogram of data source response sizes returned to Lumeris",
                                              .Buckets = prom::ExponentialBuckets(128, 2, 14)},
                                             {"datasource"})),
        InFlight(registry.AddVec<prom::Gauge>(
            {.Namespace = "zephrin",
             .Name = "datasource_request_in_flight",
             .Help = "A gauge of outgoing data source requests currently being sent by Lumeris"},
            {"datasource"})) {}

  prom::CounterVec& Total;
  prom::HistogramVec& Seconds;
  prom::HistogramVec& ResponseSize;
  prom::GaugeVec& InFlight;
};

class MeasuringRoundTripper final : public http::RoundTripper {
 public:
  // The gauge and the size histogram have the data source as their one label, so they are looked
  // up once here. The other two also need the code and method, which are known per request.
  MeasuringRoundTripper(const RequestMetrics& metrics, const std::string& dataSource, http::Sender next)
      : metrics(metrics),
        dataSource(dataSource),
        inFlight(metrics.InFlight.With({dataSource})),
        responseSize(metrics.ResponseSize.With({dataSource})),
        next(std::move(next)) {}

  Result<http::Response> RoundTrip(http::Request request) override {
    const tasks::Clock& clock = tasks::Clock::System();
    const Instant start = clock.Monotonic();
    // Read now, because the request is moved away on the next line.
    const std::string method = text::AsciiLower(request.Method);
    // A failure returns from here, so it is missing from the count and the durations, though it
    // was in flight while it lasted.
    http::Response response = TRY(SendInFlight(std::move(request)));

    const std::string code = text::FormatInt(response.StatusCode);
    metrics.Total.With({dataSource, code, method}).Inc();
    // The time runs until the response is returned, without the later reading of its body.
    // Dividing by one second turns 250 ms into 0.25.
    metrics.Seconds.With({dataSource, code, method}).Observe(clock.Since(start) / 1.0s);
    // After "101 Switching Protocols" the connection speaks another protocol, so there is no
    // response body to measure.
    if (response.Body && response.StatusCode != http::StatusSwitchingProtocols) {
      // Captures the registry's histogram and not `this`, as the body may be read after the round
      // tripper is gone.
      const auto observe = [&sizes = responseSize](int64_t size) { sizes.Observe(static_cast<double>(size)); };
      response.Body = httpclient::CountBytesReader(std::move(response.Body), observe);
    }
    return response;
  }

 private:
  // Lowers the gauge in the destructor, so that it also falls when sending fails or throws.
  struct Flight {
    explicit Flight(prom::Gauge& gauge) : gauge(gauge) { gauge.Inc(); }
    ~Flight() { gauge.Dec(); }

    prom::Gauge& gauge;
  };

  Result<http::Response> SendInFlight(http::Request request) {
    // The scope of this function is the flight: it ends before the caller records the response and
    // before the body is read.
    const Flight flight(inFlight);
    return next->RoundTrip(std::move(request));
  }

  const RequestMetrics metrics;
  const std::string dataSource;
  prom::Gauge& inFlight;
  prom::Histogram& responseSize;
  const http::Sender next;
};

prom::CounterVec& AddDialerCounter(prom::Registry& registry, std::string name, std::string help,
                                   std::vector<std::string> labels = {"dialer_name"}) {
  // Prometheus joins the parts of the name with "_", as in
  // "net_conntrack_dialer_conn_attempted_total".
  return registry.AddVec<prom::Counter>(
      {.Namespace = "net", .Subsystem = "conntrack", .Name = std::move(name), .Help = std::move(help)},
      std::move(labels));
}

// A dial that has returned is counted as attempted and as either established or failed.
// Established less closed gives the connections still open.
struct DialerMetrics {
  explicit DialerMetrics(prom::Registry& registry)
      : Attempted(
            AddDialerCounter(registry, "dialer_conn_attempted_total", "Connections that a dialer tried to make.")),
        Established(AddDialerCounter(registry, "dialer_conn_established_total", "Connections that a dialer made.")),
        Failed(AddDialerCounter(registry, "dialer_conn_failed_total", "Connections that a dialer failed to make.",
                                {"dialer_name", "reason"})),
        Closed(AddDialerCounter(registry, "dialer_conn_closed_total", "Connections of a dialer that were closed.")) {}

  prom::CounterVec& Attempted;
  prom::CounterVec& Established;
  prom::CounterVec& Failed;
  prom::CounterVec& Closed;
};

class TrackedConn final : public net::ForwardingConn {
 public:
  TrackedConn(std::unique_ptr<net::Conn> conn, prom::Counter& closed)
      : ForwardingConn(std::move(conn)), closed(closed) {}
  // Counts a connection that is dropped without an explicit close.
  ~TrackedConn() override { Close(); }

  void Close() override {
    // The exchange lets one caller through, so repeated or concurrent closes, including the one
    // from the destructor, count once.
    if (!counted.exchange(true)) {
      closed.Inc();
    }
    ForwardingConn::Close();
  }

 private:
  prom::Counter& closed;
  std::atomic<bool> counted = false;
};

// The first match wins, so a look-up of a host that timed out is a "timeout" and not a
// "resolution". A cancelled dial without an address ends as "unknown".
std::string_view FailureReason(const Error& error) {
  if (net::IsTimeout(error)) {
    return "timeout";
  }
  if (const auto* failed = error.As<os::SystemError>(); failed != nullptr && failed->Code == ECONNREFUSED) {
    return "refused";
  }
  // A failed dial that names no address failed to resolve the host.
  const auto* dial = error.As<net::OpError>();
  return dial != nullptr && dial->Addr.empty() && !error.Is(ErrCanceled) ? "resolution" : "unknown";
}

http::DialFunc TrackingDialer(const DialerMetrics& metrics, const std::string& name, http::DialFunc dial) {
  prom::Counter& attempted = metrics.Attempted.With({name});
  prom::Counter& established = metrics.Established.With({name});
  prom::Counter& closed = metrics.Closed.With({name});
  // Looking a series up creates it at 0, so it can be seen before the first failure. The list must
  // match the results of `FailureReason`.
  for (const std::string_view reason : {"timeout", "resolution", "refused", "unknown"}) {
    metrics.Failed.With({name, reason});
  }
  // The references are bound to the registry's counters and not to the parameter `metrics`, which
  // may be gone when the dialer is called.
  return [&attempted, &established, &closed, &failed = metrics.Failed, name, dial = std::move(dial)](
             const Context& ctx, std::string_view address) -> Result<std::unique_ptr<net::Conn>> {
    attempted.Inc();
    Result<std::unique_ptr<net::Conn>> conn = dial(ctx, address);
    if (!conn) {
      failed.With({name, FailureReason(conn.Err())}).Inc();
      return conn;
    }
    established.Inc();
    return std::make_unique<TrackedConn>(std::move(*conn), closed);
  };
}

}  // namespace

httpclient::Middleware DataSourceMetricsMiddleware(prom::Registry& registry) {
  // The registration happens in this capture, once per middleware, and not again for each client.
  const auto create = [metrics = RequestMetrics(registry)](const Options& options, http::Sender next) -> http::Sender {
    const std::optional<std::string> dataSource = DataSourceLabel(options);
    return dataSource ? std::make_shared<MeasuringRoundTripper>(metrics, *dataSource, next) : next;
  };
  return {"metrics", create};
}

backend::httpclient::ConfigureTransportFunc ConnectionTracking(prom::Registry& registry) {
  return [metrics = DialerMetrics(registry)](const Options& options, http::TransportOptions& transport) {
    if (const std::optional<std::string> dataSource = DataSourceLabel(options)) {
      // Wraps the dialer that the transport has by now. A hook that replaces `Dial` later would
      // drop the counting.
      transport.Dial = TrackingDialer(metrics, *dataSource, std::move(transport.Dial));
    }
  };
}

}  // namespace lumeris::httpclientprovider
