#include "pkg/services/publicdashboards/queries/queries.h"

#include <algorithm>
#include <map>

#include "pkg/expr/data_source.h"

namespace lumeris::queries {

std::string GetDataSourceUidFromJson(const simplejson::Json& query) {
  const simplejson::Json dataSource = query.Get("datasource");
  const std::string uid = dataSource.Get("uid").MustString();
  return uid.empty() ? dataSource.MustString() : uid;
}

bool HasExpressionQuery(const std::vector<simplejson::Json>& queries) {
  return std::ranges::any_of(queries,
                             [](const auto& query) { return expr::IsDataSource(GetDataSourceUidFromJson(query)); });
}

std::vector<std::vector<simplejson::Json>> GroupQueriesByDataSource(const std::vector<simplejson::Json>& queries) {
  std::map<std::string, std::vector<simplejson::Json>> groups;
  for (const simplejson::Json& query : queries) {
    groups[GetDataSourceUidFromJson(query)].push_back(query);
  }
  std::vector<std::vector<simplejson::Json>> answer;
  for (auto& [uid, group] : groups) {
    answer.push_back(std::move(group));
  }
  return answer;
}

}  // namespace lumeris::queries
