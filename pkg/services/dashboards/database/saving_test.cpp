#include <future>
#include <latch>

#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/testkit/store.h"

namespace lumeris::dashboards::database {
namespace {

using enum models::PermissionType;
using models::Dashboard;
using models::SaveDashboardCommand;
using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using Row = std::vector<std::string>;

class SavingTest : public testkit::DashboardsTest {
 protected:
  std::vector<Row> Query(std::string_view query) { return MUST(store.NewSession(ctx).QuerySliceString(query)); }

  Dashboard Stored(int64_t id) { return MUST(dashboards->GetDashboard(ctx, {.Id = id})); }

  Result<Dashboard> SaveModel(std::string_view model, SaveDashboardCommand command = {}) {
    command.Dashboard = MUST(simplejson::NewJson(model));
    command.OrgId = 1;
    return dashboards->SaveDashboard(ctx, command);
  }
};
ON_ALL_DATABASES(SavingTest);

TEST_P(SavingTest, KeepsEachVersionAndTheModelInStep) {
  InsertRow(store, "dashboard", {{"id", 9}, {"org_id", 1}, {"is_folder", true}});
  const std::string model = R"({"n":1.50,"tags":["b","a"],"title":"Sales","version":7})";
  SaveDashboardCommand command{
      .Dashboard = MUST(simplejson::NewJson(model)), .UserId = 5, .Message = "first", .OrgId = 1, .FolderId = 9};
  const Time created = around.Clock.Now();
  const Dashboard first = MUST(dashboards->SaveDashboard(ctx, command));
  EXPECT_GE(first.Uid.size(), 9u);
  EXPECT_EQ(MUST(command.Dashboard.Encode()), model);
  EXPECT_EQ(catalogue.ApiModelsDashboardInsert.Value(), 1);

  around.Clock.Advance(1h);
  command.Message = "second";
  command.UserId = 0;
  command.FolderId = 0;
  command.RestoredFrom = 1;
  command.Dashboard = first.Data;
  command.Dashboard.Set("tags", json::Value::Array({"a", "c"}));
  const Dashboard second = MUST(dashboards->SaveDashboard(ctx, command));
  EXPECT_EQ(second.Id, first.Id);

  const Dashboard stored = Stored(first.Id);
  EXPECT_EQ(MUST(stored.Data.Encode()),
            text::Format(R"({"id":%d,"n":1.50,"tags":["a","c"],"title":"Sales","uid":"%s","version":2})", first.Id,
                         first.Uid));
  EXPECT_EQ(stored.Version, 2);
  EXPECT_EQ(stored.FolderId, 0);
  EXPECT_EQ(stored.Slug, "sales");
  EXPECT_EQ(stored.Created, created);
  EXPECT_EQ(stored.Updated, around.Clock.Now());
  EXPECT_EQ(stored.CreatedBy, 5);
  EXPECT_EQ(stored.UpdatedBy, -1);
  EXPECT_THAT(Query("SELECT version, parent_version, restored_from, created_by, message FROM dashboard_version "
                    "ORDER BY version"),
              ElementsAre(Row{"1", "0", "0", "5", "first"}, Row{"2", "1", "1", "-1", "second"}));
  EXPECT_THAT(Query("SELECT v.version FROM dashboard_version v JOIN dashboard d ON d.id = v.dashboard_id "
                    "WHERE v.data = d.data AND v.created = d.updated"),
              ElementsAre(Row{"2"}));
  EXPECT_THAT(Query("SELECT term FROM dashboard_tag ORDER BY id"), ElementsAre(Row{"a"}, Row{"c"}));

  command.Dashboard = second.Data;
  command.Dashboard.Del("tags");
  MUST(dashboards->SaveDashboard(ctx, command));
  EXPECT_EQ(CountRows(store, "dashboard_tag"), 0);
  EXPECT_EQ(CountRows(store, "entity_event"), 0);
}

TEST_P(SavingTest, CutsTheSlugToItsColumn) {
  const std::string letters = text::Repeat("響", 48);
  const Dashboard spelt = Save(letters);
  EXPECT_EQ(Stored(spelt.Id).Title, letters);
  EXPECT_EQ(Stored(spelt.Id).Slug, text::Repeat("xiang-", 48).substr(0, 189));
  EXPECT_EQ(Stored(Save(text::Repeat("😀", 48)).Id).Slug.size(), 189);
}

TEST_P(SavingTest, RefusesToReplaceWhatTheCallerHasNotRead) {
  const Dashboard app = Save("App", {.PluginId = "app"});
  const Dashboard foreign = Save("Foreign", {.OrgId = 2});
  const auto model = [](const Dashboard& dashboard, int64_t version) {
    return text::Format(R"({"id":%d,"title":"Changed","version":%d})", dashboard.Id, version);
  };
  EXPECT_FAILS(SaveModel(model(foreign, 1)), ErrDashboardNotFound);
  EXPECT_FAILS(SaveModel(model(foreign, 1), {.Overwrite = true}), ErrDashboardNotFound);
  EXPECT_FAILS(SaveModel(R"({"id":-3,"title":"Changed","version":1})"), ErrDashboardNotFound);
  EXPECT_FAILS(SaveModel(model(app, 0)), ErrDashboardChangedElsewhere);
  const Result<Dashboard> refused = SaveModel(model(app, 1));
  ASSERT_FALSE(refused.Ok());
  ASSERT_NE(refused.Err().As<UpdatePluginDashboardError>(), nullptr);
  EXPECT_EQ(refused.Err().As<UpdatePluginDashboardError>()->PluginId, "app");

  const Dashboard overwritten = MUST(SaveModel(model(app, 9), {.Overwrite = true}));
  EXPECT_EQ(overwritten.Version, 2);
  // A model without a uid keeps the stored one.
  EXPECT_EQ(overwritten.Uid, app.Uid);
}

TEST_P(SavingTest, AFailureLeavesTheStoredVersionAndTheCallersModel) {
  const Dashboard saved = Save("Sales");
  InsertRow(store, "dashboard_version", {{"dashboard_id", saved.Id}, {"version", 2}});
  const std::string before = MUST(saved.Data.Encode());
  SaveDashboardCommand command{.Dashboard = saved.Data, .OrgId = 1};
  EXPECT_FALSE(dashboards->SaveDashboard(ctx, command).Ok());
  EXPECT_EQ(MUST(saved.Data.Encode()), before);
  EXPECT_EQ(Stored(saved.Id).Version, 1);

  store.NewSession(ctx).Exec("DELETE FROM dashboard_version WHERE version = 2").Take();
  EXPECT_OK(dashboards->SaveDashboard(ctx, command));
}

TEST_P(SavingTest, OfSimultaneousSavesOfOneVersionOneWins) {
  const Dashboard saved = Save("Sales");
  const auto save = [&](const Context& ctx, bool overwrite) {
    SaveDashboardCommand command{.Dashboard = saved.Data.DeepCopy(), .Overwrite = overwrite, .OrgId = 1};
    return dashboards->SaveDashboard(ctx, command).Status();
  };
  const auto first = [&](const Context& inside) { return save(inside, true); };
  EXPECT_FAILS(Race(first, [&] { return save(ctx, false); }), ErrDashboardChangedElsewhere);
  EXPECT_EQ(Stored(saved.Id).Version, 2);
  EXPECT_OK(Race(first, [&] { return save(ctx, true); }));
  EXPECT_EQ(Stored(saved.Id).Version, 4);
}

TEST_P(SavingTest, WhatWasTakenSinceTheValidationIsRefusedInPlainWords) {
  const Dashboard taken = Save("Taken_uid");
  const Dashboard other = Save("Other");
  EXPECT_FAILS(SaveModel(R"({"title":"Taken_uid"})"), ErrDashboardNameExistsInFolder);
  EXPECT_FAILS(SaveModel(text::Format(R"({"title":"New","uid":"%s"})", taken.Uid)), ErrDashboardUidExists);
  const auto change = [&](std::string_view title, std::string_view uid) {
    return SaveModel(text::Format(R"({"id":%d,"title":"%s","uid":"%s","version":1})", other.Id, title, uid));
  };
  EXPECT_FAILS(change("Taken_uid", other.Uid), ErrDashboardNameExistsInFolder);
  EXPECT_FAILS(change("Other", taken.Uid), ErrDashboardUidExists);
}

TEST_P(SavingTest, NothingGetsIntoAFolderThatIsBeingDeleted) {
  for (const bool isNew : {true, false}) {
    const Dashboard folder = Save("Folder", {.IsFolder = true});
    SaveDashboardCommand command{.Dashboard = isNew ? simplejson::New() : Save("Moved").Data, .OrgId = 1};
    command.Dashboard.Set("title", "Moved");
    command.FolderId = folder.Id;
    const Result<> saved =
        Race([&](const Context& inside) { return dashboards->DeleteDashboard(inside, {.Id = folder.Id}); },
             [&] { return dashboards->SaveDashboard(ctx, command).Status(); });
    EXPECT_FAILS(saved, ErrParentFolderNotFound) << isNew;
    EXPECT_EQ(CountRows(store, "dashboard", "folder_id <> 0"), 0);
  }
}

TEST_P(SavingTest, ManyEditorsAtOnceGetNoOtherFailures) {
  constexpr int Editors = 8;
  InsertRow(store, "org_user", {{"org_id", 1}, {"user_id", 1}, {"role", "Editor"}});
  const Dashboard shared = Save("Shared");
  std::vector<Dashboard> own;
  for (int editor = 0; editor < Editors; ++editor) {
    own.push_back(Save(text::Format("Own %d", editor)));
  }
  const auto edit = [&](const Dashboard& dashboard) {
    const simplejson::Json model = dashboard.Data.DeepCopy();
    simplejson::Json(model).Set("tags", json::Value::Array({"a", "b"}));
    return dashboards->SaveDashboard(ctx, {.Dashboard = model, .OrgId = 1}).Status();
  };
  std::latch ready(Editors);
  std::vector<std::future<Result<>>> results;
  for (const Dashboard& dashboard : own) {
    results.push_back(std::async(std::launch::async, [&] {
      ready.arrive_and_wait();
      MUST(edit(dashboard));
      MUST(dashboards->UpdateDashboardACL(ctx, dashboard.Id,
                                          {{.OrgID = 1,
                                            .DashboardID = dashboard.Id,
                                            .UserID = 1,
                                            .Permission = Admin,
                                            .Created = dashboard.Created,
                                            .Updated = dashboard.Created}}));
      return edit(shared);
    }));
  }
  int winners = 0;
  for (std::future<Result<>>& result : results) {
    const Result<> saved = result.get();
    winners += saved.Ok() ? 1 : 0;
    EXPECT_TRUE(saved.Ok() || saved.Is(ErrDashboardChangedElsewhere)) << lumeris::testkit::ErrorText(saved);
  }
  EXPECT_EQ(winners, 1);
  EXPECT_EQ(Stored(shared.Id).Version, 2);
}

TEST_P(SavingTest, ValidationFindsConflicts) {
  const Dashboard folder = Save("Folder", {.IsFolder = true});
  Save("Other folder", {.IsFolder = true});
  const Dashboard inside = Save("Inside", {.FolderId = folder.Id});
  const Dashboard top = Save("Top");
  const Dashboard app = Save("App", {.PluginId = "app"});
  Save("Foreign", {.OrgId = 2});

  const Error belongsToPlugin = errors::Of(UpdatePluginDashboardError{"app"});
  struct Case {
    Dashboard Saved;
    std::string Expected;  // An error, or what the record becomes.
    std::string Overwriting;
  };
  const auto row = [](const Dashboard& dashboard, std::string_view outcome = "same folder") {
    return text::Format("%d %s v%d, %s", dashboard.Id, dashboard.Uid, dashboard.Version, outcome);
  };
  const auto text = [](const Error& error) { return std::string(error.Text()); };
  const auto with = [](Dashboard dashboard, std::string_view title, int64_t folderID) {
    dashboard.Data = dashboard.Data.DeepCopy();
    dashboard.SetTitle(title);
    dashboard.FolderId = folderID;
    return dashboard;
  };
  const auto fresh = [](std::string_view title, int64_t folderID = 0, std::string_view uid = "", int64_t id = 0) {
    Dashboard dashboard = models::NewDashboard(title);
    dashboard.OrgId = 1;
    dashboard.FolderId = folderID;
    dashboard.SetUid(uid);
    dashboard.Id = id;
    return dashboard;
  };
  const auto freshFolder = [&](std::string_view title, std::string_view uid = "") {
    Dashboard dashboard = fresh(title, 0, uid);
    dashboard.IsFolder = true;
    return dashboard;
  };
  const std::string unsaved = "0  v0, same folder";
  const Case cases[] = {
      {fresh("New"), unsaved, unsaved},
      {fresh("Foreign"), unsaved, unsaved},
      {fresh("Inside"), unsaved, unsaved},
      {fresh("New", 0, "", 999), text(ErrDashboardNotFound), text(ErrDashboardNotFound)},
      {fresh("New", top.Id), text(ErrParentFolderNotFound), text(ErrParentFolderNotFound)},
      {fresh("New", 0, inside.Uid, top.Id), text(ErrDashboardUidExists), text(ErrDashboardUidExists)},
      {fresh("New", 0, folder.Uid), text(ErrDashboardFolderTypeChange), text(ErrDashboardFolderTypeChange)},
      {fresh("New", 0, top.Uid), text(ErrDashboardChangedElsewhere), row(top)},
      {fresh("New", folder.Id, top.Uid), text(ErrDashboardChangedElsewhere), row(top, "other folder")},
      {fresh("folder", folder.Id), text(ErrDashboardNameSameAsFolder), text(ErrDashboardNameSameAsFolder)},
      {freshFolder("Top"), text(ErrFolderNameSameAsDashboard), text(ErrFolderNameSameAsDashboard)},
      {freshFolder("Inside"), unsaved, unsaved},
      {freshFolder("Folder"), text(ErrDashboardNameExistsInFolder), row(folder)},
      {fresh("Inside", folder.Id), text(ErrDashboardNameExistsInFolder), row(inside, "other folder")},
      {with(top, "Top", 0), row(top), row(top)},
      {with(top, "Top", folder.Id), row(top, "other folder"), row(top, "other folder")},
      {with(top, "Inside", folder.Id), text(ErrDashboardNameExistsInFolder), row(inside, "other folder")},
      {with(folder, "Folder", 0), row(folder), row(folder)},
      {with(folder, "Other folder", 0), text(ErrDashboardNameExistsInFolder), text(ErrDashboardNameExistsInFolder)},
      {with(app, "App", 0), text(belongsToPlugin), row(app)},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    for (const bool overwrite : {false, true}) {
      Dashboard record = cases[i].Saved;
      record.Data = record.Data.DeepCopy();
      const Result<bool> moves = dashboards->ValidateDashboardBeforeSave(ctx, record, overwrite);
      EXPECT_EQ(moves.Ok() ? row(record, *moves ? "other folder" : "same folder") : lumeris::testkit::ErrorText(moves),
                overwrite ? cases[i].Overwriting : cases[i].Expected)
          << "case " << i << (overwrite ? ", overwriting" : "");
      if (moves.Ok() && record.Id != cases[i].Saved.Id) {
        EXPECT_EQ(record.Data.Get("id").MustInt64(), record.Id);
        EXPECT_EQ(record.Data.Get("uid").MustString(), record.Uid);
        EXPECT_EQ(record.Data.Get("version").MustInt64(), record.Version);
      }
    }
  }
}

TEST_P(SavingTest, OnlyTitlesOfOneNameConflict) {
  enum Relation { OneName, Two, TwoButNotOnMySQL };
  const std::tuple<std::string_view, std::string_view, Relation> cases[] = {
      {"ÉCOLE", "école", OneName},
      {"ΝΟΜΟΣ", "νομος", OneName},
      {"İzmir", "izmir", OneName},
      {"試験環境", "実験環境", Two},
      {"C", "C++", Two},
      {"Web/API", "web api", Two},
      {"Bán hàng", "Bản hàng", TwoButNotOnMySQL},
  };
  const bool isMySQL = store.GetDialect().DriverName() == migrator::MySQL;
  for (const auto& [first, second, relation] : cases) {
    SCOPED_TRACE(second);
    const Dashboard stored = Save(first);
    const auto validate = [&](bool overwrite) {
      Dashboard record = models::NewDashboard(second);
      record.OrgId = 1;
      const Result<bool> valid = dashboards->ValidateDashboardBeforeSave(ctx, record, overwrite);
      return valid.Ok() ? std::to_string(record.Id) : lumeris::testkit::ErrorText(valid);
    };
    if (relation == OneName) {
      EXPECT_EQ(validate(false), ErrDashboardNameExistsInFolder.Text());
      EXPECT_EQ(validate(true), std::to_string(stored.Id));
    } else if (relation == TwoButNotOnMySQL && isMySQL) {
      EXPECT_EQ(validate(false), ErrDashboardNameIndistinct.Text());
      EXPECT_EQ(validate(true), ErrDashboardNameIndistinct.Text());
    } else {
      EXPECT_EQ(validate(false), "0");
      EXPECT_EQ(validate(true), "0");
      EXPECT_NE(Save(second).Id, stored.Id);
      // The first dashboard can't take over the title of the second.
      Dashboard renamed = Stored(stored.Id);
      renamed.SetTitle(second);
      EXPECT_FAILS(dashboards->ValidateDashboardBeforeSave(ctx, renamed, false), ErrDashboardNameExistsInFolder);
    }
  }
}

TEST_P(SavingTest, ATitleFitsItsColumn) {
  const std::string longest = text::Repeat("щ", 189);
  const Dashboard stored = Save(longest);
  Dashboard renamed = Stored(stored.Id);
  renamed.SetTitle(longest + "!");
  const Result<bool> valid = dashboards->ValidateDashboardBeforeSave(ctx, renamed, false);
  if (store.GetDialect().DriverName() == migrator::SQLite) {
    EXPECT_OK(valid);
    EXPECT_EQ(Stored(Save(renamed.Title).Id).Title, renamed.Title);
  } else {
    EXPECT_FAILS(valid, ErrDashboardTitleTooLong);
  }
}

TEST_P(SavingTest, ALongSlugOfOldConflictsWithTheCutOne) {
  if (store.GetDialect().DriverName() != migrator::SQLite) {
    return;  // The other databases have never stored a long slug.
  }
  const std::string title = text::Repeat("щ", 60);
  const Dashboard old = Save(title, {.IsFolder = true});
  MUST(store.NewSession(ctx).Exec("UPDATE dashboard SET slug = ?", text::Repeat("shch", 60)));
  Dashboard record = models::NewDashboardFolder(text::ToUpper(title));
  record.OrgId = 1;
  EXPECT_FAILS(dashboards->ValidateDashboardBeforeSave(ctx, record, false), ErrDashboardNameExistsInFolder);
}

}  // namespace
}  // namespace lumeris::dashboards::database
