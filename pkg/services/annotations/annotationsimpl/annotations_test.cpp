/*
 * Tests the annotation repository, its searches and its cleanup against databases. The tests store
 * through Add or Save, compare what Find gives back, often by text alone, and count rows of
 * annotation_tag to see the links. Derived fixtures confine a test to SQLite, to MySQL or to the
 * two servers, where it depends on query plans, on counters or on several writers. The clock moves
 * only when a test advances it, so times are compared exactly.
 */
#include "pkg/services/annotations/annotationsimpl/annotations.h"

#include "base/tasks/group.h"
#include "base/text/numbers.h"
#include "pkg/services/annotations/annotationsimpl/cleanup.h"
#include "pkg/services/annotations/annotationsimpl/search.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/tag/tagimpl/tag.h"

namespace lumeris::annotations {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using sqlstore::testkit::Pluck;
using testing::ElementsAre;
using testing::IsEmpty;
using Texts = std::vector<std::string>;

constexpr int64_t OrgID = 1;
constexpr int64_t OtherOrgID = 2;

// A user of OrgID with these scopes for the two actions that together decide what a search finds.
user::SignedInUser Reader(std::vector<std::string> annotationScopes, std::vector<std::string> dashboardScopes) {
  return {.OrgID = OrgID,
          .Permissions = {{OrgID, user::ScopesByAction{{"annotations:read", std::move(annotationScopes)},
                                                       {"dashboards:read", std::move(dashboardScopes)}}}}};
}

class AnnotationsTest : public sqlstore::testkit::StoreTest {
 protected:
  // Without access control, searches need no signed-in user. The test of permissions turns it on
  // again, which works because the repository refers to these settings.
  AnnotationsTest() { around.Cfg.RBACEnabled = false; }

  // Stores in OrgID unless the item names another organisation.
  int64_t Add(Item item) {
    item.OrgId = item.OrgId != 0 ? item.OrgId : OrgID;
    return MUST(repository->Save(ctx, item)).Id;
  }

  // Throws from `at` when the organisation has no annotation with this id.
  ItemDTO Stored(int64_t id, int64_t orgID = OrgID) {
    return MUST(repository->Find(ctx, {.OrgId = orgID, .AnnotationId = id})).at(0);
  }

  // The texts in the order of the search, which is made in OrgID whatever the query says.
  Texts Found(ItemQuery query) {
    query.OrgId = OrgID;
    return Pluck(MUST(repository->Find(ctx, query)), &ItemDTO::Text);
  }

  // Looks at the link table itself, since the tags in an ItemDTO don't show whether the links were
  // written.
  int64_t LinksOf(int64_t id) { return CountRows(store, "annotation_tag", "annotation_id = ?", {id}); }

  // Declared before the repository, which keeps a reference to it and so must be destroyed first.
  const std::unique_ptr<tag::Service> tags = tag::ProvideService(store);
  const std::unique_ptr<Repository> repository = ProvideRepository(store, around.Cfg, *tags, around.Clock);
  // Taken when the fixture is built, so it is the creation time only of what is stored before the
  // clock is advanced.
  const int64_t now = around.Clock.Now().UnixMilli();
};
ON_ALL_DATABASES(AnnotationsTest);

TEST_P(AnnotationsTest, SavingTidiesTimesAndTags) {
  // Start and end as given, then as stored. With an end of 7 alone, the start becomes the present
  // and the two are swapped. A negative time counts as given.
  const std::tuple<int64_t, int64_t, int64_t, int64_t> times[] = {{0, 0, now, now}, {5, 0, 5, 5},   {5, 9, 5, 9},
                                                                  {9, 5, 5, 9},     {0, 7, 7, now}, {-5, 0, -5, -5}};
  for (const auto& [start, end, storedStart, storedEnd] : times) {
    const Item saved = MUST(repository->Save(ctx, {.OrgId = OrgID, .Text = "a", .Epoch = start, .EpochEnd = end}));
    const ItemDTO stored = Stored(saved.Id);
    EXPECT_EQ(std::tie(stored.Time, stored.TimeEnd), std::tie(storedStart, storedEnd));
    EXPECT_EQ(std::tie(saved.Epoch, saved.EpochEnd), std::tie(storedStart, storedEnd));
    EXPECT_EQ(std::tie(stored.Created, stored.Updated), std::tie(now, now));
  }

  // Of the five tags, two remain: spaces around the parts are dropped, the duplicate disappears,
  // and so do the tag without a key and the one with two colons.
  const Item tagged = MUST(repository->Save(ctx, {.OrgId = OrgID,
                                                  .Text = "Grüße",
                                                  .Tags = Texts{" a : b ", "a:b", "c", ":x", "a:b:c"},
                                                  .Data = MUST(simplejson::NewJson(R"({"k":[1]})"))}));
  EXPECT_THAT(*tagged.Tags, ElementsAre("a:b", "c"));
  const ItemDTO stored = Stored(tagged.Id);
  EXPECT_THAT(stored.Tags, ElementsAre("a:b", "c"));
  EXPECT_EQ(stored.Text, "Grüße");
  EXPECT_EQ(MUST(stored.Data.Encode()), R"({"k":[1]})");
  EXPECT_EQ(LinksOf(tagged.Id), 2);
}

TEST_P(AnnotationsTest, TagsHaveAGreatestLength) {
  // Four texts of 97 take 100 each with their quotes and comma. A last text of 96 makes 1 + 400 +
  // 99 = 500, which just fits, and one of 97 makes 501. No text exceeds the 100 characters of a
  // single tag, so only the limit on the whole list is at work.
  const auto five = [](size_t lastLength) {
    return Texts{std::string(97, 'a'), std::string(97, 'b'), std::string(97, 'c'), std::string(97, 'd'),
                 std::string(lastLength, 'e')};
  };
  const int64_t id = Add({.Text = "a", .Tags = five(96)});
  const Texts tooLong = five(97);
  const Result<Item> refused = repository->Save(ctx, {.OrgId = OrgID, .Text = "b", .Tags = tooLong});
  EXPECT_FAILS(refused,
               "[annotations.tag-limit-exceeded] tags length (501) exceeds the maximum allowed (500): modify "
               "the configuration to increase it");
  EXPECT_FAILS(repository->Update(ctx, {.Id = id, .OrgId = OrgID, .Text = "b", .Tags = tooLong}),
               ErrAnnotationTagLimit);
  EXPECT_THAT(Found({}), ElementsAre("a"));
  // The five tags of the first annotation. The refused list differs in its last tag, which would
  // be a sixth row had it been stored before the check.
  EXPECT_EQ(CountRows(store, "tag"), 5);
}

TEST_P(AnnotationsTest, TellsTheTextsOfAMoment) {
  // The second "a" adds nothing to the result, whereas "A" counts as a text of its own.
  for (const std::string text : {"a", "A", "a"}) {
    Add({.Text = text, .AlertId = 5, .Epoch = 10});
  }
  Add({.Text = "by hand", .Epoch = 10});
  // This and the next three must not be found: one is in another organisation, one is at another
  // time, and two have only their end or only their start at 10.
  Add({.OrgId = OtherOrgID, .Text = "foreign", .Epoch = 10});
  Add({.Text = "late", .AlertId = 5, .Epoch = 11});
  Add({.Text = "span", .AlertId = 5, .Epoch = 9, .EpochEnd = 10});
  Add({.Text = "span", .AlertId = 5, .Epoch = 10, .EpochEnd = 11});
  // The annotation without an alert is listed under 0.
  EXPECT_THAT(MUST(repository->TextsAt(ctx, OrgID, 10)),
              ElementsAre(std::pair(0, "by hand"), std::pair(5, "A"), std::pair(5, "a")));
  EXPECT_THAT(MUST(repository->TextsAt(ctx, 0, 0)), IsEmpty());
}

TEST_P(AnnotationsTest, AnUpdateChangesWhatItHas) {
  const int64_t id =
      Add({.DashboardId = 3, .PanelId = 4, .Text = "a", .Epoch = 10, .EpochEnd = 20, .Tags = Texts{"x", "y"}});
  // The cases build on one another, because all change the same annotation. A start of 30 turns 10
  // to 20 into 20 to 30, and an end of 25 then makes it 20 to 25. An empty text replaces the old
  // one. "x" and "x " stay apart in the list but are one tag, which with "z" makes 2 links. An
  // empty list removes the tags, while a missing one leaves them.
  const struct {
    Item item;
    Texts tags;
    int64_t links;
    std::pair<int64_t, int64_t> times;
  } cases[] = {{{.Text = ""}, {"x", "y"}, 2, {10, 20}},
               {{.Text = "b", .Epoch = 30}, {"x", "y"}, 2, {20, 30}},
               {{.Text = "c", .EpochEnd = 25, .Tags = Texts{"z", "x", "x "}}, {"z", "x", "x "}, 2, {20, 25}},
               {{.Text = "d", .Tags = Texts()}, {}, 0, {20, 25}}};
  for (const auto& [item, expectedTags, links, times] : cases) {
    // Sets the time of the update apart from that of the creation, so that the check below can
    // tell which of them changed.
    around.Clock.Advance(1s);
    Item change = item;
    change.Id = id;
    change.OrgId = OrgID;
    MUST(repository->Update(ctx, change));
    const ItemDTO stored = Stored(id);
    EXPECT_EQ(stored.Text, item.Text);
    EXPECT_EQ(stored.Tags, expectedTags);
    EXPECT_EQ(LinksOf(id), links);
    EXPECT_EQ(std::pair(stored.Time, stored.TimeEnd), times);
    // The change names no dashboard or panel, and the stored ones must survive that.
    EXPECT_EQ(std::tuple(stored.DashboardId, stored.PanelId, stored.Created, stored.Updated),
              std::tuple(3, 4, now, around.Clock.Now().UnixMilli()));
  }
  EXPECT_FAILS(repository->Update(ctx, {.Id = id, .OrgId = OtherOrgID, .Text = "theirs"}), "annotation not found");
  EXPECT_EQ(Stored(id).Text, "d");
}

TEST_P(AnnotationsTest, SearchesByAllCriteria) {
  // The searches take login, email and the alert's name from these two rows.
  InsertRow(store, "user", {{"id", 9}, {"login", "ann"}, {"email", "ann@example.org"}});
  InsertRow(store, "alert", {{"id", 5}, {"name", "Too hot"}, {"dashboard_id", 6}, {"panel_id", 1}});
  Add({.OrgId = OtherOrgID, .Text = "foreign", .Epoch = 100, .Tags = Texts{"env:prod"}});
  Add({.Text = "old", .Epoch = 10});
  Add({.UserId = 9,
       .DashboardId = 3,
       .PanelId = 4,
       .Text = "both",
       .Epoch = 100,
       .Tags = Texts{"env:prod", "env:eu", "x"}});
  Add({.DashboardId = 3, .Text = "span", .Epoch = 50, .EpochEnd = 300, .Tags = Texts{"env:prod"}});
  Add({.DashboardId = 6, .PanelId = 1, .Text = "alert", .AlertId = 5, .Epoch = 200, .Tags = Texts{"x"}});
  Add({.DashboardId = 6, .PanelId = 1, .Text = "twin", .AlertId = 5, .Epoch = 200});

  // The newest end comes first: "span" ends at 300, "twin" and "alert" at 200, "both" at 100 and
  // "old" at 10. "twin" and "alert" have the same times, so the one stored later leads. A time
  // window finds whatever overlaps it: 100 to 100 meets "span", which runs from 50 to 300, but 301
  // to 400 meets nothing. A From without a To sets no window, and neither a limit of -1 nor an
  // unknown type leaves anything out.
  const std::pair<ItemQuery, Texts> cases[] = {
      {{}, {"span", "twin", "alert", "both", "old"}},
      {{.Limit = 2}, {"span", "twin"}},
      {{.Limit = -1}, {"span", "twin", "alert", "both", "old"}},
      {{.From = 100, .To = 100}, {"span", "both"}},
      {{.From = 300, .To = 400}, {"span"}},
      {{.From = 301, .To = 400}, {}},
      {{.From = 301}, {"span", "twin", "alert", "both", "old"}},
      {{.UserId = 9}, {"both"}},
      {{.DashboardId = 3}, {"span", "both"}},
      {{.DashboardId = 3, .PanelId = 4}, {"both"}},
      {{.AlertId = 5}, {"twin", "alert"}},
      {{.Type = "alert"}, {"twin", "alert"}},
      {{.Type = "annotation"}, {"span", "both", "old"}},
      {{.Type = "other", .Limit = 1}, {"span"}},
      {{.Tags = {"env"}}, {"span", "both"}},
      {{.Tags = {"env:prod", "env:eu"}}, {"both"}},
      {{.Tags = {"env", "x"}}, {"both"}},
      {{.Tags = {"env:eu", "x"}, .MatchAny = true}, {"alert", "both"}},
      {{.DashboardId = 3, .Tags = {"x", "nothing"}, .MatchAny = true}, {"both"}},
      {{.Tags = {"x", "nothing"}}, {}},
      {{.Tags = {" :prod", ""}, .Limit = 1}, {"span"}},
  };
  // As for tags, "env" alone matches whatever value the key has. All the tags asked for must be
  // present unless MatchAny is set, so "x" with "nothing" finds nothing by default. Tags without a
  // key are ignored, which is why " :prod" and "" don't narrow the search.
  for (size_t i = 0; i < std::size(cases); ++i) {
    EXPECT_EQ(Found(cases[i].first), cases[i].second) << "case " << i;
  }

  const ItemDTO byAnn = MUST(repository->Find(ctx, {.OrgId = OrgID, .UserId = 9})).at(0);
  EXPECT_EQ(std::tie(byAnn.Login, byAnn.Email, byAnn.AlertName), std::tuple("ann", "ann@example.org", ""));
  // The user's id is not told, although login and email are.
  EXPECT_EQ(byAnn.UserId, 0);
  EXPECT_EQ(MUST(repository->Find(ctx, {.OrgId = OrgID, .AlertId = 5})).at(0).AlertName, "Too hot");
}

// One task moves the end between 70 and 20 while another searches from 5 to 15. The start stays at
// 10, so the annotation overlaps that window before and after each update, and an empty result
// means that a search lost it in between.
TEST_P(AnnotationsTest, ASearchFindsOneWhoseEndMoves) {
  Item item{.OrgId = OrgID, .Text = "a", .Epoch = 10, .EpochEnd = 20};
  item.Id = Add(item);
  int missed = 0;
  tasks::Group searches;
  searches.Start([&](const Context& within) -> Result<> {
    while (!within.IsDone()) {
      // Found uses the test's own context, so cancelling the group ends the loop between two
      // searches instead of breaking one off.
      missed += Found({.From = 5, .To = 15}).empty();
    }
    return {};
  });
  for (int i = 0; i < 300; ++i) {
    item.EpochEnd = i % 2 == 0 ? 70 : 20;
    MUST(repository->Update(ctx, item));
  }
  searches.Cancel();
  // `missed` is a plain int that the other task writes, so it may be read only after this wait.
  MUST(searches.Wait());
  EXPECT_EQ(missed, 0);
}

TEST_P(AnnotationsTest, ARuleAndALegacyAlertWithTheSameNumberAreToldApart) {
  InsertRow(store, "dashboard", {{"id", 3}, {"uid", "d"}, {"org_id", OrgID}});
  InsertRow(store, "alert", {{"id", 5}, {"name", "Too hot"}, {"dashboard_id", 3}, {"panel_id", 1}});
  // Lies on the panel of the legacy alert, and has no text so that only the alert's name is
  // printed for it.
  Add({.DashboardId = 3, .PanelId = 1, .AlertId = 5, .Epoch = 1});
  const auto alarms = [&](const ItemQuery& query) {
    Texts found;
    for (const ItemDTO& alarm : MUST(repository->Find(ctx, query))) {
      // For panel 2 the name is empty, because legacy alert 5 is on panel 1, and "2 Full" shows
      // the annotation's own text.
      found.push_back(text::Format("%d %s%s", alarm.PanelId, alarm.AlertName, alarm.Text));
    }
    return found;
  };
  // The rule's organisation, its panel, and what a search for alert 5 then finds. Only a rule in
  // the same organisation and on another panel than the legacy alert sets that alert's annotation
  // apart. With the rule on panel 1 or in the other organisation, both are found.
  const std::tuple<int64_t, int64_t, Texts> cases[] = {
      {OrgID, 2, {"2 Full"}}, {OrgID, 1, {"2 Full", "1 Too hot"}}, {OtherOrgID, 2, {"2 Full", "1 Too hot"}}};
  Add({.DashboardId = 3, .PanelId = 2, .Text = "Full", .AlertId = 5, .Epoch = 2});
  for (const auto& [orgID, panelID, ofAlert] : cases) {
    InsertRow(store, "alert_rule", {{"id", 5}, {"org_id", orgID}, {"dashboard_uid", "d"}, {"panel_id", panelID}});
    EXPECT_EQ(alarms({.OrgId = OrgID, .AlertId = 5}), ofAlert);
    EXPECT_THAT(alarms({.OrgId = OrgID, .Type = "alert"}), ElementsAre("2 Full", "1 Too hot"));
    // The next case inserts a rule with the same id, so this one has to go.
    MUST(store.NewSession(ctx).Exec("DELETE FROM alert_rule"));
  }
}

// Confined to SQLite, because the test reads the output of its EXPLAIN QUERY PLAN.
class AnnotationsOnSQLiteTest : public AnnotationsTest {};
INSTANTIATE_TEST_SUITE_P(, AnnotationsOnSQLiteTest, testing::Values("sqlite3"), sql::testkit::NameOfDriver);

TEST_P(AnnotationsOnSQLiteTest, ManyAlarmsAreReadBackInTime) {
  // Gives the details of the plan's steps, one to a line. The statement is built anew at each
  // call, since it may depend on how much is stored by then.
  const auto plan = [&](const ItemQuery& query) {
    sqlstore::DBSession session = store.NewSession(ctx);
    const auto search = MUST(SearchStatement(session, query, false));
    std::string steps;
    for (const auto& step : MUST(session.QueryString("EXPLAIN QUERY PLAN " + search.Text, search.Args))) {
      steps += step.at("detail") + "\n";
    }
    return steps;
  };
  // Adds one alarm for each number from `from` to `to`, both included, with that number as alert
  // and as start. A single statement spares the test thousands of calls of Save.
  const auto fill = [&](int64_t from, int64_t to) {
    MUST(store.NewSession(ctx).Exec(
        "INSERT INTO annotation (org_id, alert_id, type, title, text, prev_state, new_state, data, epoch) "
        "WITH RECURSIVE n(i) AS (SELECT ? UNION ALL SELECT i + 1 FROM n WHERE i < ?) "
        "SELECT 1, i, '', '', '', '', '', '', i FROM n",
        from, to));
  };
  const ItemQuery alarms{.OrgId = OrgID, .Type = "alert"};
  const ItemQuery ofDashboard{.OrgId = OrgID, .DashboardId = 3, .Type = "alert"};
  // At 10,000 alarms the search still goes by the index on alerts. The one added below tips it
  // over to the index on ends, which already has the order of the results.
  fill(1, 10'000);
  EXPECT_THAT(plan(alarms), testing::HasSubstr("a USING INDEX IDX_annotation_org_id_alert_id"));
  fill(10'001, 10'001);
  EXPECT_THAT(plan(alarms), testing::HasSubstr("a USING INDEX IDX_annotation_org_id_epoch_end_epoch"));
  // With a dashboard given, the index that begins with the dashboard is used instead.
  EXPECT_THAT(plan(ofDashboard),
              testing::HasSubstr("a USING INDEX IDX_annotation_org_id_dashboard_id_epoch_end_epoch"));
}

// Confined to MySQL, whose Handler_read counters tell how many rows a session has read.
class AnnotationsOnMySQLTest : public AnnotationsTest {};
INSTANTIATE_TEST_SUITE_P(, AnnotationsOnMySQLTest, testing::Values("mysql"), sql::testkit::NameOfDriver);

TEST_P(AnnotationsOnMySQLTest, ASearchOfLongAgoPassesNothingNewer) {
  // All of these are newer than the window from 5 to 15 that is searched below, and only "old"
  // lies within it.
  std::vector<Item> newer(1000, {.OrgId = OrgID, .Epoch = 100, .EpochEnd = 100});
  MUST(store.NewSession(ctx).InsertMulti(newer));
  Add({.DashboardId = 3, .Text = "old", .Epoch = 10});
  // The counters belong to a connection, so the search and both readings have to share one
  // session.
  MUST(store.WithTransactionalDbSession(ctx, [&](sqlstore::DBSession& session) -> Result<> {
    const auto rowsRead = [&] {
      int64_t count = 0;
      for (const auto& counter : MUST(session.QuerySliceString("SHOW SESSION STATUS LIKE 'Handler_read%'"))) {
        count += MUST(text::ParseInt(counter.at(1)));
      }
      return count;
    };
    const auto search = MUST(SearchStatement(session, {.OrgId = OrgID, .From = 5, .To = 15}, false));
    const int64_t before = rowsRead();
    EXPECT_EQ(MUST(session.Query(search.Text, search.Args)).size(), 1);
    // The limit leaves room for a few additional reads, but not for a walk past the 1000 newer
    // rows.
    EXPECT_LT(rowsRead() - before, 100);
    return {};
  }));
}

TEST_P(AnnotationsTest, WithAccessControlOneFindsWhatOneMayRead) {
  around.Cfg.RBACEnabled = true;
  // Dashboard 5 has the same uid as 3 but is in the other organisation. Its annotation is stored
  // in OrgID all the same, and no reader may find it, not even one with a scope for "open".
  for (const auto& [id, uid, orgID] : {std::tuple(3, "open", OrgID), {4, "closed", OrgID}, {5, "open", OtherOrgID}}) {
    InsertRow(store, "dashboard",
              {{"id", id}, {"uid", uid}, {"org_id", orgID}, {"title", text::Format("d%d", id)}, {"is_folder", false}});
    Add({.DashboardId = id, .Text = text::Format("on %d", id), .Epoch = id});
  }
  Add({.Text = "org's", .Epoch = 1});

  // The scope on annotations chooses between those on dashboards and the organisation's own. For
  // those on dashboards, the dashboard must be readable too. A scope with an unknown type finds
  // nothing, but is no error.
  const std::tuple<user::SignedInUser, Texts> cases[] = {
      {Reader({"annotations:*"}, {"dashboards:*"}), {"on 4", "on 3", "org's"}},
      {Reader({"annotations:*"}, {"dashboards:uid:open"}), {"on 3", "org's"}},
      {Reader({"annotations:type:dashboard"}, {"dashboards:uid:open"}), {"on 3"}},
      {Reader({"annotations:type:organization"}, {"dashboards:*"}), {"org's"}},
      {Reader({"annotations:type:other"}, {"dashboards:*"}), {}},
  };
  for (const auto& [reader, texts] : cases) {
    EXPECT_EQ(Found({.SignedInUser = &reader}), texts);
  }
  // Having no permission at all is an error rather than an empty result, and so is a search
  // without a user.
  const user::SignedInUser blind{.OrgID = OrgID, .Permissions = {{OrgID, user::PermissionSet()}}};
  EXPECT_FAILS(repository->Find(ctx, {.OrgId = OrgID, .SignedInUser = &blind}), "missing permissions");
  EXPECT_FAILS(repository->Find(ctx, {.OrgId = OrgID}), "missing permissions");
}

TEST_P(AnnotationsTest, DeletesWithTheirTags) {
  const auto fill = [&](int64_t orgID, int64_t dashboardID, int64_t panelID) {
    return Add({.OrgId = orgID, .DashboardId = dashboardID, .PanelId = panelID, .Text = "a", .Tags = Texts{"x", "y"}});
  };
  const int64_t single = fill(OrgID, 3, 4);
  const int64_t ofPanel = fill(OrgID, 3, 4);
  const int64_t ofOtherPanel = fill(OrgID, 3, 5);
  const int64_t ofOrg = fill(OrgID, 0, 0);
  const int64_t foreign = fill(OtherOrgID, 3, 4);

  // What should still be there. It shrinks with the cases, which all work on the same rows.
  std::set<int64_t> left{single, ofPanel, ofOtherPanel, ofOrg, foreign};
  // Each case names the one annotation that goes, or 0 for none. A foreign id deletes nothing. An
  // id outweighs the panel beside it, so `single` goes though it is on panel 4, and `ofOtherPanel`
  // on panel 5 stays. With the organisation alone, only the annotation without a dashboard goes.
  const std::pair<DeleteParams, int64_t> cases[] = {
      {{.OrgId = OrgID, .Id = foreign}, 0},
      {{.OrgId = OrgID, .Id = single, .DashboardId = 3, .PanelId = 5}, single},
      {{.OrgId = OrgID, .DashboardId = 3, .PanelId = 4}, ofPanel},
      {{.OrgId = OrgID}, ofOrg}};
  for (const auto& [params, gone] : cases) {
    left.erase(gone);
    MUST(repository->Delete(ctx, params));
    for (const int64_t id : {single, ofPanel, ofOtherPanel, ofOrg, foreign}) {
      EXPECT_EQ(CountRows(store, "annotation", "id = ?", {id}), left.contains(id));
      EXPECT_EQ(LinksOf(id), left.contains(id) ? 2 : 0);
    }
  }
}

TEST_P(AnnotationsTest, CountsTags) {
  Add({.Text = "a", .Tags = Texts{"env:prod", "zone"}});
  Add({.Text = "b", .Tags = Texts{"env:prod", "env:eu"}});
  Add({.OrgId = OtherOrgID, .Text = "c", .Tags = Texts{"env:prod", "foreign"}});
  // The other organisation's use of "env:prod" would make 3, and its tag "foreign" must not
  // appear. "RO" finds "prod" whatever the letter case, and "on" finds the key "zone".
  const std::pair<TagsQuery, Texts> cases[] = {{{}, {"env:eu 1", "env:prod 2", "zone 1"}},
                                               {{.Limit = 1}, {"env:eu 1"}},
                                               {{.Limit = -1}, {"env:eu 1", "env:prod 2", "zone 1"}},
                                               {{.Tag = "RO"}, {"env:prod 2"}},
                                               {{.Tag = "on"}, {"zone 1"}}};
  for (auto [query, expected] : cases) {
    query.OrgID = OrgID;
    Texts found;
    for (const TagsDTO& tag : MUST(repository->FindTags(ctx, query)).Tags) {
      found.push_back(text::Format("%s %d", tag.Tag, tag.Count));
    }
    EXPECT_EQ(found, expected);
  }
}

TEST_P(AnnotationsTest, ANewTagMayComeFromTwoSidesAtOnce) {
  // Adds one of the two tags of the annotation below, apart from the repository, so that Save can
  // run into a unique constraint.
  const auto addTag = [&](const Context& within) { return tags->EnsureTagsExist(within, {{.Key = "new"}}).Status(); };
  const Item item{.OrgId = OrgID, .Text = "a", .Tags = Texts{"old", "new"}};
  EXPECT_OK(Race(addTag, [&] { return repository->Save(ctx, item).Status(); }));
  EXPECT_THAT(Found({.Tags = {"old", "new"}}), ElementsAre("a"));
  // An attempt that was repeated must not leave a second annotation or tag behind.
  EXPECT_EQ(CountRows(store, "annotation"), 1);
  EXPECT_EQ(CountRows(store, "tag"), 2);
}

TEST_P(AnnotationsTest, OneThatFailsTakesNobodyWithIt) {
  // Has ended before anyone uses it, so each Save that gets it must fail.
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  constexpr int Callers = 24;
  std::vector<Result<Item>> outcomes(Callers, Item());
  tasks::Group callers;
  for (int i = 0; i < Callers; ++i) {
    callers.Start([&, i](const Context&) -> Result<> {
      // Each caller has three different tags, since i and i + 3 never agree modulo 7. Callers
      // share them in differing orders, as 0 and 3 for the first and 3 and 6 for the fourth, so
      // that they get in each other's way.
      const Texts ownTags{"shared", text::Format("tag%d", i % 7), text::Format("tag%d", (i + 3) % 7)};
      const Item item{.OrgId = OrgID, .Text = text::Format("%d", i), .Tags = ownTags};
      // Each task writes only its own element of a vector that doesn't grow, so no lock is needed.
      outcomes[i] = repository->Save(i % 5 == 0 ? ended : ctx, item);
      return {};
    });
  }
  MUST(callers.Wait());
  for (int i = 0; i < Callers; ++i) {
    EXPECT_EQ(outcomes[i].Ok(), i % 5 != 0) << i;
    if (outcomes[i]) {
      EXPECT_EQ(Stored(outcomes[i]->Id).Text, text::Format("%d", i));
      EXPECT_EQ(LinksOf(outcomes[i]->Id), 3);
    }
  }
  // The callers 0, 5, 10, 15 and 20 fail, which leaves 19 of the 24.
  EXPECT_EQ(CountRows(store, "annotation"), 19);
}

TEST_P(AnnotationsTest, LetterCaseMakesNoSecondLink) {
  const int64_t id = Add({.Text = "a", .Tags = Texts{"Prod", "prod"}});
  // Where the database takes both spellings for one tag, there is one row and one link, and
  // elsewhere two of each.
  EXPECT_EQ(LinksOf(id), CountRows(store, "tag"));
  EXPECT_THAT(Stored(id).Tags, ElementsAre("Prod", "prod"));
}

TEST_P(AnnotationsTest, CleansUpByKindAgeAndCount) {
  const std::unique_ptr<Cleaner> cleaner = ProvideCleanupService(store, around.Clock);
  // Smaller than the 5 and the 7 annotations that are to be deleted below, so that each kind takes
  // more than one batch.
  around.Cfg.AnnotationCleanupJobBatchSize = 4;
  // Stores five annotations of each kind, each with one link. All start at 1, so the cleanup can
  // tell old from new only by when they were stored.
  const auto fill = [&](const std::string& name) {
    for (int i = 0; i < 5; ++i) {
      const std::string number = std::to_string(i);
      Add({.Text = name + "alert" + number, .AlertId = 5, .Epoch = 1, .Tags = Texts{"x"}});
      Add({.Text = name + "api" + number, .Epoch = 1, .Tags = Texts{"x"}});
      Add({.DashboardId = 3, .Text = name + "board" + number, .Epoch = 1, .Tags = Texts{"x"}});
    }
  };
  const auto count = [&](const std::string& pattern) {
    return CountRows(store, "annotation", "text LIKE ?", {pattern});
  };
  const auto run = [&](const Context& within) {
    const CleanupOutcome outcome = cleaner->Run(within, around.Cfg);
    return std::tuple(outcome.Annotations, outcome.Tags, outcome.Failure.has_value());
  };
  fill("old ");
  around.Clock.Advance(48h);
  fill("new ");
  // A link whose annotation doesn't exist.
  InsertRow(store, "annotation_tag", {{"annotation_id", 999}, {"tag_id", 1}});

  around.Cfg.AlertingAnnotationCleanupSetting = {};
  around.Cfg.APIAnnotationCleanupSettings = {};
  around.Cfg.DashboardAnnotationCleanupSettings = {};
  // Without any limit nothing is deleted, not even the stray link.
  EXPECT_EQ(run(ctx), std::tuple(0, 0, false));

  around.Cfg.APIAnnotationCleanupSettings.MaxAge = 24h;
  around.Cfg.DashboardAnnotationCleanupSettings.MaxCount = 3;
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  EXPECT_EQ(run(ended), std::tuple(0, 0, true));
  around.Cfg.AnnotationCleanupJobBatchSize = 0;
  // A batch size of 0 turns the cleanup off, without a failure.
  EXPECT_EQ(run(ctx), std::tuple(0, 0, false));
  around.Cfg.AnnotationCleanupJobBatchSize = 4;
  // The age takes the 5 old ones of the API, and the count takes 7 of the 10 on the dashboard,
  // which makes 12. Their 12 links and the stray one make 13.
  EXPECT_EQ(run(ctx), std::tuple(12, 13, false));
  EXPECT_EQ(count("%alert%"), 10);
  EXPECT_EQ(count("old api%"), 0);
  EXPECT_EQ(count("new api%"), 5);
  EXPECT_THAT(Found({.DashboardId = 3}), ElementsAre("new board4", "new board3", "new board2"));
  // There were 30 links and the stray one, and 13 of these 31 are gone.
  EXPECT_EQ(CountRows(store, "annotation_tag"), 18);

  // A negative batch size, unlike 0, still lets the cleanup delete: 2 of the 3 left on the
  // dashboard go.
  around.Cfg.AnnotationCleanupJobBatchSize = -1;
  around.Cfg.DashboardAnnotationCleanupSettings.MaxCount = 1;
  EXPECT_EQ(run(ctx), std::tuple(2, 2, false));
}

/// SQLite has only one writer.
class AnnotationsOnServersTest : public AnnotationsTest {};
INSTANTIATE_TEST_SUITE_P(, AnnotationsOnServersTest, testing::Values("postgres", "mysql"), sql::testkit::NameOfDriver);

TEST_P(AnnotationsOnServersTest, TheCleanupWaitsForNobodyWhoChangesWhatItKeeps) {
  around.Cfg.AlertingAnnotationCleanupSetting = {.MaxAge = 24h};
  around.Cfg.APIAnnotationCleanupSettings = {};
  around.Cfg.DashboardAnnotationCleanupSettings = {.MaxCount = 1};
  const Item ofAlert{.OrgId = OrgID, .Text = "a", .AlertId = 5, .Tags = Texts{"x"}};
  const Item onDashboard{.OrgId = OrgID, .DashboardId = 3, .Text = "b", .Tags = Texts{"x"}};
  Add(ofAlert);
  Add(onDashboard);
  around.Clock.Advance(48h);
  // The newer of each kind, which the cleanup keeps: one is young enough, the other is the latest
  // on its dashboard.
  const Item kept[] = {MUST(repository->Save(ctx, ofAlert)), MUST(repository->Save(ctx, onDashboard))};
  const CleanupOutcome outcome =
      MUST(store.FromSharedTransaction(ctx, [&](const Context& within) -> Result<CleanupOutcome> {
        for (const Item& item : kept) {
          TRY(repository->Update(within, item));
        }
        // Given `ctx` and not `within`, the cleanup works outside the transaction that has just
        // changed the kept rows. If it waited for them, it would wait for a transaction that can't
        // end before the cleanup returns.
        return ProvideCleanupService(store, around.Clock)->Run(ctx, around.Cfg);
      }));
  EXPECT_EQ(std::tuple(outcome.Annotations, outcome.Tags, outcome.Failure.has_value()), std::tuple(2, 2, false));
}

}  // namespace
}  // namespace lumeris::annotations
