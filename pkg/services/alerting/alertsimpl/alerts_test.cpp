/*
 * Checks the alert store through its public interface: what a listing shows, how a state changes,
 * and what pausing does. The fixture inserts the same dashboards and alerts before a test, so ids
 * and names are known, and most results are joined into one string and compared with a literal.
 * Time comes from the fixture's clock, which a test moves forward by hand to tell a new timestamp
 * from an old one.
 */
#include "pkg/services/alerting/alertsimpl/alerts.h"

#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::alerting {
namespace {

using models::Alert;
using sqlstore::testkit::InsertRow;

/// The dashboard "one" has the alerts 1 and 2, the dashboard "two" has 3. The dashboard of 4 is gone.
class AlertStoreTest : public sqlstore::testkit::AccountsTest {
 protected:
  // Dashboard 30 and alert 5 belong to organisation 2, so a query that forgets the organisation
  // shows up as an extra name. Alert 4 points to dashboard 99, which is not inserted.
  AlertStoreTest() {
    InsertRow(store, "dashboard", {{"id", 10}, {"org_id", 1}, {"uid", "one"}, {"slug", "first"}});
    InsertRow(store, "dashboard", {{"id", 20}, {"org_id", 1}, {"uid", "two"}, {"slug", "second"}});
    InsertRow(store, "dashboard", {{"id", 30}, {"org_id", 2}, {"uid", "theirs"}, {"slug", "theirs"}});
    Add(1, 10, 1, "a cpu", "paused");
    Add(2, 10, 2, "b disk", "alerting");
    Add(3, 20, 1, "c CPU", "ok");
    Add(4, 99, 1, "d lost", "ok");
    Add(5, 30, 1, "e theirs", "ok", 2);
  }

  // The execution error is a single blank, not an empty string. Listings are expected to turn it
  // into an empty one, while reading a single alert gives the blank back.
  void Add(int64_t id, int64_t dashboardID, int64_t panelID, std::string_view name, std::string_view state,
           int64_t orgID = 1) {
    InsertRow(store, "alert",
              {{"id", id},
               {"org_id", orgID},
               {"dashboard_id", dashboardID},
               {"panel_id", panelID},
               {"name", name},
               {"state", state},
               {"settings", "{}"},
               {"execution_error", " "}});
  }

  /// The names of what the list has for the user.
  std::string Listed(const user::SignedInUser& user, GetAlertsQuery query) {
    // Fills in organisation and user from the same person, so a case states just its filter.
    query.OrgId = user.OrgID;
    query.User = &user;
    return text::Join(MUST(alerts->HandleAlertsQuery(ctx, query)), ", ", [](const auto& alert) { return alert.Name; });
  }

  // Covers both organisations. The expected strings rely on the order of ids: the first word is
  // alert 1, the last is alert 5.
  std::string States() {
    return text::Join(MUST(alerts->GetAllAlertQueryHandler(ctx)), " ",
                      [](const Alert& alert) { return alert.State.String(); });
  }

  const user::SignedInUser admin{.UserID = AdminID, .OrgID = 1, .OrgRole = roletype::RoleAdmin};
  const std::unique_ptr<AlertStore> alerts = ProvideAlertStore(store, around.Cfg, around.Clock);
};
ON_ALL_DATABASES(AlertStoreTest);

TEST_P(AlertStoreTest, ListsWhatAUserMaySee) {
  // "all" switches the state filter off, even next to "ok". Several states are alternatives:
  // "alerting" or "not_paused" keeps alerts 2 and 3. Asking for dashboard 99 does not bring back
  // alert 4. The query ignores case, so " cpu" finds "c CPU" too, and quotes are matched as plain
  // text, so the last case is an empty list and not an SQL error.
  const std::pair<GetAlertsQuery, std::string> cases[] = {
      {{}, "a cpu, b disk, c CPU"},
      {{.State = {"all", "ok"}}, "a cpu, b disk, c CPU"},
      {{.State = {"not_ok"}}, "a cpu, b disk"},
      {{.State = {"alerting", "not_paused"}}, "b disk, c CPU"},
      {{.DashboardIDs = {10, 99}}, "a cpu, b disk"},
      {{.PanelId = 1}, "a cpu, c CPU"},
      {{.Limit = 2}, "a cpu, b disk"},
      {{.Query = " "}, "a cpu, b disk, c CPU"},
      {{.Query = " cpu"}, "a cpu, c CPU"},
      {{.State = {"' OR 1=1 --"}, .Query = "'"}, ""},
  };
  for (const auto& [query, names] : cases) {
    EXPECT_EQ(Listed(admin, query), names);
  }
  // May read dashboard "two" alone, hence sees alert 3 and neither 1 nor 2.
  const user::SignedInUser reader = Holder({{std::string(dashboards::ActionDashboardsRead), {"dashboards:uid:two"}}});
  EXPECT_EQ(Listed(reader, {}), "c CPU");

  const models::AlertListItemDTO item = MUST(alerts->HandleAlertsQuery(ctx, {.OrgId = 1, .User = &reader})).at(0);
  // Both values come from the dashboard's row, as the alert's row has just the dashboard id.
  EXPECT_EQ(item.DashboardUid + " " + item.DashboardSlug, "two second");
  EXPECT_EQ(item.ExecutionError, "");

  const auto states = MUST(alerts->GetAlertStatesForDashboard(ctx, {.OrgId = 1, .DashboardId = 20}));
  EXPECT_THAT(sqlstore::testkit::Pluck(states, &models::AlertStateInfoDTO::Id), testing::ElementsAre(3));
  // Dashboard 20 is in organisation 1. Asking for it from organisation 2 gives an empty list, not
  // an error.
  EXPECT_THAT(MUST(alerts->GetAlertStatesForDashboard(ctx, {.OrgId = 2, .DashboardId = 20})), testing::IsEmpty());
}

TEST_P(AlertStoreTest, KeepsTheLastChangeOfAState) {
  around.Clock.Advance(1h);
  const simplejson::Json data = MUST(simplejson::NewJson(R"({"error":"timeout"})"));
  // Alert 3 starts as "ok", so this is a real change and the counter goes from 0 to 1.
  const Alert failed = MUST(alerts->SetAlertState(ctx, {3, models::AlertStateAlerting, "no answer", data}));
  EXPECT_EQ(failed.StateChanges, 1);
  EXPECT_EQ(failed.NewStateDate, around.Clock.Now());
  EXPECT_EQ(MUST(alerts->GetAlertById(ctx, 3)).ExecutionError, "no answer");

  // Given neither an error nor data: the error falls back to the blank, but the data of the
  // earlier change stays.
  MUST(alerts->SetAlertState(ctx, {.AlertId = 3, .State = models::AlertStateOK}));
  const Alert recovered = MUST(alerts->GetAlertById(ctx, 3));
  EXPECT_EQ(recovered.State, models::AlertStateOK);
  EXPECT_EQ(recovered.StateChanges, 2);
  EXPECT_EQ(recovered.ExecutionError, " ");
  EXPECT_EQ(recovered.EvalData, data);
  EXPECT_EQ(recovered.Name, "c CPU");

  EXPECT_FAILS(alerts->SetAlertState(ctx, {.AlertId = 3, .State = models::AlertStateOK}), models::ErrRequiresNewState);
  // The state asked for is also the one it has, yet the error is the one for paused alerts: that
  // check comes before the one for a new state.
  EXPECT_FAILS(alerts->SetAlertState(ctx, {.AlertId = 1, .State = models::AlertStatePaused}),
               models::ErrCannotChangeStateOnPausedAlert);
  EXPECT_FAILS(alerts->SetAlertState(ctx, {.AlertId = 99, .State = models::AlertStateOK}), ErrAlertNotFound);
  EXPECT_FAILS(alerts->GetAlertById(ctx, 99), ErrAlertNotFound);
}

TEST_P(AlertStoreTest, ChangesAStateForOneOfTheServersThatSeeIt) {
  const auto change = [&](const Context& ctx) {
    return alerts->SetAlertState(ctx, {.AlertId = 3, .State = models::AlertStateAlerting}).Status();
  };
  // Both calls want the same change. The loser must see the winner's state and be refused, so the
  // counter ends at 1, not 2.
  EXPECT_FAILS(Race(change, [&] { return change(ctx); }), models::ErrRequiresNewState);
  EXPECT_EQ(MUST(alerts->GetAlertById(ctx, 3)).StateChanges, 1);
}

TEST_P(AlertStoreTest, PausesAndResumes) {
  EXPECT_EQ(MUST(alerts->PauseAlert(ctx, {.AlertIds = {2, 3}, .Paused = true})), 2);
  EXPECT_EQ(States(), "paused paused paused ok ok");
  // Paused is false when left out, so this resumes. The alert becomes "unknown", not the "ok" it
  // had before the pause.
  EXPECT_EQ(MUST(alerts->PauseAlert(ctx, {.AlertIds = {3}})), 1);
  EXPECT_EQ(States(), "paused paused unknown ok ok");
  EXPECT_FAILS(alerts->PauseAlert(ctx, {.Paused = true}), "command contains no alertids");
  around.Clock.Advance(1h);
  // Counts the alerts of both organisations, including 1 and 2, which were paused already.
  EXPECT_EQ(MUST(alerts->PauseAllAlerts(ctx, true)), 5);
  EXPECT_EQ(States(), "paused paused paused paused paused");
  EXPECT_EQ(MUST(alerts->GetAlertById(ctx, 5)).NewStateDate, around.Clock.Now());
}

}  // namespace
}  // namespace lumeris::alerting
