/*
 * Builds the server's metrics in a registry and gives out references through which they are
 * updated. The member initializers in the header call the helper methods here, which register one
 * metric each; the constructor body then adds a deprecated-flags counter and the front-end timing
 * histograms with their recorders. Build and environment gauges are registered later, by their Set
 * methods. The references are of use only while the registry lives, so it must outlast the
 * catalogue.
 */
#include "pkg/infra/metrics/metrics.h"

#include "pkg/infra/metrics/metricutil/metricutil.h"

namespace lumeris::metrics {

DESCRIBE(FrontendMetricEvent, FIELD(Name, .json = "name"), FIELD(Value, .json = "value"));
DESCRIBE(PostFrontendMetricsCommand, FIELD(Events, .json = "events"));

namespace {

// Each name is both the metric's name after the namespace and the key that FrontendRecorder looks
// up, so a change affects those who report as well as those who scrape.
constexpr std::pair<const char*, const char*> FrontendTimings[] = {
    {"frontend_boot_load_time_seconds", "Frontend boot time measurement"},
    {"frontend_boot_first_paint_time_seconds", "Frontend boot first paint"},
    {"frontend_boot_first_contentful_paint_time_seconds", "Frontend boot first contentful paint"},
    {"frontend_boot_js_done_time_seconds", "Frontend boot initial js load"},
    {"frontend_boot_css_time_seconds", "Frontend boot initial css load"},
};

constexpr std::string_view ToolchainVersion = "c++" __VERSION__;

prom::Options Named(const char* name, const char* help) {
  return {.Namespace = Namespace, .Name = name, .Help = help};
}

// The caller's pointer may be a temporary, so the returned reference relies on the registry
// keeping the counter alive.
prom::Counter& Register(prom::Registry& registry, const std::shared_ptr<prom::CounterVec>& counter) {
  MUST(registry.Register(counter));
  return counter->With({});
}

}  // namespace

Catalogue& Catalogue::Default() {
  // Never destroyed, like its registry.
  static Catalogue* const catalogue = new Catalogue(prom::Registry::Default());
  return *catalogue;
}

Catalogue::Catalogue(prom::Registry& registry) : registry(registry) {
  // Made without Named, so it is exposed without the namespace.
  registry.Add<prom::Counter>(
      {.Name = "deprecated_flags_inuse_total", .Help = "The number of deprecated flags currently set."});

  for (const auto& [name, help] : FrontendTimings) {
    prom::Options options = Named(name, help);
    // Buckets are cumulative: a timing of 0.2 counts in the 0.25 bucket and all above it, but not
    // in 0.1.
    options.Buckets = {0.1, 0.25, 0.5, 1, 1.5, 2, 5, 10, 20, 40};
    prom::Histogram& histogram = registry.Add<prom::Histogram>(std::move(options));
    // The histogram is captured by reference and belongs to the registry. The recorder ignores the
    // event's name, so the caller must have looked it up by that same name.
    frontendRecorders[name] = [&histogram](const FrontendMetricEvent& event) { histogram.Observe(event.Value); };
  }
}

void Catalogue::SetBuildInformation(std::string_view version, std::string_view revision, std::string_view branch,
                                    int64_t buildUnixSeconds) {
  // Both gauges carry the same four labels, and values are matched to label names by position.
  const auto set = [&](const char* name, const char* help, double value) {
    Gauges(name, help, {"version", "revision", "branch", "goversion"})
        .With({version, revision, branch, ToolchainVersion})
        .Set(value);
  };
  set("build_info",
      "A metric with a constant '1' value labeled by version, revision, branch, and goversion from which Ardentix "
      "lumeris Tessaly was built",
      1);
  set("build_timestamp", "A metric exposing when the binary was built in epoch", static_cast<double>(buildUnixSeconds));
}

void Catalogue::SetEnvironmentInformation(const prom::Labels& labels) {
  if (labels.empty()) {
    return;
  }
  prom::Options options =
      Named("environment_info",
            "A metric with a constant '1' value labeled by environment information about the running instance.");
  // These label names are known only at run time, so they become constant labels of a gauge with a
  // single series.
  options.ConstLabels = labels;
  registry.Add<prom::Gauge>(std::move(options)).Set(1);
}

void Catalogue::SetPluginBuildInformation(std::string_view pluginID, std::string_view pluginType,
                                          std::string_view version, std::string_view signatureStatus) {
  PluginBuildInfo.With({pluginID, pluginType, version, signatureStatus}).Set(1);
}

const FrontendMetricsRecorder* Catalogue::FrontendRecorder(const std::string& name) const {
  const auto found = frontendRecorders.find(name);
  return found != frontendRecorders.end() ? &found->second : nullptr;
}

prom::Counter& Catalogue::Counter(const char* name, const char* help) {
  return Register(registry, metricutil::NewCounterStartingAtZero(Named(name, help)));
}

prom::CounterVec& Catalogue::Counters(const char* name, const char* help, LabelNames labels) {
  return registry.AddVec<prom::Counter>(Named(name, help), std::move(labels));
}

prom::CounterVec& Catalogue::StatusCounters(const char* name, const char* help) {
  // The listed codes exist at 0 at once; another code appears when it is first used.
  const auto counters = metricutil::NewCounterVecStartingAtZero(Named(name, help), {"code"},
                                                                {{"code", {"200", "404", "500", "unknown"}}});
  MUST(registry.Register(counters));
  return *counters;
}

prom::Gauge& Catalogue::Gauge(const char* name, const char* help) {
  return Gauges(name, help, {}).With({});
}

prom::GaugeVec& Catalogue::Gauges(const char* name, const char* help, LabelNames labels) {
  return registry.AddVec<prom::Gauge>(Named(name, help), std::move(labels));
}

prom::Summary& Catalogue::Summary(const char* name, const char* help) {
  return Summaries(name, help, {}).With({});
}

prom::SummaryVec& Catalogue::Summaries(const char* name, const char* help, LabelNames labels) {
  prom::Options options = Named(name, help);
  // Pairs each quantile with its allowed error in rank: 0.99 may be answered from anywhere between
  // 0.989 and 0.991.
  options.Objectives = {{0.5, 0.05}, {0.9, 0.01}, {0.99, 0.001}};
  return registry.AddVec<prom::Summary>(std::move(options), std::move(labels));
}

prom::Histogram& Catalogue::AccessHistogram(const char* name, const char* help) {
  // Ten bounds, each four times the last, from 0.00001 up to 0.00001 × 4^9 = 2.62144. The name is
  // used as given, without the namespace.
  return registry.Add<prom::Histogram>(
      {.Name = name, .Help = help, .Buckets = prom::ExponentialBuckets(0.00001, 4, 10)});
}

}  // namespace lumeris::metrics
