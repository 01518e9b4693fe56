/*
 * Counts the conditions of stored alerts by the type of data source they query. The ids are taken
 * from each alert's settings and added up by organisation and data source, then each data source
 * is looked up for its type. Types that may be reported get a figure of their own, and the rest
 * share one.
 */
#include "pkg/services/alerting/engineimpl/usage.h"

#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/datasources/datasources.h"

namespace lumeris::alerting {
namespace {

using Counts = std::map<std::string, int64_t>;

/// The data source of each condition that has a query.
Result<std::vector<int64_t>> ParseAlertRuleModel(const json::Value& settings) {
  const json::Value& conditions = settings["conditions"];
  // Null passes as having no conditions; anything else that isn't a list is an error.
  if (!conditions.IsNull() && !conditions.IsArray()) {
    return errors::New("the conditions are no list");
  }
  std::vector<int64_t> ids;
  for (const json::Value& condition : conditions.Items()) {
    const json::Value& id = condition["query"]["datasourceId"];
    if (id.IsNull()) {
      continue;
    }
    if (!id.AsInt64()) {
      // Gives up on the whole alert, including the ids already found in it.
      return errors::New("the id of a data source is no number");
    }
    ids.push_back(*id.AsInt64());
  }
  return ids;
}

/// By the types of the data sources; nothing when one of them can't be read.
Counts MapRulesToUsageStats(const Context& ctx, const std::vector<models::Alert>& alerts,
                            datasources::DataSourceService& dataSources) {
  static const log::Logger logger = log::New("alerting.engine");
  // Keyed by organisation and data source, so each data source is looked up once, however many
  // conditions use it.
  std::map<std::pair<int64_t, int64_t>, int64_t> conditions;
  for (const models::Alert& alert : alerts) {
    const Result<std::vector<int64_t>> ids = ParseAlertRuleModel(alert.Settings);
    if (!ids) {
      logger.Debug("could not parse settings for alert rule", "id", alert.Id);
      // Leaves out this alert alone; the others still count.
      continue;
    }
    for (const int64_t id : *ids) {
      ++conditions[{alert.OrgId, id}];
    }
  }
  Counts types;
  for (const auto& [dataSource, count] : conditions) {
    const auto found = dataSources.GetDataSource(ctx, {.Id = dataSource.second, .OrgId = dataSource.first});
    if (!found) {
      return {};
    }
    // Several data sources can share a type: two with 3 and 2 conditions make 5.
    types[found->Type] += count;
  }
  return types;
}

}  // namespace

Result<usagestats::Figures> CountDataSourceUsage(const Context& ctx, AlertStore& alerts,
                                                 datasources::DataSourceService& dataSources,
                                                 const usagestats::Service& usageStats) {
  usagestats::Figures figures;
  int64_t others = 0;
  // Fails only if the alerts can't be loaded. A data source that can't be read leaves no types to
  // go through.
  for (const auto& [type, count] : MapRulesToUsageStats(ctx, TRY(alerts.GetAllAlertQueryHandler(ctx)), dataSources)) {
    if (usageStats.ShouldBeReported(ctx, type)) {
      figures[text::Format("stats.alerting.ds.%s.count", type)] = count;
    } else {
      others += count;
    }
  }
  // Set even when it is 0, so the figure is there whenever the call succeeds.
  figures["stats.alerting.ds.other.count"] = others;
  return figures;
}

}  // namespace lumeris::alerting
