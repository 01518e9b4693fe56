#include "pkg/services/sqlstore/searchstore/builder.h"

#include <set>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::searchstore {
namespace {

using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

/// Sorts by a column of another table, and shows it.
struct NewestStarSorter {
  std::string Select() const { return "star.id AS sort_meta"; }
  std::string LeftJoin() const { return "star ON star.dashboard_id = dashboard.id"; }
  std::string OrderBy() const { return "star.id DESC"; }
};

struct GroupedSorter {
  Fragment GroupBy() const { return {"dashboard.slug"}; }
  std::string OrderBy() const { return "dashboard.slug DESC"; }
};

TEST(SearchStatementTest, BindsConditionsBeforeGroupingsAndKeepsHavingLast) {
  const auto dialect = migrator::NewDialect(migrator::SQLite);
  const Fragment search = Builder{*dialect, {TagsFilter{{"a", "b"}}, OrgFilter{1}}}.ToSQL(50, 2);
  EXPECT_THAT(search.Text,
              HasSubstr(" FROM ( SELECT dashboard.id FROM dashboard LEFT OUTER JOIN dashboard_tag ON "
                        "dashboard_tag.dashboard_id = dashboard.id  WHERE dashboard_tag.term IN (?,?) AND "
                        "dashboard.org_id=? GROUP BY dashboard.title, dashboard.id HAVING COUNT(dashboard.id) >= ? "
                        "ORDER BY dashboard.title ASC, dashboard.id LIMIT 50 OFFSET 50) AS ids\n"));
  EXPECT_THAT(search.Text, EndsWith("\n ORDER BY dashboard.title ASC, dashboard.id"));
  EXPECT_THAT(search.Args, ElementsAre("a", "b", 1, 2));

  EXPECT_THAT((Builder{*dialect, {GroupedSorter{}}}.ToSQL(1, 1).Text), HasSubstr(" GROUP BY dashboard.slug ORDER BY"));
}

class DashboardSearchTest : public sqlstore::testkit::StoreTest {
 protected:
  DashboardSearchTest() {
    Add(1, "Folder", {{"is_folder", true}});
    Add(2, "Disks", {{"folder_id", 1}}, {"a", "b"});
    Add(3, "Cores\\CPU", {{"folder_id", 1}}, {"a"});
    Add(4, "Alarms", {{"is_folder", true}});
    Add(5, "Budget", {{"org_id", 2}}, {"b"});
    InsertRow(store, "star", {{"id", 1}, {"user_id", 7}, {"dashboard_id", 3}});
    InsertRow(store, "star", {{"id", 2}, {"user_id", 8}, {"dashboard_id", 2}});
    InsertRow(store, "alert_rule", {{"org_id", 1}, {"namespace_uid", "uid4"}});
    InsertRow(store, "alert_rule", {{"org_id", 2}, {"namespace_uid", "uid1"}});
  }

  void Add(int64_t id, const std::string& title, brelko::ValueMap row, std::initializer_list<const char*> tags = {}) {
    row.insert({{"id", id},
                {"org_id", 1},
                {"uid", text::Format("uid%d", id)},
                {"title", title},
                {"slug", text::AsciiLower(title)}});
    InsertRow(store, "dashboard", row);
    for (const char* tag : tags) {
      InsertRow(store, "dashboard_tag", {{"dashboard_id", id}, {"term", tag}});
    }
  }

  auto Rows(const std::vector<Filter>& filters, int64_t limit = 50, int64_t page = 1) {
    const Fragment search = Builder{dialect, filters}.ToSQL(limit, page);
    return MUST(store.NewSession(ctx).Query(search.Text, search.Args));
  }

  /// The first letter of the title in each row.
  std::string Initials(const std::vector<Filter>& filters, int64_t limit = 50, int64_t page = 1) {
    return text::Join(Rows(filters, limit, page), "", [](const auto& row) { return row.at("title").front(); });
  }

  const migrator::Dialect& dialect = store.GetDialect();
};
ON_ALL_DATABASES(DashboardSearchTest);

TEST_P(DashboardSearchTest, FiltersAndSorts) {
  const std::pair<std::vector<Filter>, std::string_view> cases[] = {
      {{}, "ABCDDF"},
      {{TypeFilter{dialect, "other"}, FolderFilter{}, DashboardIDFilter{}, DashboardFilter{}, TagsFilter{}}, "ABCDDF"},
      {{OrgFilter{2}}, "B"},
      {{TypeFilter{dialect, "dash-db"}}, "BCDD"},
      {{TypeFilter{dialect, "dash-folder"}}, "AF"},
      {{TypeFilter{dialect, "dash-folder-alerting"}}, "AF"},
      {{FolderWithAlertsFilter{}}, "A"},
      {{StarredFilter{7}}, "C"},
      {{TitleFilter{dialect, "ORE"}}, "C"},
      {{TitleFilter{dialect, "s\\c"}}, "C"},
      {{FolderFilter{{0}}, OrgFilter{1}}, "AF"},
      {{DashboardIDFilter{{1, 3}}}, "CF"},
      {{DashboardFilter{{"uid4", "uid5"}}}, "AB"},
      {{TagsFilter{{"a", "b"}}}, "DD"},
      {{TitleSorter{.Descending = true}, TagsFilter{{"b"}}}, "DDB"},
      {{NewestStarSorter{}, TitleSorter{}}, "DDCABF"},
      {{NewestStarSorter{}, TagsFilter{{"a"}}, OrgFilter{1}}, "DDC"},
  };
  for (const auto& [filters, expected] : cases) {
    EXPECT_EQ(Initials(filters), expected) << Builder{dialect, filters}.ToSQL(50, 1).Text;
  }
}

TEST_P(DashboardSearchTest, CutsPagesByDashboardsNotByRows) {
  EXPECT_EQ(Initials({}, 2, 1), "AB");
  EXPECT_EQ(Initials({}, 2, 2), "CDD");
  EXPECT_EQ(Initials({}, 2, 3), "F");
  EXPECT_EQ(Initials({}, 5000, INT64_MAX), "");
}

TEST_P(DashboardSearchTest, ShowsEachOfManyEqualTitlesOnOnePage) {
  constexpr int64_t Count = 300;
  for (int64_t id = 10; id < 10 + Count; ++id) {
    Add(id, "Overview", {{"org_id", 3}, {"folder_id", id}});
  }
  for (const bool descending : {false, true}) {
    std::set<std::string> seen;
    for (const int64_t page : {1, 2, 3, 4, 5, 6}) {
      for (const auto& row : Rows({OrgFilter{3}, TitleSorter{descending}}, 59, page)) {
        seen.insert(row.at("id"));
      }
    }
    EXPECT_EQ(seen.size(), Count);
  }
}

TEST_P(DashboardSearchTest, JoinsFolderTagAndAddedColumns) {
  auto rows = Rows({DashboardIDFilter{{3}}, NewestStarSorter{}});
  ASSERT_EQ(rows.size(), 1);
  EXPECT_EQ(rows[0].erase("is_folder"), 1);
  const std::map<std::string, std::string> expected{{"id", "3"},
                                                    {"uid", "uid3"},
                                                    {"title", "Cores\\CPU"},
                                                    {"slug", "cores\\cpu"},
                                                    {"term", "a"},
                                                    {"folder_id", "1"},
                                                    {"folder_uid", "uid1"},
                                                    {"folder_slug", "folder"},
                                                    {"folder_title", "Folder"},
                                                    {"sort_meta", "1"}};
  EXPECT_EQ(rows[0], expected);
}

}  // namespace
}  // namespace lumeris::searchstore
