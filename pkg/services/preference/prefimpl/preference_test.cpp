/*
 * Tests the preference service through both stores, the ORM's and the plain one. Requests are
 * written as JSON bodies, as a client would send them, and results are compared as one line of
 * text, so a single expectation covers all settings. Some tests go around the service and write
 * rows directly, to set up states that it would not produce by itself, such as two rows for one
 * owner or a broken document.
 */
#include "pkg/services/preference/prefimpl/preference.h"

#include "base/json/json.h"
#include "base/tasks/group.h"
#include "pkg/server/testkit/both_stores.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/preference/prefimpl/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::preference {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;

constexpr GetPreferenceQuery Ann{.OrgID = 1, .UserID = 5};

/// Theme, time zone, start of the week, home dashboard, locale, number of saved items, home tab.
std::string Summary(const Preference& preference) {
  std::string summary = text::Format("%s|%s|%s|%d", preference.Theme, preference.Timezone, preference.WeekStart,
                                     preference.HomeDashboardID);
  // A record without a JSON part ends after the dashboard, as in "dark|utc||4", while an empty
  // part adds "||null|". The tests rely on this to tell the two apart.
  if (const auto& document = preference.JSONData) {
    const auto& items = document->Navbar.SavedItems;
    summary += text::Format("|%s|%s|%s", document->Locale, items ? std::to_string(items->size()) : "null",
                            document->QueryHistory.HomeTab);
  }
  return summary;
}

template <class Command>
Command Request(const GetPreferenceQuery& owner, std::string_view body) {
  // The ids come from the owner, because the JSON description leaves them out of the body.
  Command command{.UserID = owner.UserID, .OrgID = owner.OrgID, .TeamID = owner.TeamID};
  MUST(json::Unmarshal(body, command));
  return command;
}

class PreferencesTest : public testkit::BothStoresTest {
 protected:
  // These settings supply the "dark" and "en-US" that the expectations show where no row sets a
  // theme or locale.
  PreferencesTest() : BothStoresTest("internationalization", "[users]\ndefault_theme = dark\ndefault_locale = en-US") {}

  void Save(const GetPreferenceQuery& owner, std::string_view body) {
    MUST(preferences.Save(ctx, Request<SavePreferenceCommand>(owner, body)));
  }

  void Patch(const GetPreferenceQuery& owner, std::string_view body) {
    MUST(preferences.Patch(ctx, Request<PatchPreferenceCommand>(owner, body)));
  }

  Preference Stored(const GetPreferenceQuery& owner) { return MUST(preferences.Get(ctx, owner)); }

  Service& preferences = *console.Services().Preferences;
};
ON_BOTH_STORES(PreferencesTest);

// Patch has to change the row whose theme wins in the merge; otherwise the theme of the other row
// would hide "sepia".
TEST_P(PreferencesTest, AChangeTakesEffectAfterTwoFirstWritesMadeARowEach) {
  for (const char* theme : {"light", "dark"}) {
    InsertRow(store, "preferences", {{"org_id", Ann.OrgID}, {"user_id", Ann.UserID}, {"team_id", 0}, {"theme", theme}});
  }
  for (const auto& [theme, effective] : {std::pair("sepia", "sepia"), std::pair("", "dark")}) {
    Patch(Ann, text::Format(R"({"theme":"%s"})", theme));
    EXPECT_EQ(Stored(Ann).Theme, theme);
    EXPECT_EQ(MUST(preferences.GetWithDefaults(ctx, {.OrgID = Ann.OrgID, .UserID = Ann.UserID})).Theme, effective);
  }
}

TEST_P(PreferencesTest, MergesDefaultsOrganisationTeamsAndUser) {
  // Written strongest first, so that the order of the rows is no help.
  Save(Ann, R"({"timezone":"Asia/Tokyo","homeDashboardId":50,"navbar":{"savedItems":[]}})");
  Save({.OrgID = 1, .TeamID = 9}, R"({"homeDashboardId":9,"locale":"fr-FR"})");
  Save({.OrgID = 1, .TeamID = 8}, R"({"homeDashboardId":8,"weekStart":"monday","queryHistory":{"homeTab":"starred"}})");
  Save({.OrgID = 1}, R"({"theme":"light","timezone":"utc","homeDashboardId":1,"navbar":{"savedItems":[{"id":"a"}]}})");
  // This row belongs to organisation 2, so the queries for user 6 in organisation 1 must not show
  // "sepia".
  Save({.OrgID = 2, .UserID = 6}, R"({"theme":"sepia"})");

  // Each query gives teams, organisation and user. In the last one the dashboard goes from 1 to 8
  // to 9 to 50, the week start comes from team 8 and the locale from team 9. The first finds no
  // row, since teams 8 and 9 have theirs in organisation 1. The fourth names the teams in falling
  // order, and team 9 still wins.
  const std::pair<GetPreferenceWithDefaultsQuery, std::string> cases[] = {
      {{{8, 9}, 2, 5}, "dark|browser|browser|0|en-US|null|"},
      {{{}, 1, 6}, "light|utc|browser|1|en-US|1|"},
      {{{8}, 1, 0}, "light|utc|monday|8|en-US|1|starred"},
      {{{9, 8}, 1, 6}, "light|utc|monday|9|fr-FR|1|starred"},
      {{{8, 9}, 1, 5}, "light|Asia/Tokyo|monday|50|fr-FR|1|starred"},
  };
  for (const auto& [query, expected] : cases) {
    EXPECT_EQ(Summary(MUST(preferences.GetWithDefaults(ctx, query))), expected);
  }

  // Without the toggle the locale is empty, although "en-US" is configured.
  const testkit::Toggles none;
  EXPECT_EQ(Summary(ProvideService(store, *console.Services().Cfg, none, console.Clock)->GetDefaults()),
            "dark|browser|browser|0||null|");
}

TEST_P(PreferencesTest, SaveReplacesTheWholeRow) {
  EXPECT_EQ(Summary(Stored(Ann)), "|||0");

  const Time created = console.Clock.Now();
  Save(Ann, R"({"theme":"light","timezone":"utc","weekStart":"monday","homeDashboardId":3,"locale":"fr-FR",
                "navbar":{"savedItems":[{"id":"a","text":"é\\"}]},"queryHistory":{"homeTab":"starred"}})");
  EXPECT_EQ(Summary(Stored(Ann)), "light|utc|monday|3|fr-FR|1|starred");
  EXPECT_EQ(Stored(Ann).Version, 0);
  // Compares the exact text of the column: it fixes the order and names of the fields, leaves out
  // the empty link fields and keeps the escaped backslash.
  EXPECT_EQ(
      MUST(store.NewSession(ctx).Query("SELECT json_data FROM preferences")).at(0).at("json_data"),
      R"({"locale":"fr-FR","navbar":{"savedItems":[{"id":"a","text":"é\\"}]},"queryHistory":{"homeTab":"starred"}})");

  // The clock moves on so that a kept Created and a renewed Updated can be told apart, 60 seconds
  // from each other.
  console.Clock.Advance(1min);
  Save(Ann, "{}");
  EXPECT_EQ(CountRows(store, "preferences"), 1);
  // Both stores read the row, whichever of them wrote it, so switching the toggle on existing data
  // is covered too.
  for (const auto& reader : {NewSQLStore(store), NewPlainStore(store)}) {
    const Preference row = MUST(reader->Get(ctx, Ann));
    EXPECT_EQ(Summary(row), "|||0||null|");
    EXPECT_EQ(row.Version, 1);
    EXPECT_EQ(row.Created.Unix(), created.Unix());
    EXPECT_EQ(row.Updated.Unix(), created.Unix() + 60);
  }
}

// The steps build on one another, so each summary also shows what earlier patches left. The fourth
// gives a navbar without a list and an empty home tab, which change nothing but still raise the
// version. The fifth gives empty values that do count: theme, dashboard and locale are cleared and
// the list has 0 items.
TEST_P(PreferencesTest, PatchChangesOnlyWhatIsGiven) {
  const std::pair<std::string_view, std::string> steps[] = {
      {R"({"theme":"light"})", "light|||0||null|"},
      {R"({"timezone":"utc","weekStart":"monday","homeDashboardId":3})", "light|utc|monday|3||null|"},
      {R"({"locale":"fr-FR","navbar":{"savedItems":[{},{}]},"queryHistory":{"homeTab":"starred"}})",
       "light|utc|monday|3|fr-FR|2|starred"},
      {R"({"navbar":{},"queryHistory":{"homeTab":""}})", "light|utc|monday|3|fr-FR|2|starred"},
      {R"({"theme":"","homeDashboardId":0,"locale":"","navbar":{"savedItems":[]}})", "|utc|monday|0||0|starred"},
  };
  int version = 0;
  for (const auto& [body, expected] : steps) {
    Patch(Ann, body);
    EXPECT_EQ(Summary(Stored(Ann)), expected) << body;
    EXPECT_EQ(Stored(Ann).Version, ++version);
  }
}

// Each body sets a different field, so a lost patch would show as an empty place in the summary
// and a second row in the count.
TEST_P(PreferencesTest, SimultaneousFirstPatchesMakeOneRow) {
  tasks::Group writers;
  for (const char* body : {R"({"theme":"light"})", R"({"timezone":"utc"})", R"({"weekStart":"monday"})"}) {
    writers.Start(
        [&, body](const Context&) { return preferences.Patch(ctx, Request<PatchPreferenceCommand>(Ann, body)); });
  }
  EXPECT_OK(writers.Wait());
  EXPECT_EQ(Summary(Stored(Ann)), "light|utc|monday|0||null|");
  EXPECT_EQ(CountRows(store, "preferences"), 1);
}

TEST_P(PreferencesTest, SimultaneousPatchesAreAllKept) {
  Save(Ann, "{}");
  // This copy holds version 0 and is written straight to the store as version 1, in competition
  // with the patch. Both "light" and "utc" must be there afterwards, so the patch may not write
  // back a row it read before the other change.
  Preference row = Stored(Ann);
  row.Theme = "light";
  row.Version++;
  EXPECT_OK(sqlstore::testkit::Race(
      store, [&](const Context& inside) { return NewSQLStore(store)->Update(inside, row).Status(); },
      [&] { return preferences.Patch(ctx, {.UserID = Ann.UserID, .OrgID = Ann.OrgID, .Timezone = "utc"}); }));
  EXPECT_EQ(Summary(Stored(Ann)), "light|utc||0||null|");
}

TEST_P(PreferencesTest, ReadsAndChangesRowsOfOlderVersions) {
  const auto insert = [&](int64_t userID, const sql::Value& document) {
    InsertRow(store, "preferences",
              {{"org_id", 1},
               {"user_id", userID},
               {"team_id", 0},
               {"home_dashboard_id", 4},
               {"theme", "light"},
               {"timezone", "utc"},
               {"json_data", document}});
  };
  // The three documents are a null column, an empty text and broken JSON. The first two read as
  // nothing set, so the locale falls back to the default.
  insert(5, nullptr);
  insert(6, "");
  insert(7, "{");
  for (const int64_t userID : {5, 6}) {
    EXPECT_EQ(Summary(MUST(preferences.GetWithDefaults(ctx, {{}, 1, userID}))), "light|utc|browser|4|en-US|null|");
  }
  // Even a patch that changes nothing has to read the row first, so the broken document makes it
  // fail. The count shows that no new row was made in its place.
  EXPECT_FALSE(preferences.Patch(ctx, {.UserID = 7, .OrgID = 1}).Ok());
  EXPECT_EQ(CountRows(store, "preferences"), 3);

  // Changing only the theme leaves the null column alone; the locale in the next patch is what
  // creates the JSON part.
  Patch(Ann, R"({"theme":"dark"})");
  EXPECT_EQ(Summary(Stored(Ann)), "dark|utc||4");
  Patch(Ann, R"({"locale":"fr-FR"})");
  EXPECT_EQ(Summary(Stored(Ann)), "dark|utc||4|fr-FR|null|");
}

TEST_P(PreferencesTest, OnlyTheORMJoinsATransaction) {
  MUST(store.InTransaction(ctx, [&](const Context& inside) -> Result<> {
    const Time now = console.Clock.Now();
    TRY(NewSQLStore(store)->Insert(inside,
                                   {.OrgID = 1, .UserID = 5, .Theme = "light", .Created = now, .Updated = now}));
    // The row is not committed yet. The ORM reads inside the transaction and sees it, while the
    // plain session finds no row and gives an empty record.
    EXPECT_EQ(TRY(preferences.Get(inside, Ann)).Theme, isPlain ? "" : "light");
    return {};
  }));
}

TEST(PreferenceJSONData, IsReadOnlyFromTextOrBytes) {
  PreferenceJSONData document;
  EXPECT_FAILS(document.Scan(7), "unsupported type: int64");
  MUST(document.Scan(sql::Value::FromBytes(R"({"locale":"fr-FR"})")));
  EXPECT_EQ(document.Locale, "fr-FR");
}

}  // namespace
}  // namespace lumeris::preference
