#include "pkg/api/alerting/alerts.h"

#include "pkg/api/routing/route_register.h"
#include "pkg/server/testkit/both_accesses.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/alerting/engine.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/sqlstore/testkit/rows.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

class FakeAlerts final : public alerting::AlertStore, public alerting::AlertEngine {
 public:
  Result<models::Alert> GetAlertById(const Context&, int64_t id) override {
    const auto found = Stored.find(id);
    return found != Stored.end() ? Result<models::Alert>(found->second) : alerting::ErrAlertNotFound;
  }

  Result<std::vector<models::Alert>> GetAllAlertQueryHandler(const Context&) override { errors::Fail("not asked for"); }

  Result<models::Alert> SetAlertState(const Context&, const alerting::SetAlertStateCommand&) override {
    errors::Fail("not asked for");
  }

  Result<std::vector<models::AlertListItemDTO>> HandleAlertsQuery(const Context&,
                                                                  const alerting::GetAlertsQuery& query) override {
    Listed = query;
    TRY(Outcome());
    return std::vector<models::AlertListItemDTO>{{.Id = 1, .DashboardUid = "abc", .DashboardSlug = "home"}};
  }

  Result<std::vector<models::AlertStateInfoDTO>> GetAlertStatesForDashboard(
      const Context&, const alerting::GetAlertStatesForDashboardQuery& query) override {
    TRY(Outcome());
    return std::vector<models::AlertStateInfoDTO>{
        {.Id = query.OrgId, .DashboardId = query.DashboardId, .State = models::AlertStateOK}};
  }

  Result<int64_t> PauseAlert(const Context&, const alerting::PauseAlertCommand& command) override {
    TRY(Outcome());
    Stored.at(command.AlertIds.at(0)).State = command.Paused ? models::AlertStatePaused : models::AlertStateUnknown;
    return 1;
  }

  Result<int64_t> PauseAllAlerts(const Context&, bool) override {
    TRY(Outcome());
    return static_cast<int64_t>(Stored.size());
  }

  Result<alerting::EvalContext> AlertTest(const Context&, int64_t, const simplejson::Json&, int64_t panelID,
                                          const user::SignedInUser&) override {
    TRY(Outcome());
    alerting::EvalContext tested({.State = models::AlertStateAlerting}, Time::FromUnix(100), "", nullptr);
    tested.Firing = panelID == 7;
    tested.ConditionEvals = "true = true";
    tested.Error = errors::New("slow");
    tested.EvalMatches = {{null::FloatFrom(1.5), "cpu", {}}, {{}, "disk", {}}};
    tested.Logs = {{"asked", json::Value(3)}};
    tested.EndTime = tested.StartTime + 12345us;
    return tested;
  }

  std::map<int64_t, models::Alert> Stored;
  alerting::GetAlertsQuery Listed;
  std::optional<Error> Failure;

 private:
  Result<> Outcome() const { return Failure ? Result<>(*Failure) : Result<>(); }
};

class AlertsAPITest : public ::testing::Test {
 protected:
  explicit AlertsAPITest(bool isLegacyAlertingOn = true) {
    graph.Cfg->LegacyAlerting.Enabled = isLegacyAlertingOn;
    // Beside the real routes.
    graph.RouteRegister->Group("/api/double", [&](routing::RouteRegister& routes) { area.RegisterRoutes(routes); });
    admin = console.As(console.Admin());
  }

  int64_t AddDashboard(std::string_view title, std::string_view tag) {
    const Answer saved =
        admin.Post("/api/dashboards/db", text::Format(R"({"dashboard":{"title":"%s","tags":["%s"]}})", title, tag));
    EXPECT_THAT(saved, Answered(200));
    return saved.Json()["id"].AsInt64().value_or(0);
  }

  void Store(int64_t id, int64_t orgID, int64_t dashboardID) {
    alerts.Stored[id] = {.Id = id, .OrgId = orgID, .DashboardId = dashboardID, .State = models::AlertStateOK};
  }

  testkit::Console console;
  wiring::Graph& graph = console.Services();
  FakeAlerts alerts;
  const AlertsAPI area{{.Cfg = *graph.Cfg,
                        .Engine = alerts,
                        .Alerts = alerts,
                        .Search = *graph.DashboardSearch,
                        .Dashboards = *graph.Dashboards,
                        .Guardians = *graph.Guardians}};
  Caller admin{""};
};

TEST_F(AlertsAPITest, ListsThoseOfTheDashboardsThatAreAskedFor) {
  const int64_t rain = AddDashboard("rain", "weather");
  const int64_t wind = AddDashboard("wind", "weather");
  const std::pair<std::string, std::vector<int64_t>> cases[] = {
      {"", {}},
      {"?dashboardId=abc", {}},
      {text::Format("?dashboardId=abc&dashboardId=%d", wind), {wind}},
      {"?dashboardQuery=rain", {rain}},
      {"?dashboardTag=weather", {rain, wind}},
      {"?folderId=0&dashboardQuery=win", {wind}},
  };
  for (const auto& [query, dashboards] : cases) {
    alerts.Listed = {};
    EXPECT_THAT(admin.Get("/api/double/api/alerts/" + query), Answered(200, R"([{"id":1,"url":"/d/abc/home"}])"))
        << query;
    EXPECT_EQ(alerts.Listed.DashboardIDs, dashboards) << query;
  }
  admin.Get("/api/double/api/alerts?state=ok&state=paused&panelId=3&limit=4&query=cpu");
  EXPECT_THAT(alerts.Listed.State, ElementsAre("ok", "paused"));
  EXPECT_EQ(std::tie(alerts.Listed.OrgId, alerts.Listed.PanelId, alerts.Listed.Limit, alerts.Listed.Query),
            std::tuple(1, 3, 4, "cpu"));

  alerts.Failure = errors::New("out of reach");
  EXPECT_EQ(admin.Get("/api/double/api/alerts/?dashboardTag=none").Body, "[]");
  EXPECT_THAT(admin.Get("/api/double/api/alerts/"), Says(500, "List alerts failed"));
}

TEST_F(AlertsAPITest, ShowsAlertsAndStatesOfTheOrganisation) {
  Store(5, 1, 9);
  Store(6, 2, 9);
  EXPECT_THAT(admin.Get("/api/double/api/alerts/5"), Answered(200, R"({"Id":5,"DashboardId":9,"State":"ok"})"));
  EXPECT_THAT(admin.Get("/api/double/api/alerts/6"), Says(403, "You are not allowed to edit/view alert"));
  EXPECT_THAT(admin.Get("/api/double/api/alerts/7"), Says(404, "Alert not found"));
  EXPECT_THAT(admin.Get("/api/double/api/alerts/x"), Says(400, "alertId is invalid"));
  const std::string states = "/api/double/api/alerts/states-for-dashboard";
  EXPECT_THAT(admin.Get(states + "?dashboardId=9"), Answered(200, R"([{"id":1,"dashboardId":9,"state":"ok"}])"));
  EXPECT_THAT(admin.Get(states + "?dashboardId=x"), Says(400, "Missing query parameter dashboardId"));
  alerts.Failure = errors::New("out of reach");
  EXPECT_THAT(admin.Get(states + "?dashboardId=9"), Says(500, "Failed to fetch alert states"));
}

TEST_F(AlertsAPITest, TestsTheAlertOfAPanel) {
  const std::string path = "/api/double/api/alerts/test";
  const std::string body = R"({"dashboard":{"id":3},"panelId":7})";
  EXPECT_EQ(admin.Post(path, body).Body,
            R"({"firing":true,"state":"alerting","conditionEvals":"true = true","timeMs":"12.345ms","error":"slow",)"
            R"("matches":[{"metric":"cpu","value":1.5},{"metric":"disk","value":null}],)"
            R"("logs":[{"message":"asked","data":3}]})");
  for (const char* unsaved :
       {R"({"dashboard":{"title":"x"},"panelId":7})", R"({"dashboard":{"id":"3"},"panelId":7})"}) {
    EXPECT_THAT(admin.Post(path, unsaved),
                Says(400, "The dashboard needs to be saved at least once before you can test an alert rule"));
  }
  EXPECT_THAT(admin.Post(path, R"({"dashboard":{"id":3},"panelId":0})"), Says(400, "bad request data"));
  const std::tuple<Error, int, const char*> failures[] = {
      {errors::Of(alerting::ValidationError{"no query"}), 422, "alert validation error: no query"},
      {datasources::DataSourceAccessDeniedError, 403, "Access denied to datasource"},
      {errors::New("could not find alert with panel ID 7"), 500, "Failed to test rule"},
  };
  for (const auto& [failure, status, message] : failures) {
    alerts.Failure = failure;
    EXPECT_THAT(admin.Post(path, body), Says(status, message));
  }
}

TEST_F(AlertsAPITest, PausesWhatTheCallerMayEdit) {
  const int64_t dashboard = AddDashboard("rain", "weather");
  Store(5, 1, dashboard);
  Store(6, 2, dashboard);
  Store(8, 1, 999);
  const std::tuple<const char*, const char*, const char*> steps[] = {
      {"false", "un-paused", "Alert is already un-paused"},
      {"true", "paused", "Alert paused"},
      {"true", "paused", "Alert is already paused"},
      {"false", "unknown", "Alert un-paused"},
  };
  for (const auto& [paused, state, message] : steps) {
    EXPECT_EQ(admin.Post("/api/double/api/alerts/5/pause", text::Format(R"({"paused":%s})", paused)).Body,
              text::Format(R"({"alertId":5,"message":%q,"state":%q})", message, state));
  }
  const std::string pause = R"({"paused":true})";
  EXPECT_THAT(admin.Post("/api/double/api/alerts/6/pause", pause), Says(500, "Get Alert failed"));
  EXPECT_EQ(alerts.Stored[6].State, models::AlertStateOK);
  EXPECT_THAT(admin.Post("/api/double/api/alerts/7/pause", pause), Says(500, "Get Alert failed"));
  EXPECT_THAT(admin.Post("/api/double/api/alerts/8/pause", pause),
              Says(500, "Error while checking permissions for Alert"));
  EXPECT_THAT(admin.Post("/api/double/api/alerts/x/pause", pause), Says(400, "alertId is invalid"));
  EXPECT_THAT(console.As(console.NewUser("vera")).Post("/api/double/api/alerts/5/pause", pause), Answered(403));

  const std::string all = "/api/double/api/admin/pause-all-alerts";
  EXPECT_EQ(admin.Post(all, pause).Body, R"({"alertsAffected":3,"message":"alerts paused","state":"paused"})");
  EXPECT_EQ(admin.Post(all, "{}").Body, R"({"alertsAffected":3,"message":"alerts un paused","state":"pending"})");
  EXPECT_THAT(console.As(console.NewUser("ada", "Admin")).Post(all, pause), Answered(403));
  alerts.Failure = errors::New("out of reach");
  EXPECT_THAT(admin.Post("/api/double/api/alerts/5/pause", pause), Says(500, "Internal Server Error"));
  EXPECT_THAT(admin.Post(all, pause), Says(500, "Failed to pause alerts"));
}

class WithoutLegacyAlerting : public AlertsAPITest {
 protected:
  WithoutLegacyAlerting() : AlertsAPITest(false) {}
};

TEST_F(WithoutLegacyAlerting, NothingIsPaused) {
  for (const char* path : {"/api/double/api/alerts/5/pause", "/api/double/api/admin/pause-all-alerts"}) {
    EXPECT_THAT(admin.Post(path, "{"), Says(400, "legacy alerting is disabled, so this call has no effect."));
  }
}

class StoredAlertsTest : public testkit::BothAccessesTest {};
WITH_AND_WITHOUT_ACCESS_CONTROL(StoredAlertsTest);

TEST_P(StoredAlertsTest, AreForWhoeverMaySeeTheirDashboard) {
  Caller admin = console.As(console.Admin());
  Caller viewer = console.As(console.NewUser("vera"));
  EXPECT_THAT(admin.Post("/api/folders", R"({"title":"Closed","uid":"closed"})"), Answered(200));
  EXPECT_THAT(admin.Post("/api/folders/closed/permissions", R"({"items":[]})"), Answered(200));
  const auto add = [&](int64_t id, int64_t dashboardID) {
    sqlstore::testkit::InsertRow(
        dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "alert",
        {{"id", id}, {"org_id", 1}, {"dashboard_id", dashboardID}, {"settings", "{}"}, {"eval_data", "{}"}});
  };
  for (const auto& [id, folder] : {std::pair(1, ""), std::pair(2, "closed")}) {
    const Answer saved = admin.Post(
        "/api/dashboards/db", text::Format(R"({"folderUid":%q,"dashboard":{"title":"Dashboard %d"}})", folder, id));
    add(id, saved.Json()["id"].AsInt64().value_or(0));
  }
  add(3, 999);
  EXPECT_THAT(viewer.Get("/api/alerts/1"), Answered(200, R"({"Id":1})"));
  EXPECT_THAT(viewer.Get("/api/alerts/2"), Says(403, "You are not allowed to edit/view alert"));
  EXPECT_THAT(viewer.Get("/api/alerts/3"), Answered(200, R"({"Id":3})"));
  EXPECT_THAT(admin.Get("/api/alerts/2"), Answered(200, R"({"Id":2})"));
}

}  // namespace
}  // namespace lumeris::api
