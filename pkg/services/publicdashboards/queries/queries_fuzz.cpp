// The input is the model of a dashboard.

#include <cstdlib>
#include <set>

#include "pkg/services/publicdashboards/queries/queries.h"

namespace lumeris::queries {
namespace {

// Aborts in every build, unlike assert, so that the fuzzer sees a broken rule as a crash.
void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

void Exercise(std::string_view input) {
  const Result<simplejson::Json> dashboard = simplejson::NewJson(input);
  // Input that isn't JSON ends here; the rules below are about documents that parse.
  if (!dashboard) {
    return;
  }
  const std::string before = MUST(dashboard->Encode());
  for (const auto& [panel, queries] : GroupQueriesByPanelId(*dashboard)) {
    size_t count = 0;
    bool hasExpression = false;
    std::set<std::string> known;
    for (const std::vector<simplejson::Json>& group : GroupQueriesByDataSource(queries)) {
      count += group.size();
      // The call stands left of the || so that it runs for each group, even after an expression
      // was found.
      hasExpression = HasExpressionQuery({group.at(0)}) || hasExpression;
      // The insertion fails if an earlier group had the same uid, so two groups can't share a data
      // source.
      Require(known.insert(GetDataSourceUidFromJson(group[0])).second);
      for (const simplejson::Json& query : group) {
        Require(known.contains(GetDataSourceUidFromJson(query)) && !query.CheckGet("exemplar"));
      }
    }
    // Grouping may neither lose nor repeat a query.
    Require(count == queries.size());
    Require(hasExpression == HasExpressionQuery(queries));
  }
  const std::vector<std::string> uids = GetUniqueDashboardDatasourceUids(*dashboard);
  Require(std::set(uids.begin(), uids.end()).size() == uids.size());
  // Reading a dashboard must not change it, though the queries are edited after they are copied.
  Require(MUST(dashboard->Encode()) == before);
}

}  // namespace
}  // namespace lumeris::queries

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::queries::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
