// What the dashboard routes do with library panels, provisioned files, the schema, public views and live messages.

#include "base/text/strings.h"
#include "pkg/api/dashboards/dashboards.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/coremodel/dashboard_schema.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/services/libraryelements/testkit/idle.h"
#include "pkg/services/librarypanels/librarypanels.h"
#include "pkg/services/live/dashboard_activity.h"
#include "pkg/services/provisioning/dashboard_readers.h"
#include "pkg/services/publicdashboards/publicdashboards.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Answered;
using testkit::Caller;
using testkit::MainOrgID;

// The fake returns this in two places with opposite effects: a refused disconnect must not stop a
// delete, while a refused validation must stop the save.
constexpr errors::Named ErrRefused{"refused"};

/// Fakes all of these services, and notes what it is told.
class Neighbours : public librarypanels::Service,
                   public libraryelements::testkit::IdleElements,
                   public publicdashboards::Service,
                   public provisioning::DashboardReaders,
                   public live::DashboardActivityChannel,
                   public coremodel::DashboardSchema {
 public:
  // Loading and cleaning leave different marks in the model, so a test can tell which of them
  // touched it last.
  Result<> LoadLibraryPanelsForDashboard(const Context&, models::Dashboard& dashboard) override {
    dashboard.Data.Set("panels", "loaded");
    return {};
  }
  Result<> CleanLibraryPanelsForDashboard(models::Dashboard& dashboard) override {
    dashboard.Data.Set("panels", "clean");
    return {};
  }
  Result<> ConnectLibraryPanelsForDashboard(const Context&, const user::SignedInUser&,
                                            const models::Dashboard& dashboard) override {
    // Records the panels as they are at this moment; "clean" proves that the cleaning came before
    // the connecting.
    Notes.push_back(text::Format("connected %s, %s", dashboard.Uid, dashboard.Data.Get("panels").MustString()));
    return {};
  }
  Result<> ImportLibraryPanelsForDashboard(const Context&, const user::SignedInUser&, const simplejson::Json&,
                                           const models::Dashboard&) override {
    errors::Fail("not asked for");
  }

  Result<> DisconnectElementsFromDashboard(const Context&, int64_t) override {
    // The note is taken before the refusal, so a test can see that the call was made although it
    // failed.
    Notes.emplace_back("disconnected");
    return ErrRefused;
  }

  // Calls the hook without looking whether there is one, unlike PublicDashboardEnabled. A test
  // that deletes a folder must set Meanwhile first, since calling an empty std::function throws.
  Result<> DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser&, std::string_view) override {
    return Meanwhile(ctx);
  }

  // Runs the hook in the middle of a read and passes its error on. After that the answer depends
  // on the arguments alone: true for "sales" in the main organisation, false otherwise.
  Result<bool> PublicDashboardEnabled(const Context& ctx, int64_t orgID, std::string_view uid) override {
    if (Meanwhile) {
      TRY(Meanwhile(ctx));
    }
    return orgID == MainOrgID && uid == "sales";
  }

  // The tests name their readers "open" and "closed", and this comparison is what makes the first
  // one permit changes.
  bool GetAllowUIUpdatesFromConfig(std::string_view name) const override { return name == "open"; }
  // Provisioned test files have the external id /etc/dashboards/eu/a.json, so relative to this
  // path the metadata shows eu/a.json.
  std::string GetDashboardProvisionerResolvedPath(std::string_view) const override { return "/etc/dashboards"; }

  Result<> DashboardDeleted(int64_t, const user::UserDisplayDTO& user, std::string_view uid) override {
    Notes.push_back(text::Format("%s deleted %s", user.Login, uid));
    return {};
  }
  Result<> DashboardSaved(int64_t, const user::UserDisplayDTO& user, std::string_view message,
                          const models::Dashboard& dashboard, const std::optional<Error>& error) override {
    // With an empty message and an error this gives "admin saved a: , in vain", the odd comma
    // included.
    Notes.push_back(text::Format("%s saved %s: %s%s", user.Login, dashboard.Uid, message, error ? ", in vain" : ""));
    return {};
  }
  bool HasGitOpsObserver(int64_t) override { return IsObserved; }

  // Judges by the title alone. A model called "Odd" that is saved nevertheless therefore shows
  // that the route didn't ask for validation.
  Result<> Validate(const simplejson::Json& model) const override {
    return model.Get("title").MustString() == "Odd" ? Result<>(ErrRefused) : Result<>();
  }

  // Empties the list while handing it over, so a check sees just what was noted since the last
  // call.
  std::vector<std::string> TakeNotes() { return std::exchange(Notes, {}); }

  std::vector<std::string> Notes;
  bool IsObserved = false;
  std::function<Result<>(const Context&)> Meanwhile;  ///< What happens while a dashboard is read, or a folder deleted.
};

// Puts a second set of dashboard routes, wired to the fakes, beside the console's own. The members
// are built in the order of their declaration and refer to earlier ones: graph comes from console,
// saving uses graph and neighbours, and api uses saving. Moving one above what it refers to would
// hand out an object that isn't built yet.
class DashboardNeighboursTest : public ::testing::Test {
 protected:
  /// Routes have to be there before the server starts.
  Caller Serve() {
    // The prefix keeps these routes apart from the console's own: /api/dashboards/db becomes
    // /full/api/dashboards/db here, and a test may call either.
    graph.RouteRegister->Group("/full", [&](routing::RouteRegister& routes) { api.RegisterRoutes(routes); });
    return console.As(console.Admin());
  }

  // Both arguments go into the body as raw JSON. The rest follows the model inside the outer
  // object, so it has to start with a comma, as in ,"isFolder":true.
  testkit::Answer Save(std::string_view model, std::string_view rest = "") {
    return admin.Post("/full/api/dashboards/db", text::Format(R"({"dashboard":%s%s})", model, rest));
  }

  /// Makes a new dashboard that comes from a file of that reader.
  void Provision(std::string_view uid, std::string_view reader) {
    // A named variable, because the save command below holds a pointer to it until the call
    // returns.
    const user::SignedInUser user = console.Identity(console.Admin());
    dashboards::SaveDashboardDTO save{.OrgId = MainOrgID, .User = &user, .Dashboard = models::NewDashboard(uid)};
    save.Dashboard.SetUid(uid);
    MUST(graph.DashboardProvisioning->SaveProvisionedDashboard(
        {}, save, {.Name = std::string(reader), .ExternalId = "/etc/dashboards/eu/a.json"}));
  }

  testkit::Console console;
  wiring::Graph& graph = console.Services();
  Neighbours neighbours;
  const testkit::Toggles toggles{featuremgmt::FlagPublicDashboards, featuremgmt::FlagValidateDashboardsOnSave};
  const DashboardSaving saving{{.Cfg = *graph.Cfg,
                                .Metrics = *graph.Metrics,
                                .AccessService = *graph.AccessService,
                                .Plugins = *graph.PluginStore,
                                .Quotas = *graph.Quotas,
                                .Dashboards = *graph.Dashboards,
                                .ProvisionedDashboards = *graph.DashboardProvisioning,
                                .Provisioning = neighbours,
                                .LibraryPanels = &neighbours,
                                .Live = &neighbours}};
  // The schema and the feature toggles go to the API and not to DashboardSaving, so validation is
  // done before PostDashboard is called.
  const DashboardAPI api{{.Cfg = *graph.Cfg,
                          .DB = *graph.SQLStore,
                          .Features = toggles,
                          .Metrics = *graph.Metrics,
                          .AccessControl = *graph.AccessControl,
                          .Guardians = *graph.Guardians,
                          .Dashboards = *graph.Dashboards,
                          .ProvisionedDashboards = *graph.DashboardProvisioning,
                          .Stars = *graph.Stars,
                          .Users = *graph.Users,
                          .Preferences = *graph.Preferences,
                          .Saving = saving,
                          .Provisioning = neighbours,
                          .Schema = neighbours,
                          .LibraryPanels = &neighbours,
                          .LibraryElements = &neighbours,
                          .PublicDashboards = &neighbours,
                          .Live = &neighbours}};
  // Stays the last member, because its initialiser runs Serve, which uses console, graph and api.
  Caller admin = Serve();
};

TEST_F(DashboardNeighboursTest, TakePartInSavingReadingAndDeleting) {
  EXPECT_THAT(Save(R"({"uid":"sales","title":"Sales"})", R"(,"message":"First")"), Answered(200));
  // The notes follow the order in PostDashboard: the panels are cleaned, then connected before the
  // commit, and the live channel hears of it once the save is over.
  EXPECT_THAT(neighbours.TakeNotes(), ElementsAre("connected sales, clean", "admin saved sales: First"));
  // The stored panels say "clean"; reading replaces them with "loaded" in the answer.
  EXPECT_THAT(admin.Get("/full/api/dashboards/uid/sales"),
              Answered(200, R"({"meta":{"publicDashboardEnabled":true},"dashboard":{"panels":"loaded"}})"));
  EXPECT_THAT(admin.Delete("/full/api/dashboards/uid/sales"), Answered(200));
  // The fake refused to disconnect the elements, yet the delete was answered with 200 and
  // announced.
  EXPECT_THAT(neighbours.TakeNotes(), ElementsAre("disconnected", "admin deleted sales"));
}

TEST_F(DashboardNeighboursTest, WhoComesSecondToDeleteFindsNothing) {
  const testkit::Answer saved = Save(R"({"uid":"folder","title":"Folder"})", R"(,"isFolder":true)");
  const int64_t id = saved.Json()["id"].AsInt64().value();
  // The route clears the folder's library elements before it deletes the folder itself. The hook
  // uses that moment to delete the folder, so the route's own delete comes second and must answer
  // 404 instead of success.
  neighbours.Meanwhile = [&](const Context& ctx) { return graph.Dashboards->DeleteDashboard(ctx, id, MainOrgID); };
  EXPECT_THAT(admin.Delete("/full/api/dashboards/uid/folder"), Answered(404, R"({"message":"Dashboard not found"})"));
}

TEST_F(DashboardNeighboursTest, WhoReadsWhatIsBeingDeletedFindsNothing) {
  const int64_t id = Save(R"({"uid":"sales","title":"Sales"})").Json()["id"].AsInt64().value();
  // Here PublicDashboardEnabled runs the hook. The deletion itself succeeds, so the 404 comes from
  // a later step of the read that misses the dashboard, and not from an error of the fake.
  neighbours.Meanwhile = [&](const Context& ctx) { return graph.Dashboards->DeleteDashboard(ctx, id, MainOrgID); };
  EXPECT_THAT(admin.Get("/full/api/dashboards/uid/sales"), Answered(404, R"({"message":"Dashboard not found"})"));
}

TEST_F(DashboardNeighboursTest, AModelOfTheSchemasTimeHasToFitIt) {
  // Besides 36, a fraction, a string and a missing version lead to the check as well, so a
  // malformed version is no way round the schema. The whole number 35 at the end is older and
  // skips it, which is why the same title is saved there.
  for (const char* version :
       {R"("schemaVersion":36)", R"("schemaVersion":35.5)", R"("schemaVersion":"x")", R"("x":1)"}) {
    EXPECT_THAT(Save(text::Format(R"({"title":"Odd",%s})", version)),
                Answered(400, R"({"message":"invalid dashboard json"})"))
        << version;
  }
  // The refusals came before the saving began, so neither the library panels nor the live channel
  // heard of these models.
  EXPECT_THAT(neighbours.TakeNotes(), IsEmpty());
  EXPECT_THAT(Save(R"({"title":"Odd","schemaVersion":35})"), Answered(200));
}

TEST_F(DashboardNeighboursTest, AFailedSaveIsPendingWhileARepositoryTakesIt) {
  ASSERT_THAT(Save(R"({"uid":"a","title":"A"})"), Answered(200));
  // Drops the notes of the first save, so that the next check sees the stale one alone.
  neighbours.TakeNotes();
  // The first save didn't store version 7, so without the overwrite flag this is a version
  // conflict whenever it is sent.
  const std::string stale = R"({"uid":"a","title":"A","version":7})";
  EXPECT_THAT(Save(stale), Answered(412));
  EXPECT_THAT(neighbours.TakeNotes(), ElementsAre("admin saved a: , in vain"));
  // The save fails exactly as before. What turns 412 into 202 is that the broadcast succeeded and
  // somebody now observes the organisation.
  neighbours.IsObserved = true;
  EXPECT_THAT(Save(stale), Answered(202, R"({"status":"pending"})"));
}

TEST_F(DashboardNeighboursTest, TheReaderOfAFileDecidesWhetherItsDashboardChangesHere) {
  Provision("a", "open");
  Provision("b", "closed");
  // Dashboard "a" appears twice on purpose. Under /full its reader allows changes, so it is shown
  // as not provisioned and the save gets 200; under the console's own routes the same stored file
  // makes it provisioned and the save gets 400.
  const struct {
    const char* path;
    const char* uid;
    const char* meta;
    int status;
  } cases[] = {
      {"/full", "a", R"({"meta":{"provisioned":false,"provisionedExternalId":"eu/a.json"}})", 200},
      {"/full", "b", R"({"meta":{"provisioned":true,"provisionedExternalId":"eu/a.json"}})", 400},
      // Without provisioning every reader is unknown.
      {"", "a", R"({"meta":{"provisioned":true,"provisionedExternalId":""}})", 400},
  };
  for (const auto& [path, uid, meta, status] : cases) {
    const std::string root = text::Concat(path, "/api/dashboards");
    EXPECT_THAT(admin.Get(text::Concat(root, "/uid/", uid)), Answered(200, meta)) << root << uid;
    // The overwrite flag rules out a version conflict, so a 400 has to come from the provisioning.
    const std::string body = text::Format(R"({"dashboard":{"uid":%q,"title":"New"},"overwrite":true})", uid);
    EXPECT_THAT(admin.Post(root + "/db", body).Status, status) << root << uid;
  }
  // Without an id or uid AllowsUIUpdates finds no file and returns false. The save then meets the
  // provisioned "b" by its name and refuses to replace it, despite the overwrite flag.
  EXPECT_THAT(Save(R"({"title":"b"})", R"(,"overwrite":true)"), Answered(400)) << "It has the name alone.";
  neighbours.TakeNotes();
  // An open reader permits changes but not deletion. The refusal comes before the library elements
  // are disconnected, so there are no notes.
  EXPECT_THAT(admin.Delete("/full/api/dashboards/uid/a"),
              Answered(400, R"({"message":"provisioned dashboard cannot be deleted"})"));
  EXPECT_THAT(neighbours.TakeNotes(), IsEmpty());
}

}  // namespace
}  // namespace lumeris::api
