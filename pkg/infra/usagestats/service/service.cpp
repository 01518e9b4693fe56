#include "pkg/infra/usagestats/service/service.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/os/executable.h"
#include "base/tasks/ticker.h"
#include "base/text/strings.h"
#include "base/time/time.h"
#include "pkg/api/response/response.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/plugins/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::usagestats::service {
namespace {

constexpr Duration Period = std::chrono::hours(24);
constexpr Duration ShortestFirstWait = std::chrono::minutes(1);

constexpr std::string_view LastSentKey = "last_sent";
constexpr std::string_view AnonymousIdKey = "anonymous_id";

void RegisterAPIEndpoints(routing::RouteRegister& routes, Service& usageStats) {
  const auto preview = [&usageStats](models::ReqContext& c) -> response::Response {
    return response::JSON(http::StatusOK, usageStats.GetUsageReport(c.Ctx()));
  };
  routes.Group("/api/admin", [&](routing::RouteRegister& admin) {
    admin.Get("/usage-report-preview", middleware::RequireServerAdmin, routing::Wrap(preview));
  });
}

}  // namespace

std::unique_ptr<UsageStats> ProvideService(const setting::Cfg& cfg, const plugins::Store& pluginStore,
                                           kvstore::KVStore& store, routing::RouteRegister& routes,
                                           tasks::Clock& clock) {
  auto usageStats = std::make_unique<UsageStats>(cfg, pluginStore, store, clock);
  RegisterAPIEndpoints(routes, *usageStats);
  return usageStats;
}

UsageStats::UsageStats(const setting::Cfg& cfg, const plugins::Store& pluginStore, kvstore::KVStore& store,
                       tasks::Clock& clock)
    : cfg(cfg), pluginStore(pluginStore), kvStore(kvstore::WithNamespace(store, 0, "infra.usagestats")), clock(clock) {}

void UsageStats::RegisterMetricsFunc(MetricsFunc function) {
  externalMetrics.push_back(std::move(function));
}

void UsageStats::RegisterSendReportCallback(SendReportCallbackFunc callback) {
  sendReportCallbacks.push_back(std::move(callback));
}

bool UsageStats::ShouldBeReported(const Context& ctx, std::string_view pluginID) const {
  const plugins::PluginPtr plugin = pluginStore.Plugin(ctx, pluginID);
  return plugin && (plugin->Signature.IsValid() || plugin->Signature.IsInternal());
}

Report UsageStats::GetUsageReport(const Context& ctx) {
  Report report{
      .Version = text::ReplaceAll(cfg.BuildVersion, ".", "_"),
      .Os = "linux",
      .Arch = std::string(os::Architecture),
      .Packaging = cfg.Packaging,
      .UsageStatsId = GetUsageStatsId(ctx),
  };
  report.Metrics = GatherMetrics(ctx);
  return report;
}

Figures UsageStats::GatherMetrics(const Context& ctx) const {
  Figures all;
  int64_t failures = 0;
  for (const MetricsFunc& function : externalMetrics) {
    const Result<Figures> figures = function(ctx);
    if (!figures) {
      logger.Error("Failed to fetch external metrics", "error", figures.Err());
      ++failures;
      continue;
    }
    for (const auto& [name, value] : *figures) {
      all[name] = value;
    }
  }
  all["stats.usagestats.debug.collect.total.count"] = std::ssize(externalMetrics);
  all["stats.usagestats.debug.collect.error.count"] = failures;
  return all;
}

std::string UsageStats::GetUsageStatsId(const Context& ctx) {
  const auto withoutId = [this](std::string_view message, const Error& error) {
    logger.Error(message, "error", error);
    return std::string();
  };
  const auto lock = TRY_OR(idMutex.Lock(ctx), withoutId("Failed to get usage stats id", error));
  const auto stored = TRY_OR(kvStore.Get(ctx, AnonymousIdKey), withoutId("Failed to get usage stats id", error));
  if (stored) {
    return *stored;
  }
  std::string id = crypto::NewUuid();
  TRY_OR(kvStore.Set(ctx, AnonymousIdKey, id), withoutId("Failed to store usage stats id", error));
  return id;
}

Result<> UsageStats::Run(const Context& ctx) {
  const std::optional<Time> lastSent = LastSent(ctx);
  const Duration remaining = lastSent ? *lastSent + Period - clock.Now() : Period;
  Duration wait = std::max(remaining, ShortestFirstWait);

  tasks::Ticker ticker(clock, wait);
  while (ticker.Wait(ctx)) {
    if (wait != Period) {
      wait = Period;
      ticker.Reset(wait);
    }
    EndPeriod(ctx);
  }
  return ctx.Check();
}

std::optional<Time> UsageStats::LastSent(const Context& ctx) const {
  const auto unknown = [this](std::string_view message, const Error& error) {
    logger.Error(message, "error", error);
    return std::nullopt;
  };
  const auto stored = TRY_OR(kvStore.Get(ctx, LastSentKey), unknown("Failed to get last sent time", error));
  if (!stored) {
    return std::nullopt;
  }
  return TRY_OR(Time::Parse(layouts::RFC3339, *stored), unknown("Failed to parse last sent time", error));
}

void UsageStats::EndPeriod(const Context& ctx) const {
  if (const Result<> stored = kvStore.Set(ctx, LastSentKey, clock.Now().Format(layouts::RFC3339)); !stored) {
    logger.Warn("Failed to update last sent time", "error", stored.Err());
  }
  for (const SendReportCallbackFunc& callback : sendReportCallbacks) {
    callback();
  }
}

}  // namespace lumeris::usagestats::service
