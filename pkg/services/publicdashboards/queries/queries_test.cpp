/*
 * Checks how data sources are read, grouped and listed, and which queries of a panel are left to
 * run. The inputs are small JSON documents that mix old and new forms with values of the wrong
 * type, because stored dashboards are only loosely structured and such values must fall back to a
 * default instead of failing.
 */
#include "pkg/services/publicdashboards/queries/queries.h"

#include "base/testkit/expect.h"

namespace lumeris::queries {
namespace {

// For literals in the tests: text that doesn't parse is a mistake in the test itself.
std::vector<simplejson::Json> ListOf(std::string_view text) {
  return MUST(simplejson::NewJson(text)).MustArray();
}

// A number as uid, a null source and a query that isn't even an object all count as naming none. A
// uid outside "datasource" is ignored.
TEST(QueriesTest, TellsWhichDataSourceAQueryNames) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {R"({"datasource":{"uid":"a"}})", "a"}, {R"({"datasource":"b"})", "b"}, {R"({"datasource":{"uid":7}})", ""},
      {R"({"datasource":null})", ""},         {R"({"uid":"a"})", ""},         {"[]", ""},
  };
  for (const auto& [query, uid] : cases) {
    EXPECT_EQ(GetDataSourceUidFromJson(MUST(simplejson::NewJson(query))), uid) << query;
  }
}

TEST(QueriesTest, FindsExpressions) {
  EXPECT_TRUE(HasExpressionQuery(ListOf(R"([{}, {"datasource":{"uid":"__expr__"}}])")));
  EXPECT_TRUE(HasExpressionQuery(ListOf(R"([{"datasource":"-100"}])")));
  // The number -100 isn't the text "-100", and the case of letters matters.
  EXPECT_FALSE(HasExpressionQuery(ListOf(R"([{"datasource":-100}, {"datasource":{"uid":"__EXPR__"}}])")));
  EXPECT_FALSE(HasExpressionQuery({}));
}

// Queries 2 and 5 belong together, for a missing source and an empty one give the same uid.
TEST(QueriesTest, GroupsKeepTheirOrder) {
  const auto groups = GroupQueriesByDataSource(
      ListOf(R"([{"n":1,"datasource":"a"}, {"n":2}, {"n":3,"datasource":{"uid":"b"}}, {"n":4,"datasource":{"uid":"a"}},
                 {"n":5,"datasource":""}])"));
  std::vector<std::vector<int64_t>> numbers;
  for (const auto& group : groups) {
    std::vector<int64_t>& each = numbers.emplace_back();
    std::ranges::transform(group, std::back_inserter(each), [](const auto& query) { return query.Get("n").MustInt(); });
  }
  // The order of the groups is left open, but within a group the queries must stay as they were
  // listed.
  EXPECT_THAT(numbers, testing::UnorderedElementsAre(std::vector<int64_t>{1, 4}, std::vector<int64_t>{2, 5},
                                                     std::vector<int64_t>{3}));
  EXPECT_TRUE(GroupQueriesByDataSource({}).empty());
}

// In panel 1, A loses "exemplar" and gets the source "p", B is hidden and goes, C stays because
// its "hide" is text, and the 7 passes through unchanged. The second panel 5 replaces the first,
// yet its inner panel 6 is found. The ids 2.5 and null both end up as 0. Panel 7 keeps a hidden
// query for its visible expression, whereas in panel 8 the expression is hidden and is dropped.
TEST(QueriesTest, PanelsHaveTheirQueriesReadyToRun) {
  constexpr std::string_view Document = R"({"panels":[
      {"id":1,"datasource":{"uid":"p"},"targets":[
          {"refId":"A","exemplar":true}, {"refId":"B","hide":true}, {"refId":"C","hide":"true","datasource":"c"}, 7]},
      {"id":2,"datasource":"old","targets":[{"datasource":null},{}]},
      {"id":3,"targets":[{"hide":true}]}, {"id":2.5}, {"id":4,"targets":{}},
      {"id":5,"targets":[{}]}, {"id":5,"panels":[{"id":6,"datasource":"r","targets":[{}]}]}, null,
      {"id":7,"targets":[{"hide":true,"datasource":"a"}, {"datasource":"__expr__"}]},
      {"id":8,"targets":[{"datasource":"a"}, {"hide":true,"datasource":"__expr__"}]}]})";
  const simplejson::Json dashboard = MUST(simplejson::NewJson(Document));
  std::map<int64_t, std::string> panels;
  for (const auto& [id, queries] : GroupQueriesByPanelId(dashboard)) {
    panels[id] = MUST(simplejson::Json(json::Value(queries)).Encode());
  }
  EXPECT_EQ(panels, (std::map<int64_t, std::string>{
                        {0, "[]"},
                        {1, R"([{"datasource":{"type":"public-ds","uid":"p"},"refId":"A"},)"
                            R"({"datasource":"c","hide":"true","refId":"C"},7])"},
                        {2, R"([{"datasource":null},{"datasource":{"type":"public-ds","uid":"old"}}])"},
                        {3, "[]"},
                        {4, "[]"},
                        {5, "[]"},
                        {6, R"([{"datasource":{"type":"public-ds","uid":"r"}}])"},
                        {7, R"([{"datasource":"a","hide":true},{"datasource":"__expr__"}])"},
                        {8, R"([{"datasource":"a"}])"}}));
  // Compares with a fresh parse, to show that the edits reached only the copies.
  EXPECT_EQ(dashboard, MUST(simplejson::NewJson(Document)));
}

// Sources come in the order of first sight, and the repeated "a" and "c" add nothing. Only a mixed
// panel has its targets read, so "not asked" is absent, while "d" is found inside another panel.
TEST(QueriesTest, ADashboardHasTheDataSourcesOfItsPanels) {
  EXPECT_THAT(GetUniqueDashboardDatasourceUids(MUST(simplejson::NewJson(R"({"panels":[
                  {"datasource":{"uid":"-- Mixed --"},
                   "targets":[{"datasource":{"uid":"b"}},{"datasource":{"uid":"a"}},{"datasource":"old"}]},
                  {"datasource":"a","targets":[{"datasource":{"uid":"not asked"}}]}, {"datasource":{"uid":"c"}},
                  {"datasource":"c","panels":[{"datasource":"d"}]}]})"))),
              testing::ElementsAre("b", "a", "", "c", "d"));
  EXPECT_TRUE(GetUniqueDashboardDatasourceUids(simplejson::New()).empty());
}

}  // namespace
}  // namespace lumeris::queries
