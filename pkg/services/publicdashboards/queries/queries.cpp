/*
 * Turns the JSON of a dashboard into panel queries that can be run, and into the list of data
 * sources its panels name. Both start from the same flat list of panels. Queries are prepared on
 * copies, so the dashboard itself stays as it was.
 */
#include "pkg/services/publicdashboards/queries/queries.h"

#include <algorithm>
#include <map>

#include "pkg/expr/data_source.h"

namespace lumeris::queries {
namespace {

/// The data source of a panel whose queries each name their own.
constexpr std::string_view MixedDataSource = "-- Mixed --";

/// The type in a query's data source that was taken from the panel.
constexpr std::string_view PanelDataSourceType = "public-ds";

/// Also the panels in rows, which hold them only while they are collapsed.
std::vector<simplejson::Json> PanelsOf(const simplejson::Json& dashboard) {
  std::vector<simplejson::Json> panels;
  for (const simplejson::Json& panel : dashboard.Get("panels").MustArray()) {
    panels.push_back(panel);
    // Goes one level down. A row comes before the panels it holds.
    std::ranges::move(panel.Get("panels").MustArray(), std::back_inserter(panels));
  }
  return panels;
}

bool IsHidden(const simplejson::Json& query) {
  // Only a JSON boolean counts: "hide":"true" is text and gives false.
  return query.Get("hide").MustBool();
}

bool IsExpression(const simplejson::Json& query) {
  return expr::IsDataSource(GetDataSourceUidFromJson(query));
}

}  // namespace

std::string GetDataSourceUidFromJson(const simplejson::Json& query) {
  const simplejson::Json dataSource = query.Get("datasource");
  const std::string uid = dataSource.Get("uid").MustString();
  // A source that is an object has no text of its own, so one with a missing or numeric uid gives
  // an empty string.
  return uid.empty() ? dataSource.MustString() : uid;
}

bool HasExpressionQuery(const std::vector<simplejson::Json>& queries) {
  return std::ranges::any_of(queries, IsExpression);
}

std::vector<std::vector<simplejson::Json>> GroupQueriesByDataSource(const std::vector<simplejson::Json>& queries) {
  std::map<std::string, std::vector<simplejson::Json>> groups;
  for (const simplejson::Json& query : queries) {
    // The map sorts the groups by uid, so queries without a source, which share the empty key,
    // come first.
    groups[GetDataSourceUidFromJson(query)].push_back(query);
  }
  std::vector<std::vector<simplejson::Json>> answer;
  for (auto& [uid, group] : groups) {
    answer.push_back(std::move(group));
  }
  return answer;
}

std::map<int64_t, std::vector<simplejson::Json>> GroupQueriesByPanelId(const simplejson::Json& dashboard) {
  std::map<int64_t, std::vector<simplejson::Json>> panels;
  for (const simplejson::Json& panel : PanelsOf(dashboard)) {
    std::vector<simplejson::Json> queries;
    for (const simplejson::Json& target : panel.Get("targets").MustArray()) {
      simplejson::Json& query = queries.emplace_back(target.DeepCopy());
      query.Del("exemplar");
      // Tests for the key, not its value: a query with "datasource":null keeps the null and
      // doesn't get the panel's source.
      if (!query.CheckGet("datasource")) {
        query.Set("datasource",
                  json::Value::Object({{"type", PanelDataSourceType}, {"uid", GetDataSourceUidFromJson(panel)}}));
      }
    }
    // Must come after the sources are filled in, since a query can inherit an expression's source
    // from its panel. An expression that is itself hidden doesn't keep the other hidden queries.
    if (std::ranges::none_of(queries, [](const auto& query) { return IsExpression(query) && !IsHidden(query); })) {
      std::erase_if(queries, IsHidden);
    }
    // Of panels with the same id the last one wins. Those without a whole number as id share the
    // key 0.
    panels.insert_or_assign(panel.Get("id").MustInt64(), std::move(queries));
  }
  return panels;
}

std::vector<std::string> GetUniqueDashboardDatasourceUids(const simplejson::Json& dashboard) {
  std::vector<std::string> uids;
  const auto add = [&uids](std::string uid) {
    // The linear search keeps the order in which the sources first appear, which a set would lose.
    if (std::ranges::find(uids, uid) == uids.end()) {
      uids.push_back(std::move(uid));
    }
  };
  for (const simplejson::Json& panel : PanelsOf(dashboard)) {
    std::string uid = GetDataSourceUidFromJson(panel);
    if (uid != MixedDataSource) {
      add(std::move(uid));
      continue;
    }
    for (const simplejson::Json& target : panel.Get("targets").MustArray()) {
      add(target.GetPath({"datasource", "uid"}).MustString());
    }
  }
  return uids;
}

}  // namespace lumeris::queries
