// The figures on data sources: their types, how they are reached, and what kinds of server stand behind them.

#include <algorithm>
#include <atomic>

#include "base/http/status.h"
#include "base/json/json.h"
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/infra/usagestats/statscollector/service.h"
#include "pkg/models/stats.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::statscollector {
namespace {

using usagestats::Figures;

void Add(Figures& figures, const std::string& name, int64_t count) {
  json::Value& sum = figures[name];
  sum = sum.AsInt64().value_or(0) + count;
}

/// A real answer has some hundred bytes, but a data source's URL may lead anywhere.
constexpr size_t MaxBuildInfoSize = size_t{1} << 20;

/// A server that doesn't answer takes ten seconds.
constexpr size_t ProbesAtOnce = 8;

struct BuildInfoData {
  std::optional<std::string> Application;
  std::optional<std::map<std::string, json::Value>> Features;
};
DESCRIBE(BuildInfoData, FIELD(Application, .json = "application"), FIELD(Features, .json = "features"));

struct BuildInfo {
  BuildInfoData Data;
};
DESCRIBE(BuildInfo, FIELD(Data, .json = "data"));

std::string_view VariantOf(const BuildInfo& info) {
  if (info.Data.Application == "Lumeris Quennet") {
    return "quennet";
  }
  return info.Data.Features ? "quennet-like" : "vanilla";
}

}  // namespace

Result<Figures> Service::CollectDatasourceStats(const Context& ctx) {
  const auto rows = TRY_OR(uses.SQLStore.GetDataSourceStats(ctx), Logged("Failed to get datasource stats", error));
  Figures figures{{"stats.ds.other.count", 0}};
  for (const models::DataSourceStats& row : rows) {
    const std::string type = uses.UsageStats.ShouldBeReported(ctx, row.Type) ? row.Type : "other";
    Add(figures, text::Concat("stats.ds.", type, ".count"), row.Count);
  }
  return figures;
}

Result<Figures> Service::CollectDatasourceAccess(const Context& ctx) {
  const auto rows =
      TRY_OR(uses.SQLStore.GetDataSourceAccessStats(ctx), Logged("Failed to get datasource access stats", error));
  Figures figures;
  for (const models::DataSourceAccessStats& row : rows) {
    if (row.Access.empty()) {
      continue;
    }
    const std::string access = text::ToLower(row.Access);
    if (uses.UsageStats.ShouldBeReported(ctx, row.Type)) {
      figures[text::Concat("stats.ds_access.", row.Type, ".", access, ".count")] = row.Count;
    } else {
      Add(figures, text::Concat("stats.ds_access.other.", access, ".count"), row.Count);
    }
  }
  return figures;
}

Result<Figures> Service::CollectElasticStats(const Context& ctx) {
  const auto dataSources = TRY_OR(uses.DataSources.GetDataSourcesByType(ctx, {.Type = "elasticsearch"}),
                                  Logged("Failed to get elasticsearch json data", error));
  Figures figures;
  for (const datasources::DataSource& dataSource : dataSources) {
    if (const Result<std::string> version = dataSource.JsonData.Get("esVersion").String()) {
      Add(figures, text::Concat("stats.ds.elasticsearch.v", text::ReplaceAll(*version, ".", "_"), ".count"), 1);
    }
  }
  return figures;
}

Result<Figures> Service::CollectPrometheusFlavors(const Context& ctx) {
  return promFlavorCache.Get(ctx, [&] { return CountPrometheusVariants(ctx); });
}

Result<Figures> Service::CountPrometheusVariants(const Context& ctx) const {
  const auto dataSources = TRY_OR(uses.DataSources.GetDataSourcesByType(ctx, {.Type = "prometheus"}),
                                  Logged("Failed to read all Prometheus data sources", error));
  std::vector<std::string_view> variants(dataSources.size());
  std::atomic<size_t> next = 0;
  tasks::Group probes(ctx);
  for (size_t probe = 0; probe < std::min(ProbesAtOnce, dataSources.size()); ++probe) {
    probes.Start([&](const Context& probing) -> Result<> {
      for (size_t taken = next++; taken < dataSources.size(); taken = next++) {
        variants[taken] = TRY(DetectPrometheusVariant(probing, dataSources[taken]));
      }
      return {};
    });
  }
  TRY(probes.Wait());
  Figures figures;
  for (const std::string_view variant : variants) {
    Add(figures, text::Concat("stats.ds.prometheus.flavor.", variant, ".count"), 1);
  }
  return figures;
}

Result<std::string_view> Service::DetectPrometheusVariant(const Context& ctx,
                                                          const datasources::DataSource& dataSource) const {
  const http::Sender transport = TRY_OR(uses.DataSources.GetHTTPTransport(ctx, dataSource, uses.HTTPClientProvider, {}),
                                        Logged("Failed to get HTTP client for Prometheus data source", error));
  http::Request request = TRY_OR(http::NewRequest(ctx, "GET", dataSource.Url + "/api/v1/status/buildinfo"),
                                 Logged("Failed to create Prometheus build info request", error));

  const Result<http::Response> response = transport->RoundTrip(std::move(request));
  if (!response) {
    // That the caller has left says nothing about the server, and must not be remembered for an hour.
    TRY(ctx.Check());
    logger.Debug("Failed to send Prometheus build info request", "error", response.Err());
    return "unreachable";
  }
  if (response->StatusCode != http::StatusOK) {
    return response->StatusCode == http::StatusNotFound ? "cortex-like" : "unknown";
  }

  const std::string body =
      TRY_OR(io::ReadAll(*response->Body, MaxBuildInfoSize), Logged("Failed to read Prometheus build info", error));
  const BuildInfo info = TRY_OR(json::Unmarshal<BuildInfo>(body),
                                Logged("Failed to read Prometheus build info JSON", error, log::Level::Warn));
  return VariantOf(info);
}

}  // namespace lumeris::statscollector
