/*
 * Turns the settings into an optional bridge configuration, and runs the service that pushes to
 * Graphite with it. ProvideService reads the settings once, so a later change to them has no
 * effect. Run counts the start, then pushes if there is a configuration. The service and its
 * configuration only refer to the catalogue, its registry and the clock, which must therefore
 * outlive it.
 */
#include "pkg/infra/metrics/service.h"

#include <algorithm>

#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/setting/cfg.h"

namespace lumeris::metrics {
namespace {

using std::chrono::seconds;

// Clamping to this keeps the conversion from seconds to Duration from overflowing.
constexpr int64_t LongestIntervalSeconds = std::chrono::duration_cast<seconds>(Duration::max()).count();

std::string ReadPrefix(const ini::Section& graphite, std::string_view instanceName) {
  // As written: the document would resolve the reference itself, and leave the dots of a host name in.
  std::string prefix = graphite.Key("prefix").Value();
  if (prefix.empty()) {
    prefix = "prod.zephrin.%(instance_name)s.";
  }
  // The dots of the name go first, since Graphite splits a path at dots: "web.01" turns the
  // default into "prod.zephrin.web_01.".
  return text::ReplaceAll(prefix, "%(instance_name)s", text::ReplaceAll(instanceName, ".", "_"));
}

void LogForBridge(std::span<const text::Arg> values) {
  log::New("metrics").Write(log::Level::Info, "graphite metric bridge", values);
}

Result<std::optional<graphitebridge::Config>> ReadSettings(const setting::Cfg& cfg, const prom::Registry& registry) {
  const ini::Section section =
      TRY_OR(cfg.Raw.GetSection("metrics"), errors::Format("unable to find metrics config section: %w", error));
  const int64_t intervalSeconds = section.Key("interval_seconds").MustInt(10);

  const Result<ini::Section> graphite = cfg.Raw.GetSection("metrics.graphite");
  const std::string address = graphite ? graphite->Key("address").String() : "";
  // A missing section counts as an empty address, and neither is an error.
  if (address.empty()) {
    return std::nullopt;
  }
  return graphitebridge::Config{
      .URL = address,
      .Prefix = ReadPrefix(*graphite, cfg.InstanceName),
      .Interval = seconds(std::clamp<int64_t>(intervalSeconds, 0, LongestIntervalSeconds)),
      .Timeout = seconds(10),
      .Gatherer = &registry,
      .Logger = LogForBridge,
      .ErrorHandling = graphitebridge::HandlerErrorHandling::ContinueOnError,
      .CountersAsDelta = true,
  };
}

}  // namespace

Result<std::unique_ptr<InternalMetricsService>> ProvideService(const setting::Cfg& cfg, Catalogue& catalogue,
                                                               tasks::Clock& clock) {
  auto graphiteCfg = TRY(ReadSettings(cfg, catalogue.Registry()));
  return std::make_unique<InternalMetricsService>(std::move(graphiteCfg), catalogue, clock);
}

Result<> InternalMetricsService::Run(const Context& ctx) {
  // Before the pushing, so that the first push already carries this start.
  catalogue.InstanceStart.Inc();
  if (graphiteCfg) {
    PushUntilDone(ctx);
  }
  return tasks::WaitForEnd(ctx);
}

void InternalMetricsService::PushUntilDone(const Context& ctx) const {
  Result<graphitebridge::Bridge> bridge = graphitebridge::NewBridge(*graphiteCfg, clock);
  if (!bridge) {
    // Logged but not returned: Run then goes on to wait, as it does without Graphite.
    log::New("metrics").Error("failed to create graphite bridge", "error", bridge.Err());
    return;
  }
  bridge->Run(ctx);
}

}  // namespace lumeris::metrics
