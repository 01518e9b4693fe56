/*
 * Runs the query history service of a test console against real tables, with a clock that moves
 * only when a test advances it. Entries are made through the service and given a name as their
 * comment, so a search can be checked as a list of names. The three users differ in user or
 * organisation, which shows that both count. Rows are also counted directly in the tables where
 * the service's answer would not reveal leftovers.
 */
#include "pkg/services/queryhistory/service.h"

#include "pkg/server/testkit/console.h"
#include "pkg/services/cleanup/cleanup.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::queryhistory {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::IsEmpty;

class QueryHistoryTest : public testkit::ConsoleTest {
 protected:
  /// A second after the one before, with the name as its comment.
  std::string Add(const std::string& name, const user::SignedInUser& user, const std::string& dataSource = "prom") {
    // Gives each entry its own second, so that sorting by time and the time bounds have one right
    // answer.
    console.Clock.Advance(1s);
    const QueryHistoryDTO entry = MUST(history.CreateQueryInQueryHistory(
        ctx, user, {dataSource, MUST(simplejson::NewJson(R"([{"expr":"sum Up"}])"))}));
    // Creating an entry takes no comment, so the name needs a second call.
    MUST(history.PatchQueryCommentInQueryHistory(ctx, user, entry.UID, {name}));
    return entry.UID;
  }

  std::vector<std::string> Search(const user::SignedInUser& user, const SearchInQueryHistoryQuery& query) {
    return Pluck(MUST(history.SearchInQueryHistory(ctx, user, query)).QueryHistory, &QueryHistoryDTO::Comment);
  }

  Service& history = *console.Services().QueryHistory;
  // The cast throws if the console runs on another kind of store.
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*console.Services().SQLStore);
  const user::SignedInUser ann{.UserID = 7, .OrgID = 2};
  const user::SignedInUser bob{.UserID = 8, .OrgID = 2};
  // The same user id as ann's, so only the organisation keeps their entries apart.
  const user::SignedInUser annElsewhere{.UserID = 7, .OrgID = 1};
};
ON_ALL_DATABASES(QueryHistoryTest);

TEST_P(QueryHistoryTest, SearchesOnesOwnEntries) {
  // The entries follow at start + 1 to start + 5, which puts "first" at start + 3 and "Second" at
  // start + 4. The first two belong to others and must not turn up in ann's results.
  const int64_t start = console.Clock.Now().Unix();
  Add("bob's", bob);
  Add("elsewhere", annElsewhere);
  const std::string first = Add("first", ann);
  Add("Second", ann, "logs");
  Add("third", ann, "mysql");
  MUST(history.StarQueryInQueryHistory(ctx, ann, first));

  const struct {
    SearchInQueryHistoryQuery query;
    std::vector<std::string> found;
    int64_t total;
  } cases[] = {
      {{}, {"third", "Second", "first"}, 3},
      {{.Sort = "time-asc"}, {"first", "Second", "third"}, 3},
      {{.Page = 2, .Limit = 2}, {"first"}, 3},
      {{.Page = std::numeric_limits<int64_t>::max(), .Limit = 2}, {}, 3},
      {{.OnlyStarred = true}, {"first"}, 1},
      {{.DatasourceUIDs = {"prom", "logs"}}, {"Second", "first"}, 2},
      {{.SearchString = "second"}, {"Second"}, 1},
      {{.SearchString = "sum up"}, {"third", "Second", "first"}, 3},
      {{.SearchString = "f%t"}, {"first"}, 1},
      {{.From = start + 4, .To = start + 4}, {"Second"}, 1},
      {{.From = -62135596800, .To = 253402214400}, {"third", "Second", "first"}, 3},
      {{.From = 253402214400}, {}, 0},
  };
  // The total ignores paging: page 2 with two per page finds one entry, and the last possible page
  // none, yet both report 3. The search for "sum up" matches the queries and not the comments, and
  // does so regardless of case.
  for (const auto& test : cases) {
    EXPECT_EQ(Search(ann, test.query), test.found);
    EXPECT_EQ(MUST(history.SearchInQueryHistory(ctx, ann, test.query)).TotalCount, test.total);
  }

  const QueryHistoryDTO entry = MUST(history.SearchInQueryHistory(ctx, ann, {.OnlyStarred = true})).QueryHistory.at(0);
  EXPECT_EQ(std::tie(entry.UID, entry.DatasourceUID, entry.CreatedBy, entry.CreatedAt, entry.Starred),
            std::tuple(first, "prom", 7, start + 3, true));
  EXPECT_EQ(MUST(entry.Queries.Encode()), R"([{"expr":"sum Up"}])");
}

TEST_P(QueryHistoryTest, StarsAndCommentsAreTheCreators) {
  const std::string uid = Add("a", ann);
  EXPECT_TRUE(MUST(history.StarQueryInQueryHistory(ctx, ann, uid)).Starred);
  // A second star fails and must leave the first one as the only row.
  EXPECT_FAILS(history.StarQueryInQueryHistory(ctx, ann, uid), ErrQueryAlreadyStarred);
  EXPECT_EQ(CountRows(store, "query_history_star", "org_id = 2"), 1);

  // An empty comment is a valid change, and changing it keeps the star.
  const QueryHistoryDTO changed = MUST(history.PatchQueryCommentInQueryHistory(ctx, ann, uid, {""}));
  EXPECT_TRUE(changed.Starred && changed.Comment.empty());
  EXPECT_THAT(Search(ann, {}), ElementsAre(""));

  // One shares ann's organisation and the other her user id, and neither may be enough.
  for (const user::SignedInUser& other : {bob, annElsewhere}) {
    EXPECT_FAILS(history.PatchQueryCommentInQueryHistory(ctx, other, uid, {"x"}), ErrQueryNotFound);
    EXPECT_FAILS(history.StarQueryInQueryHistory(ctx, other, uid), ErrQueryNotFound);
    EXPECT_FAILS(history.UnstarQueryInQueryHistory(ctx, other, uid), ErrQueryNotFound);
    EXPECT_FAILS(history.DeleteQueryFromQueryHistory(ctx, other, uid), ErrQueryNotFound);
  }
  // The attempt to delete from the other organisation ran with ann's user id, so this shows that
  // her star survived it.
  EXPECT_TRUE(MUST(history.SearchInQueryHistory(ctx, ann, {})).QueryHistory.at(0).Starred);

  EXPECT_FALSE(MUST(history.UnstarQueryInQueryHistory(ctx, ann, uid)).Starred);
  EXPECT_FAILS(history.UnstarQueryInQueryHistory(ctx, ann, uid), ErrStarredQueryNotFound);
  MUST(history.StarQueryInQueryHistory(ctx, ann, uid));
  EXPECT_EQ(MUST(history.DeleteQueryFromQueryHistory(ctx, ann, uid)), 1);
  // Deleting the entry must take its star along. Neither count can be negative, so a sum of 0
  // means that both tables are empty.
  EXPECT_EQ(CountRows(store, "query_history") + CountRows(store, "query_history_star"), 0);
}

TEST_P(QueryHistoryTest, TakesOverWhatABrowserHasKept) {
  const auto queries = MUST(simplejson::NewJson("[]"));
  MigrateQueriesToQueryHistoryCommand kept;
  // 120 entries need three inserts of at most 50 rows, and the 60 stars on the even ones need two,
  // so a batch that is skipped or repeated would show.
  for (int64_t i = 1; i <= 120; ++i) {
    kept.Queries.push_back({"prom", queries, i, "", i % 2 == 0});
  }
  const MigratedQueries migrated = MUST(history.MigrateQueriesToQueryHistory(ctx, ann, kept));
  EXPECT_EQ(std::tie(migrated.TotalCount, migrated.StarredCount), std::tuple(120, 60));
  // The newest entry with a star is the last one of the last batch, and it keeps the time it came
  // with.
  EXPECT_EQ(MUST(history.SearchInQueryHistory(ctx, ann, {.OnlyStarred = true})).QueryHistory.at(0).CreatedAt, 120);
  EXPECT_EQ(CountRows(store, "query_history_star", "org_id = 2"), 60);
  EXPECT_EQ(MUST(history.MigrateQueriesToQueryHistory(ctx, ann, {})).TotalCount, 0);
}

TEST_P(QueryHistoryTest, ForgetsOldEntriesWithoutAStar) {
  MUST(history.StarQueryInQueryHistory(ctx, ann, Add("old, with a star", ann)));
  Add("old", ann);
  console.Clock.Advance(24h);
  Add("recent", ann);
  console.Clock.Advance(13 * 24h);
  // By now "old" is 14 days and a second old and "recent" exactly 13 days. The entry with a star
  // is older than both and must stay.
  console.Services().CleanUp->Clean(ctx);
  EXPECT_THAT(Search(ann, {}), ElementsAre("recent", "old, with a star"));

  for (const char* name : {"a", "b"}) {
    MUST(history.StarQueryInQueryHistory(ctx, bob, Add(name, bob)));
  }
  // Four entries are left, two of ann's and two of bob's, so a limit of 4 deletes nothing. A limit
  // of 2 asks for two, but only "recent" has no star.
  EXPECT_EQ(MUST(history.EnforceRowLimitInQueryHistory(ctx, 4, false)), 0);
  EXPECT_EQ(MUST(history.EnforceRowLimitInQueryHistory(ctx, 2, false)), 1);
  EXPECT_THAT(Search(ann, {}), ElementsAre("old, with a star"));
  // Of three stars the two oldest go, ann's and the one on bob's "a". Bob's entries themselves
  // remain.
  EXPECT_EQ(MUST(history.EnforceRowLimitInQueryHistory(ctx, 1, true)), 2);
  EXPECT_THAT(Search(ann, {.OnlyStarred = true}), IsEmpty());
  EXPECT_THAT(Search(bob, {.OnlyStarred = true}), ElementsAre("b"));
  EXPECT_THAT(Search(bob, {}), ElementsAre("b", "a"));
}

}  // namespace
}  // namespace lumeris::queryhistory
