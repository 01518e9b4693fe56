/*
 * Runs the dashboard service against a real server graph and SQL store, once with access control
 * and once without. Most tests build a DTO in the name of one editor, Edna, send it through the
 * ordinary or the provisioning interface, and read back the row, its own permission entries or the
 * refusal. The fixture holds a single identity for Edna that its DTOs point to, so the order of
 * building DTOs and changing that identity matters. The last test assembles its own service,
 * because it needs different settings and an alert extractor.
 */
#include "pkg/services/dashboards/service/dashboard_service.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/alerting/extractor.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/dashboards/testkit/permissions.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dashboards::service {
namespace {

using lumeris::testkit::Account;
using lumeris::testkit::LogCapture;
using lumeris::testkit::MainOrgID;
using models::PermissionType;
using testing::ElementsAre;
using testing::IsEmpty;

// Where a model is saved and as what; the default is a dashboard outside any folder.
struct Place {
  int64_t FolderID = 0;
  bool IsFolder = false;
};

class DashboardServiceTest : public lumeris::testkit::BothAccessesTest {
 protected:
  // The settings go to the base class, so they are in force before the members below take their
  // references from the graph.
  DashboardServiceTest() : BothAccessesTest("[users]\neditors_can_admin = true") {}

  /// By Edna, with her present permissions.
  SaveDashboardDTO Save(const std::string& model, Place place = {}) {
    // Loaded anew on each call, since earlier saves may have changed what she may do. The DTOs
    // share this one member: a later call also changes the user that earlier DTOs see.
    edna = console.Identity(editor);
    SaveDashboardDTO dto{
        .OrgId = MainOrgID, .User = &edna, .Dashboard = models::NewDashboardFromJson(MUST(simplejson::NewJson(model)))};
    dto.Dashboard.FolderId = place.FolderID;
    dto.Dashboard.IsFolder = place.IsFolder;
    return dto;
  }

  // Takes the DTO by value because the service wants one it can modify; callers can then pass a
  // temporary and keep their own copy unchanged. Passing true lets it change provisioned
  // dashboards too.
  models::Dashboard Saved(SaveDashboardDTO dto) { return MUST(service.SaveDashboard(ctx, dto, true)); }
  models::Dashboard NewFolder(const std::string& title) {
    return Saved(Save(text::Format(R"({"title":"%s"})", title), {.IsFolder = true}));
  }

  /// What the row itself grants.
  std::vector<std::string> Grants(const models::Dashboard& row) {
    // Read with the admin's identity, so the result does not depend on what Edna may see.
    std::vector<std::string> grants;
    for (const auto& entry : MUST(graph.Guardians->New(ctx, row.Id, MainOrgID, admin)->GetACL())) {
      // Entries inherited from the folder are left out, so a dashboard in a folder shows only what
      // was set on itself.
      if (!entry.Inherited) {
        // An entry names either a user or a role, so one part stays empty: a user entry gives
        // "edna Admin", a role entry "Editor Edit".
        grants.push_back(
            text::Concat(entry.UserLogin, entry.Role ? entry.Role->String() : "", " ", entry.PermissionName));
      }
    }
    // The matchers compare in order. Capitals sort before small letters, which puts "edna Admin"
    // after "Viewer View".
    std::ranges::sort(grants);
    return grants;
  }

  DashboardService& service = *graph.Dashboards;
  DashboardProvisioningService& provisioning = *graph.DashboardProvisioning;
  // Loaded once, when the fixture is built, unlike Edna's identity.
  const user::SignedInUser admin = console.Identity(console.Admin());
  const Account editor = console.NewUser("edna", "Editor");
  user::SignedInUser edna;
};
// The expectations hold in both modes; where a test has to reach into the tables, it asks
// `hasAccessControl` which one applies.
WITH_AND_WITHOUT_ACCESS_CONTROL(DashboardServiceTest);

// The reserved name and uid "general" are refused for folders only, ignoring case and surrounding
// blanks. Accepted cases stay in the store for the ones after them, hence the different titles.
TEST_P(DashboardServiceTest, TitlesAndUidsAreChecked) {
  // Exactly the longest uid allowed: 40 characters pass, and the last case puts an "x" in front to
  // make 41, which is refused.
  const std::string longest(40, 'u');
  const Place folder{.IsFolder = true};
  const struct {
    std::string Model;
    Place Where;
    // No value means that the save must succeed.
    std::optional<Error> Refusal;
  } cases[] = {
      {R"({"title":" \t"})", {}, ErrEmptyDashboardTitle},
      {R"({"title":"gENERAL "})", folder, ErrFolderNameExists},
      {R"({"title":"General"})", {}, std::nullopt},
      {R"({"title":"Inner"})", {.FolderID = NewFolder("Shop").Id, .IsFolder = true}, ErrFolderCannotBeInFolder},
      {R"({"title":"a","uid":" general "})", folder, ErrInvalidFolderUid},
      {R"({"title":"b","uid":"general"})", {}, std::nullopt},
      {R"({"title":"c","uid":"a.b"})", {}, ErrDashboardUidIllegal},
      {R"({"title":"d","uid":"abc-DEF_123"})", {}, std::nullopt},
      {R"({"title":"e","uid":")" + longest + "\"}", {}, std::nullopt},
      {R"({"title":"f","uid":"x)" + longest + "\"}", {}, ErrDashboardUidTooLong},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.Model);
    SaveDashboardDTO dto = Save(test.Model, test.Where);
    const Result<models::Dashboard> saved = service.SaveDashboard(ctx, dto, true);
    if (test.Refusal) {
      EXPECT_FAILS(saved, *test.Refusal);
    } else {
      EXPECT_OK(saved);
    }
  }
  // Blanks are trimmed from the uid, so the lookup by "sales" finds the row, and from the title
  // both in its own field and inside the stored JSON.
  const int64_t id = Saved(Save(R"({"title":" Sales ","uid":" sales "})")).Id;
  const models::Dashboard stored = MUST(service.GetDashboard(ctx, {.Uid = "sales", .OrgId = MainOrgID}));
  EXPECT_EQ(stored.Id, id);
  EXPECT_EQ(stored.Title, "Sales");
  EXPECT_EQ(stored.Data.Get("title").MustString(), "Sales");
}

TEST_P(DashboardServiceTest, ATooShortRefreshIntervalIsRaised) {
  // Keys and values are raw JSON, which keeps the string "1s" apart from the bare number 1. "5s"
  // is the boundary and stays unchanged.
  const std::map<std::string, std::string> cases = {
      {R"("1s")", R"("5s")"}, {R"("soon")", R"("5s")"}, {R"("5s")", R"("5s")"},
      {R"("1d")", R"("1d")"}, {R"("")", R"("")"},       {"1", "1"},
  };
  for (const auto& [asked, stored] : cases) {
    // The quotes are stripped for the title, where they would end the JSON string early. Each case
    // still gets a title of its own, such as "every 1s" and "every 1".
    const std::string model = text::Format(R"({"title":"every %s","refresh":%s})", text::Trim(asked, "\""), asked);
    EXPECT_EQ(MUST(Saved(Save(model)).Data.Get("refresh").Encode()), stored);
  }
  // The same "1s" that is raised for a dashboard is an error for a provisioned folder.
  SaveDashboardDTO folder = Save(R"({"title":"Shop","refresh":"1s"})", {.IsFolder = true});
  EXPECT_FAILS(provisioning.SaveFolderForProvisionedDashboards(ctx, folder), ErrRefreshIntervalTooLow);
}

TEST_P(DashboardServiceTest, WhatIsNewGetsDefaultPermissions) {
  const models::Dashboard folder = NewFolder("Shop");
  const auto forAll = ElementsAre("Editor Edit", "Viewer View", "edna Admin");
  const auto withoutCreator = ElementsAre("Editor Edit", "Viewer View");
  EXPECT_THAT(Grants(folder), forAll);
  EXPECT_THAT(Grants(Saved(Save(R"({"title":"Home"})"))), forAll);
  // Role entries are not repeated on a dashboard in a folder; only its creator's entry is its own.
  EXPECT_THAT(Grants(Saved(Save(R"({"title":"Inner"})", {folder.Id}))), ElementsAre("edna Admin"));
  SaveDashboardDTO imported = Save(R"({"title":"Imported"})");
  EXPECT_THAT(Grants(MUST(service.ImportDashboard(ctx, imported))), forAll);

  // Edna is the user in these two DTOs as well, yet provisioning must not make her Admin of the
  // result.
  SaveDashboardDTO fromFile = Save(R"({"title":"From a file"})");
  EXPECT_THAT(Grants(MUST(provisioning.SaveProvisionedDashboard(ctx, fromFile, {.Name = "files"}))), withoutCreator);
  SaveDashboardDTO withFiles = Save(R"({"title":"With files"})", {.IsFolder = true});
  EXPECT_THAT(Grants(MUST(provisioning.SaveFolderForProvisionedDashboards(ctx, withFiles))), withoutCreator);

  for (const bool isInFolder : {false, true}) {
    SaveDashboardDTO byRobot = Save(R"({"title":"By a robot"})", {isInFolder ? folder.Id : 0});
    // Must follow the call to Save, which reloads the identity and would clear the flag. The DTO
    // points to this member, so it sees the change.
    edna.IsServiceAccount = true;
    if (isInFolder) {
      EXPECT_THAT(Grants(Saved(byRobot)), IsEmpty());
    } else {
      EXPECT_THAT(Grants(Saved(byRobot)), withoutCreator);
    }
  }
}

TEST_P(DashboardServiceTest, WhatCannotGetItsPermissionsIsNotSaved) {
  SaveDashboardDTO dto = Save("{}");
  // The admin's identity already exists, and Save is called only before the table is dropped. The
  // loop reuses this DTO, so no identity has to be loaded while the table is missing.
  dto.User = &admin;
  // Makes storing permissions fail in either mode, while the dashboard table itself still works.
  MUST(graph.SQLStore->NewSession(ctx).Exec(hasAccessControl ? "DROP TABLE permission" : "DROP TABLE dashboard_acl"));
  const std::function<Result<models::Dashboard>()> saves[] = {
      [&] { return service.SaveDashboard(ctx, dto, true); },
      [&] { return service.ImportDashboard(ctx, dto); },
  };
  for (const auto& save : saves) {
    for (const bool isFolder : {false, true}) {
      // A fresh dashboard each round, because a save may modify the one in the DTO. Title and uid
      // can repeat, as no round may leave a row behind.
      dto.Dashboard = models::NewDashboard("Sales");
      dto.Dashboard.SetUid("sales");
      dto.Dashboard.IsFolder = isFolder;
      // Whichever error comes back will do; what counts is that the lookup afterwards finds
      // nothing, so the row was undone together with its permissions.
      EXPECT_FALSE(save().Ok());
      EXPECT_FAILS(service.GetDashboard(ctx, {.Uid = "sales", .OrgId = MainOrgID}), ErrDashboardNotFound);
    }
  }
}

TEST_P(DashboardServiceTest, TheFirstDashboardsMayBeSavedAtOnce) {
  // Both DTOs are built before the race, because Save writes to the shared identity, which must
  // not change while the two saves use it.
  SaveDashboardDTO first = Save(R"({"title":"First"})");
  SaveDashboardDTO second = Save(R"({"title":"Second"})");
  // The first save has to use the context it is handed, while the second runs on the fixture's
  // own.
  const Result<> saved = sqlstore::testkit::Race(
      *graph.SQLStore, [&](const Context& inside) { return service.SaveDashboard(inside, first, true).Status(); },
      [&] { return service.SaveDashboard(ctx, second, true).Status(); });
  EXPECT_OK(saved);
  // Looked up by slug, the title in small letters. Neither save may lose any of the default
  // entries to the other.
  for (const std::string title : {"first", "second"}) {
    EXPECT_THAT(Grants(MUST(service.GetDashboard(ctx, {.Slug = title, .OrgId = MainOrgID}))),
                ElementsAre("Editor Edit", "Viewer View", "edna Admin"));
  }
}

TEST_P(DashboardServiceTest, AnOverwrittenDashboardKeepsItsPermissions) {
  const models::Dashboard home = Saved(Save(R"({"title":"Home"})"));
  // Replaces the defaults with a single entry that differs from them, so that setting the defaults
  // again would show in the final check.
  testkit::SetPermissions(graph, home, {{.UserID = editor.ID, .Permission = PermissionType::Edit}});
  SaveDashboardDTO again = Save(R"({"title":"Home"})");
  again.Overwrite = true;
  // Neither DTO has a uid: the existing dashboard is found by its title, and the unchanged id
  // shows that it was overwritten rather than added a second time.
  EXPECT_EQ(MUST(service.ImportDashboard(ctx, again)).Id, home.Id);
  again = Save(R"({"title":"Home"})");
  again.Overwrite = true;
  EXPECT_EQ(Saved(again).Id, home.Id);
  EXPECT_THAT(Grants(home), ElementsAre("edna Edit"));
}

TEST_P(DashboardServiceTest, SavingNeedsRightsOnTheDashboardAndWhereItGoes) {
  const models::Dashboard open = NewFolder("Open");
  const models::Dashboard closed = NewFolder("Closed");
  const models::Dashboard home = Saved(Save(R"({"title":"Home","uid":"home"})"));
  // This list replaces the old one, so Edna also loses the Admin entry she got for creating the
  // folder.
  testkit::SetPermissions(graph, closed, {{.Role = roletype::RoleEditor, .Permission = PermissionType::View}});

  // Version 1 serves both moves: the refused one changes nothing, so the dashboard is still at
  // version 1 when the second is tried.
  const auto move = [&](int64_t folderID) {
    SaveDashboardDTO dto = Save(R"({"title":"Home","uid":"home","version":1})", {folderID});
    return service.SaveDashboard(ctx, dto, true);
  };
  EXPECT_FAILS(move(closed.Id), ErrAccessDeniedToSave);
  EXPECT_EQ(MUST(move(open.Id)).FolderId, open.Id);
  SaveDashboardDTO added = Save(R"({"title":"New"})", {closed.Id});
  EXPECT_FAILS(service.SaveDashboard(ctx, added, true), ErrAccessDeniedToSave);

  const user::SignedInUser viewer = console.Identity(console.NewUser("vera"));
  // The successful move raised the version to 2. Giving the current version and folder leaves
  // missing rights as the reason for the refusal.
  SaveDashboardDTO edited = Save(R"({"title":"Home","uid":"home","version":2})", {open.Id});
  edited.User = &viewer;
  EXPECT_FAILS(service.SaveDashboard(ctx, edited, true), ErrAccessDeniedToSave);
}

TEST_P(DashboardServiceTest, AProvisionedDashboardIsKeptFromPeople) {
  SaveDashboardDTO fromFile = Save(R"({"title":"Home","uid":"home"})");
  const int64_t id = MUST(provisioning.SaveProvisionedDashboard(ctx, fromFile, {.Name = "files"})).Id;

  // Builds a new DTO for each attempt. Overwrite is set so that the missing version does not cause
  // a conflict and only the provisioning rule can refuse.
  const auto change = [&] {
    SaveDashboardDTO dto = Save(R"({"title":"Changed","uid":"home"})");
    dto.Overwrite = true;
    return dto;
  };
  SaveDashboardDTO changed = change();
  EXPECT_FAILS(service.SaveDashboard(ctx, changed, false), ErrCannotSaveProvisionedDashboard);
  changed = change();
  EXPECT_FAILS(service.ImportDashboard(ctx, changed), ErrCannotSaveProvisionedDashboard);
  EXPECT_FAILS(service.DeleteDashboard(ctx, id, MainOrgID), ErrProvisionedDashboardCannotBeDeleted);
  // Here UI updates are allowed, so the change that was refused above goes through. The deletion
  // comes last because the other attempts need the row.
  EXPECT_EQ(Saved(change()).Title, "Changed");
  EXPECT_OK(provisioning.DeleteProvisionedDashboard(ctx, id, MainOrgID));
  EXPECT_FAILS(service.GetDashboard(ctx, {.Id = id}), ErrDashboardNotFound);
}

/// Finds one rule in each dashboard, unless its title is "bad".
class OneRule final : public alerting::DashAlertExtractor {
 public:
  // Only validation looks at the title, so a "bad" dashboard fails here and nowhere else in this
  // class.
  Result<> ValidateAlerts(const Context&, const alerting::DashAlertInfo& info) override {
    return info.Dash.Title == "bad" ? Result<>(errors::Of(alerting::ValidationError{"no query"})) : Result<>();
  }
  // Returns a rule whatever the title, so if a "bad" dashboard ends up without alert rows, that is
  // the service's doing. The dashboard id must be that of the saved row, since the test counts
  // rows by it.
  Result<std::vector<models::Alert>> GetAlerts(const Context&, const alerting::DashAlertInfo& info) override {
    return std::vector{models::Alert{
        .OrgId = info.OrgID, .DashboardId = info.Dash.Id, .PanelId = 1, .Name = info.Dash.Title, .Message = "m"}};
  }
};

TEST_P(DashboardServiceTest, LegacyAlertsFollowTheirDashboardWhereTheyAreOn) {
  // A copy, so that switching legacy alerting on does not affect the service in the graph.
  setting::Cfg cfg = *graph.Cfg;
  cfg.LegacyAlerting.Enabled = true;
  OneRule extractor;
  DashboardServiceImpl::Services services{.Cfg = cfg,
                                          .Clock = *graph.Clock,
                                          .Store = *graph.DashboardStore,
                                          .Guardians = *graph.Guardians,
                                          .FolderPermissions = *graph.FolderPermissions,
                                          .DashboardPermissions = *graph.DashboardPermissions,
                                          .Alerts = &extractor};
  DashboardServiceImpl withAlerts(services);
  const auto alertsOf = [&](int64_t dashboardID) {
    // Counts in the database itself. The cast is to a reference, so a store of another type would
    // throw instead of giving a wrong count.
    return sqlstore::testkit::CountRows(dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "alert", "dashboard_id = ?",
                                        {dashboardID});
  };
  SaveDashboardDTO good = Save(R"({"title":"good"})");
  EXPECT_EQ(alertsOf(MUST(withAlerts.SaveDashboard(ctx, good, true)).Id), 1);
  SaveDashboardDTO bad = Save(R"({"title":"bad"})");
  EXPECT_TRUE(withAlerts.SaveDashboard(ctx, bad, true).Err().As<alerting::ValidationError>());
  // The DTO that SaveDashboard has just refused is accepted as an import, with no alerts stored.
  EXPECT_EQ(alertsOf(MUST(withAlerts.ImportDashboard(ctx, bad)).Id), 0);

  // Has to exist before the next service is built, because the expected line is logged during
  // construction.
  const LogCapture log;
  // Changes only the local struct; `withAlerts` keeps the extractor in its own copy.
  services.Alerts = nullptr;
  DashboardServiceImpl withoutEngine(services);
  EXPECT_THAT(log.Lines(), ElementsAre(testing::HasSubstr("neither validates nor extracts its alerts")));
  bad = Save(R"({"title":"bad"})");
  // The import above already stored a dashboard with this title. Without an extractor nothing
  // validates it, so the save that failed before now succeeds.
  bad.Overwrite = true;
  EXPECT_OK(withoutEngine.SaveDashboard(ctx, bad, true));
}

}  // namespace
}  // namespace lumeris::dashboards::service
