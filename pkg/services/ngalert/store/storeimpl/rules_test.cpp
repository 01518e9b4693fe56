/*
 * Checks the storing, changing, finding and deleting of alert rules through the public methods of
 * the store, with raw SQL where the history table has to be seen. Most tests insert rules made by
 * NewRule, keep the returned pointer as the version they read, and pass it back as the existing
 * side of an update. That pointer is a snapshot: it doesn't follow later writes, and several tests
 * use this to provoke version conflicts. Times come from console.Clock, which moves only when a
 * test advances it.
 */
#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/ngalert/store/testkit/stores.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/cmputil/reporter.h"

namespace lumeris::ngalert::store {
namespace {

using models::AlertRule;
using models::AlertRulePtr;
using models::ErrAlertRuleInvalid;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;
using testkit::NewRule;

// Keeps the order of the rules, so that callers can check sorting as well as content.
std::vector<std::string> TitlesOf(const std::vector<AlertRulePtr>& rules) {
  std::vector<std::string> titles;
  for (const AlertRulePtr& rule : rules) {
    titles.push_back(rule->Title);
  }
  return titles;
}

class RuleStoreTest : public testkit::StoresTest {
 protected:
  // Reads the rule back after storing it, so the result carries the ID, UID and version that the
  // store assigned. The lookup is fixed to organisation 1; tests with rules of other organisations
  // call InsertAlertRules themselves.
  AlertRulePtr Insert(AlertRule rule) {
    const auto ids = MUST(store.InsertAlertRules(ctx, {std::move(rule)}));
    return MUST(store.GetAlertRuleByUID(ctx, {.UID = ids.begin()->first, .OrgID = 1}));
  }

  // Returns each row as a map from column name to value, with numbers as text too, which is why
  // versions are compared with strings such as "1".
  std::vector<std::map<std::string, std::string>> Query(std::string_view text) {
    return MUST(console.Services().SQLStore->NewSession(ctx).Query(text));
  }
};
ON_ALL_DATABASES(RuleStoreTest);

TEST_P(RuleStoreTest, KeepsRulesWithTheirHistory) {
  AlertRule rule = NewRule("CPU");
  rule.Data.push_back({.RefID = "B",
                       .RelativeTimeRange = {.From = 10min, .To = 1min},
                       .DatasourceUID = "prom",
                       .Model = {R"({"expr":"up < 1","queryType":"range"})"}});
  rule.DashboardUID = "board";
  rule.PanelID = 3;
  rule.RuleGroupIndex = 5;
  rule.For = 90s;
  // Markup, braces, a line break and a letter outside ASCII must come back exactly as they went
  // in.
  rule.Annotations = {{"summary", "<{{ $value }}>\n"}};
  rule.Labels = {{"team", "é"}};
  const AlertRulePtr stored = Insert(rule);
  EXPECT_FALSE(stored->UID.empty());
  EXPECT_EQ(std::tie(stored->Version, stored->Updated), std::tuple(1, console.Clock.Now()));
  // Insert worked on a copy, so the local queries still lack what PreSave does to them. Running it
  // here lets Diff compare like with like.
  rule.Data[0].PreSave().Take();
  rule.Data[1].PreSave().Take();
  // The excluded fields are the ones that the store sets itself.
  EXPECT_THAT(stored->Diff(rule, {"ID", "UID", "Version", "Updated"}).Paths(), IsEmpty());
  // The query type was given only inside the JSON model, so it must have been taken from there.
  EXPECT_EQ(stored->Data[1].QueryType, "range");
  EXPECT_EQ(stored->Data[1].Model.Text, rule.Data[1].Model.Text);

  // Without this step the update would carry the same time as the insert, and the check of Updated
  // below would prove nothing.
  console.Clock.Advance(1min);
  AlertRule changed = *stored;
  changed.Title = "CPU load";
  // The following values become empty or zero on purpose. An update that skipped such values would
  // leave the old ones in the row, and the Diff with changed would show them.
  changed.DashboardUID.reset();
  changed.PanelID.reset();
  changed.For = 0s;
  changed.Labels.clear();
  EXPECT_OK(store.UpdateAlertRules(ctx, {{stored, changed}}));
  const AlertRulePtr updated = MUST(store.GetAlertRuleByUID(ctx, {.UID = stored->UID, .OrgID = 1}));
  EXPECT_EQ(std::tie(updated->ID, updated->Version, updated->Updated), std::tuple(stored->ID, 2, console.Clock.Now()));
  EXPECT_THAT(updated->Diff(changed, {"Version", "Updated"}).Paths(), IsEmpty());

  // Each save adds a row that points to the version before it: version 1 has parent 0, version 2
  // has parent 1.
  EXPECT_THAT(Query("SELECT version, parent_version, rule_group_idx, title FROM alert_rule_version ORDER BY version"),
              ElementsAre(
                  std::map<std::string, std::string>{
                      {"version", "1"}, {"parent_version", "0"}, {"rule_group_idx", "0"}, {"title", "CPU"}},
                  std::map<std::string, std::string>{
                      {"version", "2"}, {"parent_version", "1"}, {"rule_group_idx", "5"}, {"title", "CPU load"}}));
  // A UID is looked up within its organisation, so the same UID under organisation 2 finds
  // nothing.
  EXPECT_FAILS(store.GetAlertRuleByUID(ctx, {.UID = stored->UID, .OrgID = 2}), models::ErrAlertRuleMissing);
}

// Continues tells whether a newer version differs from an older one only by regrouping. Place,
// group name and a save without changes count as that; interval, folder and labels don't.
TEST_P(RuleStoreTest, TellsRegroupingsFromOtherChanges) {
  AlertRulePtr rule = Insert(NewRule("rule"));
  // Runs the save, reads the rule again and compares it with its predecessor. It leaves the new
  // version in rule, so that the next save starts from the current version and not from an
  // outdated one.
  const auto continues = [&](const std::function<Result<>()>& save) {
    MUST(save());
    // The lookup uses the UID of the old rule, which works because the argument is evaluated
    // before exchange replaces rule.
    const AlertRulePtr before = std::exchange(rule, MUST(store.GetAlertRuleByUID(ctx, {.UID = rule->UID, .OrgID = 1})));
    EXPECT_EQ(rule->Version, before->Version + 1);
    return rule->Continues(*before);
  };
  // The cases build on each other, so their order matters. The rule is already in group "other"
  // when the last case runs, which therefore needs a third name, and the folder case moves it to
  // the folder that the final check raises.
  const std::tuple<std::string_view, bool, std::function<void(AlertRule&)>> changes[] = {
      {"a neighbour was changed", true, [](AlertRule&) {}},
      {"another place", true, [](AlertRule& changed) { changed.RuleGroupIndex = 7; }},
      {"another group", true, [](AlertRule& changed) { changed.RuleGroup = "other"; }},
      {"another interval", false, [](AlertRule& changed) { changed.IntervalSeconds = 10; }},
      {"another folder", false, [](AlertRule& changed) { changed.NamespaceUID = "other"; }},
      {"another group and a label", false,
       [](AlertRule& changed) {
         // A regrouping together with one other change counts as a change.
         changed.RuleGroup = "third";
         changed.Labels = {{"a", "b"}};
       }},
  };
  for (const auto& [what, expected, change] : changes) {
    AlertRule changed = *rule;
    change(changed);
    EXPECT_EQ(continues([&] { return store.UpdateAlertRules(ctx, {{rule, changed}}); }), expected) << what;
  }
  // Raising the versions of a whole folder isn't a regrouping either, though the rule's own fields
  // stay as they are.
  EXPECT_FALSE(continues([&] { return store.IncreaseVersionForAllRulesInNamespace(ctx, 1, "other").Status(); }));
}

TEST_P(RuleStoreTest, StoresAllOrNone) {
  const AlertRulePtr first = Insert(NewRule("first"));
  const AlertRulePtr second = Insert(NewRule("second"));
  AlertRule sameUID = NewRule("third");
  sameUID.UID = first->UID;
  // Each batch starts with a rule that could be stored alone and ends with one that can't: a title
  // already stored, a title used twice in the batch, and a UID already stored. The last is
  // reported as a title conflict too.
  for (const std::vector<AlertRule>& refused :
       {std::vector{NewRule("new"), NewRule("first")}, std::vector{NewRule("new"), NewRule("new")},
        std::vector{NewRule("new"), sameUID}}) {
    EXPECT_FAILS(store.InsertAlertRules(ctx, refused), models::ErrAlertRuleTitleConflict);
  }

  AlertRule changed = *first;
  changed.Title = "changed";
  AlertRule taken = *second;
  taken.Title = "first";
  EXPECT_FAILS(store.UpdateAlertRules(ctx, {{second, taken}}), models::ErrAlertRuleTitleConflict);
  // Saving without changes still raises the stored version to 2, while second keeps version 1. The
  // next update relies on that to be stale.
  EXPECT_OK(store.UpdateAlertRules(ctx, {{second, *second}}));
  // The change to first is valid by itself and comes first in the batch, so it must be undone when
  // the second rule fails.
  const Result<> stale = store.UpdateAlertRules(ctx, {{first, changed}, {second, *second}});
  EXPECT_FAILS(stale, ErrVersionConflict);
  // The message names the version that the caller held, 1, not the stored one.
  EXPECT_FAILS(stale, text::Format("%s: alert rule UID %s version 1", ErrVersionConflict.Text, second->UID));

  // The title is still "first" and not "changed", and no "new" was left behind by the refused
  // inserts.
  EXPECT_THAT(TitlesOf(MUST(store.ListAlertRules(ctx, {.OrgID = -1}))), ElementsAre("first", "second"));
  // Two inserts and one successful update make three rows; the refused batches added none.
  EXPECT_EQ(Query("SELECT id FROM alert_rule_version").size(), 3);
}

TEST_P(RuleStoreTest, LetsRulesTakeTheTitlesOfEachOther) {
  std::vector<UpdateRule> updates;
  // Stores a rule under its present title and folder and queues its move to the new ones, with the
  // other fields unchanged.
  const auto add = [&](std::string_view title, std::string_view folder, std::string_view newTitle,
                       std::string_view newFolder) {
    AlertRule rule = NewRule(title);
    rule.NamespaceUID = folder;
    updates.push_back({Insert(rule), {}});
    updates.back().New = *updates.back().Existing;
    updates.back().New.Title = newTitle;
    updates.back().New.NamespaceUID = newFolder;
  };
  // For MySQL the first four rules wait for each other in a circle: f/a needs f/b, f/b needs f/c,
  // f/c needs g/a, and g/a needs f/a. No order of single updates gets through that without a title
  // being taken twice for a moment.
  add("a", "f", "b", "f");
  add("b", "f", "C", "f");  // For MySQL, the title that the next rule gives up.
  add("c", "f", "a", "g");
  add("a", "g", "a", "f");
  add("neighbour", "f", "neighbour", "f");
  // Subtracting the regroupings leaves a number that rises only with real changes. That is why
  // "neighbour", which is saved without a change, stays at v1 while the others reach v2.
  const auto stored = [&] {
    std::vector<std::string> lines;
    for (const AlertRulePtr& rule : MUST(store.ListAlertRules(ctx, {.OrgID = 1}))) {
      lines.push_back(text::Format("%s/%s v%d", rule->NamespaceUID, rule->Title, rule->Version - rule->Regroupings));
    }
    return lines;
  };

  std::vector<UpdateRule> refused = updates;
  // This title belongs to a rule in the same batch that doesn't give it up, so the conflict is
  // real. Afterwards all titles and versions must be as before.
  refused[3].New.Title = "neighbour";
  EXPECT_FAILS(store.UpdateAlertRules(ctx, refused), models::ErrAlertRuleTitleConflict);
  EXPECT_THAT(stored(), ElementsAre("f/a v1", "f/b v1", "f/c v1", "f/neighbour v1", "g/a v1"));

  EXPECT_OK(store.UpdateAlertRules(ctx, updates));
  // The lines are sorted by folder first and by id last, so the rule that came from g stands after
  // the two that stayed in f.
  EXPECT_THAT(stored(), ElementsAre("f/b v2", "f/C v2", "f/a v2", "f/neighbour v1", "g/a v2"));
  // Five inserts and five updates make ten rows. A version recorded under a temporary title would
  // not match the list and would be missing from the count.
  EXPECT_EQ(Query("SELECT id FROM alert_rule_version WHERE title IN ('a', 'b', 'c', 'C', 'neighbour')").size(), 10);

  // The snapshot still has version 1 while the stored rule is at 2, so temporary titles are
  // refused for outdated versions as well.
  const AlertRule& changed = *updates[0].Existing;
  EXPECT_FAILS(store.SetTemporaryTitles(ctx, {{changed.GetKey(), changed.Version, changed.ID}}), ErrVersionConflict);
}

TEST_P(RuleStoreTest, GivesCopiesAnIDOfTheirOwn) {
  const AlertRulePtr original = Insert(NewRule("original"));
  // The copy brings along the ID of the original. The UID and title are changed because they would
  // conflict, which leaves the ID as the one thing the insert has to replace.
  AlertRule copy = *original;
  copy.UID.clear();
  copy.Title = "copy";
  EXPECT_NE(Insert(copy)->ID, original->ID);
}

TEST_P(RuleStoreTest, LetsOneOfTwoWritersWin) {
  const AlertRulePtr rule = Insert(NewRule("rule"));
  // Both writers start from the same snapshot, so whoever comes second no longer finds the version
  // it read.
  const auto update = [&](const Context& within) { return store.UpdateAlertRules(within, {{rule, *rule}}); };
  EXPECT_FAILS(sqlstore::testkit::Race(*console.Services().SQLStore, update, [&] { return update(ctx); }),
               ErrVersionConflict);
  // Neither writer can see the title in advance, yet the loser must get the usual title conflict
  // and not a bare database error.
  const auto insert = [&](const Context& within) { return store.InsertAlertRules(within, {NewRule("new")}).Status(); };
  EXPECT_FAILS(sqlstore::testkit::Race(*console.Services().SQLStore, insert, [&] { return insert(ctx); }),
               models::ErrAlertRuleTitleConflict);
}

// Writers that lock the same rows in different orders can end up waiting for each other. This test
// has eight writers update five rules, each in the order it was given, and mixes in raises of the
// whole folder.
TEST_P(RuleStoreTest, WritersWithOrdersOfTheirOwnDoNotBlockEachOther) {
  std::vector<std::string> uids;
  for (int i = 0; i < 5; ++i) {
    uids.push_back(Insert(NewRule(std::to_string(i)))->UID);
  }
  const lumeris::testkit::LogCapture log;
  tasks::Group writers;
  for (size_t writer = 0; writer < 8; ++writer) {
    // The writer number is captured by value because the loop goes on changing it while the tasks
    // run. The rest is captured by reference and has to outlive the Wait below.
    writers.Start([&, writer](const Context& within) -> Result<> {
      std::vector<std::string> order = uids;
      // Writer 2 takes the rules in the order 2 3 4 0 1. With five rules, writers 5 to 7 repeat
      // the orders of 0 to 2.
      std::ranges::rotate(order, order.begin() + static_cast<ptrdiff_t>(writer % order.size()));
      for (int round = 0; round < 10; ++round) {
        std::vector<UpdateRule> updates;
        for (const std::string& uid : order) {
          const AlertRulePtr rule = TRY(store.GetAlertRuleByUID(within, {.UID = uid, .OrgID = 1}));
          updates.push_back({rule, *rule});
        }
        const Result<> updated = store.UpdateAlertRules(within, updates);
        // Another writer may save between the read and the update, so a version conflict is
        // expected here and the round simply goes on. Any other error ends the writer.
        if (!updated && !updated.Is(ErrVersionConflict)) {
          return updated;
        }
        TRY(store.IncreaseVersionForAllRulesInNamespace(within, 1, "folder"));
      }
      return {};
    });
  }
  EXPECT_OK(writers.Wait());
  // Success alone isn't enough: a blocked write that worked after a retry would show up only in
  // this log message.
  EXPECT_THAT(log.Find("Database locked, sleeping then retrying"), IsEmpty());
}

TEST_P(RuleStoreTest, RefusesFaultyRules) {
  using Fault = std::function<void(AlertRule&)>;
  // Each entry spoils one thing in a valid rule and names a part of the expected message. The
  // first spoils two, queries and title, and so fixes that the queries are checked first.
  const std::pair<Fault, std::string> faults[] = {
      {[](AlertRule& rule) { rule.Data.clear(), rule.Title.clear(); }, "no queries or expressions are found"},
      {[](AlertRule& rule) { rule.Title.clear(); }, "title is empty"},
      {[](AlertRule& rule) { rule.IntervalSeconds = 15; }, "interval (15s) should be non-zero"},
      {[](AlertRule& rule) { rule.Title = std::string(191, 'a'); }, "name length should not be greater than 190"},
      {[](AlertRule& rule) { rule.RuleGroup = std::string(191, 'a'); },
       "rule group name length should not be greater than 190"},
      {[](AlertRule& rule) { rule.Condition = std::string(191, 'a'); },
       "condition length should not be greater than 190"},
      {[](AlertRule& rule) { rule.NamespaceUID = std::string(41, 'a'); },
       "folder UID length should not be greater than 40"},
      {[](AlertRule& rule) { rule.DashboardUID = std::string(41, 'a'); },
       "dashboard UID length should not be greater than 40"},
      {[](AlertRule& rule) { rule.OrgID = 0; }, "no organisation is found"},
      {[](AlertRule& rule) { rule.PanelID = 1; }, "cannot have Panel ID without a Dashboard UID"},
      {[](AlertRule& rule) { rule.For = -1ns; }, "field `for` cannot be negative"},
  };
  // A title of 190 characters is accepted while 191 are refused below, so the limit itself is
  // allowed.
  const AlertRulePtr stored = Insert(NewRule(std::string(190, 'b')));
  for (const auto& [spoil, message] : faults) {
    AlertRule rule = *stored;
    spoil(rule);
    // Most faults leave the title as it is, so the insert would also clash with the stored rule.
    // Getting ErrAlertRuleInvalid shows that rules are validated before titles are compared.
    rule.UID.clear();
    const Result<> inserted = store.InsertAlertRules(ctx, {rule}).Status();
    const Result<> updated = store.UpdateAlertRules(ctx, {{stored, rule}});
    for (const Result<>& refused : {inserted, updated}) {
      EXPECT_FAILS(refused, ErrAlertRuleInvalid);
      EXPECT_FAILS(refused, HasSubstr(message));
    }
  }
  AlertRule unknown = NewRule("unknown");
  unknown.NoDataState = models::NoDataState("ok");
  EXPECT_FAILS(store.InsertAlertRules(ctx, {unknown}), "unknown NoData state option ok");
  // NoDataState is still wrong here, yet the error speaks of the Error state, so that one is
  // checked first.
  unknown.ExecErrState = models::ExecutionErrorState("");
  EXPECT_FAILS(store.InsertAlertRules(ctx, {unknown}), "unknown Error state option ");
}

TEST_P(RuleStoreTest, FindsRulesByPlaceAndPanel) {
  // The index also sets the interval and the panel: index 2 gives 20 seconds and panel 2. The
  // dashboard follows from the folder. Insert isn't used because one rule goes to organisation 2.
  const auto add = [&](std::string_view title, std::string_view folder, std::string_view group, int64_t index,
                       int64_t orgID = 1) {
    AlertRule rule = NewRule(title);
    rule.OrgID = orgID;
    rule.NamespaceUID = folder;
    rule.RuleGroup = group;
    rule.RuleGroupIndex = index;
    rule.IntervalSeconds = index * 10;
    rule.DashboardUID = text::Concat("board-", folder);
    rule.PanelID = index;
    return MUST(store.InsertAlertRules(ctx, {rule})).begin()->first;
  };
  // The rules go in against the expected order, so "a b c d" can come only from sorting by folder,
  // group and index, not from the ids.
  add("d", "y", "a", 1);
  add("c", "x", "b", 1);
  const std::string b = add("b", "x", "a", 2);
  add("a", "x", "a", 1);
  add("other", "x", "a", 1, 2);

  // The query with a panel but no dashboard returns all rules of the organisation, since the panel
  // is then ignored.
  const std::pair<models::ListAlertRulesQuery, std::string> queries[] = {
      {{.OrgID = 1}, "a b c d"},
      {{.OrgID = 2}, "other"},
      {{.OrgID = 1, .NamespaceUIDs = {"x"}}, "a b c"},
      {{.OrgID = 1, .NamespaceUIDs = {"x", "y"}, .RuleGroup = "a"}, "a b d"},
      {{.OrgID = 1, .DashboardUID = "board-x", .PanelID = 1}, "a c"},
      {{.OrgID = 1, .PanelID = 2}, "a b c d"},
      {{.OrgID = 1, .RuleGroup = "none"}, ""},
  };
  for (const auto& [query, titles] : queries) {
    EXPECT_EQ(text::Join(TitlesOf(MUST(store.ListAlertRules(ctx, query))), " "), titles);
  }
  EXPECT_EQ(MUST(store.ListAlertRules(ctx, {.OrgID = -1})).size(), 5);

  EXPECT_THAT(TitlesOf(MUST(store.GetAlertRulesGroupByRuleUID(ctx, {.UID = b, .OrgID = 1}))),
              UnorderedElementsAre("a", "b"));
  // Organisation 2 has a group "a" in folder "x" as well, but the UID belongs to organisation 1,
  // so nothing may be found.
  EXPECT_THAT(MUST(store.GetAlertRulesGroupByRuleUID(ctx, {.UID = b, .OrgID = 2})), IsEmpty());
  EXPECT_THAT(MUST(store.GetRuleGroups(ctx)), UnorderedElementsAre("a", "b"));

  EXPECT_EQ(MUST(store.GetRuleGroupInterval(ctx, 1, "x", "b")), 10);
  // The name "b" exists only in folder "x"; a group is found by folder and name together.
  EXPECT_FAILS(store.GetRuleGroupInterval(ctx, 1, "y", "b"), ErrRuleGroupMissing);
  const CancelScope ended = ctx.WithCancel();
  ended.Cancel();
  // A canceled read must not look like a missing group, or a caller could take the group for new.
  EXPECT_FAILS(store.GetRuleGroupInterval(ended, 1, "x", "b"), ErrCanceled);
}

TEST_P(RuleStoreTest, TellsGroupsApartByLetterCase) {
  AlertRule rule = NewRule("lower");
  rule.RuleGroup = "cpu";
  const AlertRulePtr lower = Insert(rule);
  rule.Title = "upper";
  rule.RuleGroup = "CPU";
  // The differing intervals, 60 from NewRule and 10 here, show below which of the two groups was
  // read.
  rule.IntervalSeconds = 10;
  Insert(rule);
  EXPECT_THAT(TitlesOf(MUST(store.ListAlertRules(ctx, {.OrgID = 1, .RuleGroup = "cpu"}))), ElementsAre("lower"));
  EXPECT_THAT(TitlesOf(MUST(store.GetAlertRulesGroupByRuleUID(ctx, {.UID = lower->UID, .OrgID = 1}))),
              ElementsAre("lower"));
  EXPECT_EQ(MUST(store.GetRuleGroupInterval(ctx, 1, "folder", "cpu")), 60);
  EXPECT_EQ(MUST(store.GetRuleGroupInterval(ctx, 1, "folder", "CPU")), 10);
}

TEST_P(RuleStoreTest, DeletesRulesWithTheirHistoryAndStates) {
  const AlertRulePtr kept = Insert(NewRule("kept"));
  std::vector<std::string> uids;
  for (const char* title : {"a", "b"}) {
    uids.push_back(Insert(NewRule(title))->UID);
    EXPECT_OK(
        store.SaveAlertInstance(ctx, {.RuleOrgID = 1, .RuleUID = uids.back(), .State = models::InstanceStateNormal}));
  }
  // An empty list deletes nothing, rather than everything in the organisation.
  EXPECT_OK(store.DeleteAlertRulesByUID(ctx, 1, {}));
  // The UIDs exist, but in organisation 1, so this call succeeds without deleting; all three rules
  // are still there.
  EXPECT_OK(store.DeleteAlertRulesByUID(ctx, 2, uids));
  EXPECT_EQ(MUST(store.ListAlertRules(ctx, {.OrgID = 1})).size(), 3);
  EXPECT_OK(store.DeleteAlertRulesByUID(ctx, 1, uids));
  EXPECT_THAT(TitlesOf(MUST(store.ListAlertRules(ctx, {.OrgID = 1}))), ElementsAre("kept"));
  // The one row left is the first version of "kept".
  EXPECT_EQ(Query("SELECT id FROM alert_rule_version").size(), 1);
  EXPECT_THAT(MUST(store.ListAlertInstances(ctx, {.RuleOrgID = 1})), IsEmpty());
}

TEST_P(RuleStoreTest, ListsRulesOfEnabledOrganisationsForTheScheduler) {
  const auto folder = [&](int64_t orgID, std::string_view title) {
    lumeris::models::Dashboard row = lumeris::models::NewDashboard(title);
    row.OrgId = orgID;
    row.IsFolder = true;
    row.SetUid("folder");
    MUST(console.Services().SQLStore->NewSession(ctx).Insert(row));
  };
  const int64_t second = console.NewOrg("second");
  const int64_t disabled = console.NewOrg("disabled");
  folder(1, "One");
  folder(second, "Two");
  folder(disabled, "Three");
  // All three rules share UID and folder UID, so only the organisation tells them apart. They are
  // inserted from the highest organisation to the lowest, which makes the order of ids the reverse
  // of the order expected from sorting by key.
  for (const int64_t orgID : {disabled, second, int64_t{1}}) {
    AlertRule rule = NewRule("rule");
    rule.OrgID = orgID;
    rule.UID = "uid";
    MUST(store.InsertAlertRules(ctx, {rule}));
  }
  // Builds the expected key, with the ID looked up because the database assigns it.
  const auto key = [&](int64_t orgID, int64_t version = 1) {
    const int64_t id = MUST(store.GetAlertRuleByUID(ctx, {.UID = "uid", .OrgID = orgID}))->ID;
    return models::AlertRuleKeyWithVersion{{orgID, "uid"}, version, id};
  };
  EXPECT_THAT(MUST(store.GetAlertRulesKeysForScheduling(ctx)), ElementsAre(key(1), key(second), key(disabled)));

  // The store must heed the changed setting on its next call. The second entry, 99, has no rules
  // and makes the condition take more than one value.
  console.Services().Cfg->UnifiedAlerting.DisabledOrgs = {disabled, 99};
  EXPECT_THAT(MUST(store.GetAlertRulesKeysForScheduling(ctx)), ElementsAre(key(1), key(second)));
  const schedule::SchedulableRules schedulable = MUST(store.GetAlertRulesForScheduling(ctx, true));
  EXPECT_THAT(schedulable.Rules, ElementsAre(testing::Pointee(testing::Field(&AlertRule::OrgID, 1)),
                                             testing::Pointee(testing::Field(&AlertRule::OrgID, second))));
  using Titles = std::map<std::pair<int64_t, std::string>, std::string>;
  // "Three" is left out, as the folder query must skip disabled organisations just like the rule
  // query.
  EXPECT_EQ(schedulable.FolderTitles, (Titles{{{1, "folder"}, "One"}, {{second, "folder"}, "Two"}}));
  EXPECT_THAT(MUST(store.GetAlertRulesForScheduling(ctx, false)).FolderTitles, IsEmpty());

  console.Clock.Advance(1min);
  const auto raised = MUST(store.IncreaseVersionForAllRulesInNamespace(ctx, 1, "folder"));
  // Only the raised rules are returned, with their new version 2.
  EXPECT_THAT(raised, ElementsAre(key(1, 2)));
  EXPECT_EQ(MUST(store.GetAlertRuleByUID(ctx, {.UID = "uid", .OrgID = 1}))->Updated, console.Clock.Now());
  // The folder of the second organisation has the same UID, but its rule must keep its version.
  EXPECT_EQ(MUST(store.GetAlertRuleByUID(ctx, {.UID = "uid", .OrgID = second}))->Version, 1);
  EXPECT_THAT(MUST(store.IncreaseVersionForAllRulesInNamespace(ctx, 1, "none")), IsEmpty());
}

}  // namespace
}  // namespace lumeris::ngalert::store
