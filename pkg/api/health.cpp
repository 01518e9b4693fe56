#include "pkg/api/health.h"

#include "base/json/json.h"
#include "base/localcache/cache.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

constexpr const char* CacheKey = "db-healthy";
constexpr Duration CacheLifetime = 5s;

bool AsksFor(const http::Request& request, std::string_view path) {
  return request.URL.Path == path && (request.Method == "GET" || request.Method == "HEAD");
}

std::string Report(const setting::Cfg& cfg, std::string_view database) {
  json::Value report = json::Value::Object({{"database", database}});
  if (!cfg.AnonymousHideVersion) {
    report.Set("version", cfg.BuildVersion);
    report.Set("commit", cfg.BuildCommit);
  }
  return MUST(json::Marshal(report, {.Indent = true}));
}

}  // namespace

HealthAPI::HealthAPI(const setting::Cfg& cfg, localcache::CacheService& cache, sqlstore::Store& store)
    : cache(cache), store(store), healthyReport(Report(cfg, "ok")), failingReport(Report(cfg, "failing")) {}

void HealthAPI::HealthzHandler(web::Context& context) const {
  if (!AsksFor(context.Req(), "/healthz")) {
    return;
  }
  context.Resp().WriteHeader(http::StatusOK);
  if (const Result<> written = context.Resp().Write("Ok"); !written) {
    logger.Error("could not write to response", "err", written.Err());
  }
}

void HealthAPI::APIHealthHandler(web::Context& context) const {
  if (!AsksFor(context.Req(), "/api/health")) {
    return;
  }
  const bool healthy = DatabaseHealthy(context.Req().Context);
  context.Resp().Header().Set("Content-Type", "application/json; charset=UTF-8");
  context.Resp().WriteHeader(healthy ? http::StatusOK : http::StatusServiceUnavailable);
  if (const Result<> written = context.Resp().Write(healthy ? healthyReport : failingReport); !written) {
    logger.Error("Failed to write to response", "err", written.Err());
  }
}

bool HealthAPI::DatabaseHealthy(const Context& ctx) const {
  if (const std::optional<bool> known = cache.Get<bool>(CacheKey)) {
    return *known;
  }
  const auto ask = [&]() -> Result<bool> {
    // The result is cached for all clients, so one client that hangs up must not turn it into a failure.
    const bool healthy = store.GetDBHealthQuery(ctx.Detached()).Ok();
    cache.Set(CacheKey, healthy, CacheLifetime);
    return healthy;
  };
  return probe.Do(ctx, CacheKey, ask).Or(false);
}

}  // namespace lumeris::api
