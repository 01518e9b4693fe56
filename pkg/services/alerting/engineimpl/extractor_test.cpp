/*
 * Runs the extractor on dashboards written as JSON text and compares the alerts, log entries or
 * errors that come out. `Panel` writes a panel whose alert queries refId A, `Dashboard` parses the
 * text into a model, and `Extract` hands that to `GetAlerts` for organisation 1. What exists
 * besides the dashboard, such as data sources and channels, comes from the testkit's `Extraction`.
 * GoogleTest builds the fixture anew for each test, so a test may replace `ctx` without touching
 * the others.
 */
#include "pkg/services/alerting/engineimpl/extractor.h"

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/dashboard.h"
#include "pkg/services/alerting/testkit/extraction.h"
#include "pkg/services/alerting/validation_error.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::alerting {
namespace {

using testing::HasSubstr;

class ExtractorTest : public ::testing::Test {
 protected:
  Result<std::vector<models::Alert>> Extract(std::string_view dashboard, int64_t id = 3) {
    return extractor.GetAlerts(ctx, {user, Dashboard(dashboard, id), 1});
  }

  static models::Dashboard Dashboard(std::string_view text, int64_t id) {
    return {.Id = id, .Data = simplejson::Json(MUST(json::Unmarshal<json::Value>(text)))};
  }

  // `rest` stands before the alert and must be complete JSON members without a trailing comma.
  // `alert` goes inside the alert object and must be empty or end in a comma. The id is pasted in
  // twice, as raw JSON and into the name, so "7" gives an alert named a7.
  static std::string Panel(std::string_view id, std::string_view rest, std::string_view alert = "") {
    return text::Format(R"({"id":%s,%s,"alert":{"name":"a%s","frequency":"10s",%s"conditions":[{"type":"query",)"
                        R"("query":{"params":["A","5m","now"]},"evaluator":{"type":"no_value"}}]}})",
                        id, rest, id, alert);
  }

  Context ctx;
  const user::SignedInUser user;
  testkit::Extraction around;
  // Refers into `around`, which therefore has to be declared first.
  DashAlertExtractorService& extractor = around.Extractor;
};

TEST_F(ExtractorTest, FindsTheAlertsOfAllPanels) {
  // B comes first so that a query for A must be matched by refId and not by position.
  const std::string targets = R"("targets":[{"refId":"B"},{"refId":"A"}])";
  const std::string one = Panel("1", targets);
  const std::string two = Panel("2", targets);
  // Order counts. The panels inside a collapsed one come before its next sibling, hence a2 before
  // a1, and its own empty alert yields nothing. Where there are rows, the top-level panels are
  // ignored. An alert whose "enabled" is false or not a boolean is passed over before its missing
  // frequency could be an error.
  const std::pair<std::string, std::vector<std::string>> cases[] = {
      {R"({"title":"none"})", {}},
      {R"({"panels":[{"id":5}]})", {}},
      {R"({"panels":[)" + one + "," + two + "]}", {"a1", "a2"}},
      {R"({"panels":[{"collapsed":true,"alert":{},"panels":[)" + two + "]}," + one + "]}", {"a2", "a1"}},
      {R"({"rows":[{"panels":[)" + one + R"(]}],"panels":[)" + two + "]}", {"a1"}},
      {R"({"panels":[{"id":1,"alert":{"enabled":false}},{"id":2,"alert":{"enabled":"yes"}}]})", {}},
  };
  for (const auto& [dashboard, names] : cases) {
    std::vector<std::string> found;
    for (const models::Alert& alert : MUST(Extract(dashboard))) {
      found.push_back(alert.Name);
    }
    EXPECT_EQ(found, names) << dashboard;
  }
}

TEST_F(ExtractorTest, CompletesACopy) {
  // The target's own data source goes before the panel's: uid 5 beats the panel's 4. A target that
  // has the "datasource" key without a uid, or with null, gets 1 as if nothing were named, and not
  // the panel's 4.
  const std::pair<const char*, int64_t> dataSourcesByPanel[] = {
      {R"("targets":[{"refId":"A"}])", 1},
      {R"("datasource":"4","targets":[{"refId":"A"}])", 4},
      {R"("datasource":"4","targets":[{"refId":"A","datasource":{"uid":"5"}}])", 5},
      {R"("datasource":"4","targets":[{"refId":"A","datasource":{"type":"graphite"}}])", 1},
      {R"("datasource":"4","targets":[{"refId":"A","datasource":null}])", 1},
  };
  for (const auto& [panel, id] : dataSourcesByPanel) {
    const auto alerts = MUST(Extract(R"({"panels":[)" + Panel("1", panel) + "]}"));
    EXPECT_EQ(alerts.at(0).Settings.Get("conditions").GetIndex(0).GetPath({"query", "datasourceId"}).MustInt64(), id)
        << panel;
  }

  const models::Dashboard dashboard = Dashboard(
      R"({"panels":[)" +
          Panel("7", R"("interval":"30s","targets":[{"refId":"A","expr":"up"}])", R"("for":"5m","message":"m",)") +
          "]}",
      3);
  // Extraction adds members such as "datasourceId" and "model" to the alert's query. Comparing the
  // encoded text before and after shows that they don't end up in the caller's dashboard.
  const std::string before = MUST(dashboard.Data.Encode());
  const models::Alert alert = MUST(extractor.GetAlerts(ctx, {user, dashboard, 1})).at(0);
  EXPECT_EQ(MUST(dashboard.Data.Encode()), before);
  // The frequency is in seconds, so "10s" becomes 10, while "for" is a duration.
  EXPECT_EQ(std::tuple(alert.OrgId, alert.DashboardId, alert.PanelId, alert.Frequency, alert.For, alert.Message),
            std::tuple(1, 3, 7, 10, 5min, "m"));
  // The panel's interval is copied into the target's model. The text to find depends on the keys
  // being encoded in alphabetical order.
  EXPECT_THAT(MUST(alert.Settings.Encode()), HasSubstr(R"("model":{"expr":"up","interval":"30s","refId":"A"})"));
}

TEST_F(ExtractorTest, WarnsOfMissingChannelsOnceAnAlertIsStored) {
  const lumeris::testkit::LogCapture log;
  const std::string dashboard =
      R"({"panels":[)" + Panel("1", R"("targets":[{"refId":"A"}])", R"("notifications":[{"id":7},{"id":8}],)") + "]}";
  // Must log nothing itself: a warning from here would make two in the count below.
  ASSERT_OK(extractor.ValidateAlerts(ctx, {user, Dashboard(dashboard, 3), 1}));
  ASSERT_OK(Extract(dashboard));
  const auto warnings = log.Find("Unable to translate notification id to uid");
  // Of the channels 7 and 8 just 8 is reported, since the testkit knows 7.
  ASSERT_EQ(warnings.size(), 1U);
  EXPECT_EQ(warnings[0].at("notificationId"), "8");
}

TEST_F(ExtractorTest, SaysWhatIsWrong) {
  const std::string targets = R"("targets":[{"refId":"A"}])";
  // The id 3.0 is refused for not being written as an integer, and the frequency "10" for having
  // no unit. "2d" has a unit that passes the check in `GetForValue`, but the duration parser after
  // it refuses days.
  const std::pair<std::string, std::string> cases[] = {
      {Panel("3.0", targets), "A numeric panel id property is missing"},
      {R"({"id":1,"alert":{"frequency":"10"}})",
       "\"evaluate every\" field could not be parsed PanelId: 1 DashboardId: 3"},
      {R"({"id":1,"alert":{"frequency":"1m","for":"2d"}})", "Could not parse for field PanelId: 1 DashboardId: 3"},
      {R"({"id":1,"alert":{"frequency":"1m"}})", "Alert is missing conditions"},
      {R"({"id":1,"alert":{"frequency":"1m","conditions":[{}]}})",
       "A condition names no query PanelId: 1 DashboardId: 3"},
      {Panel("1", R"("targets":[])"), "Alert on PanelId: 1 refers to query(A) that cannot be found"},
      {Panel("1", R"("datasource":"$ds",)" + targets),
       "Alert on PanelId: 1 refers to data source($ds) that cannot be found"},
      {Panel("1", R"("datasource":{"uid":"gone"},)" + targets),
       "Alert on PanelId: 1 refers to data source(gone) that cannot be found"},
  };
  for (const auto& [panel, message] : cases) {
    EXPECT_FAILS(Extract(R"({"panels":[)" + panel + "]}"), "alert validation error: " + message);
  }
  const std::string good = R"({"panels":[)" + Panel("1", targets) + "]}";
  // A dashboard with id 0 can be validated, but alerts for storing can't be taken from it.
  EXPECT_FAILS(Extract(good, 0), "alert validation error: Panel id is not correct, alertName=a1, panelId=1");
  EXPECT_OK(extractor.ValidateAlerts(ctx, {user, Dashboard(good, 0), 1}));

  EXPECT_FAILS(Extract(R"({"panels":[)" + Panel("1", R"("datasource":"9",)" + targets) + "]}"),
               datasources::DataSourceAccessDeniedError);
  const std::string unreadable = R"({"panels":[)" + Panel("1", R"("datasource":"out of reach",)" + targets) + "]}";
  // Failing to read a data source is no mistake in the dashboard, so it must not look like a
  // `ValidationError`.
  EXPECT_EQ(Extract(unreadable).Err().As<ValidationError>(), nullptr);
  // The flag stays set for the rest of the test, so cases that expect the plain messages belong
  // above.
  ctx = ctx.With(UnifiedAlertingEnabledKey, true);
  EXPECT_FAILS(Extract(R"({"panels":[)" + Panel("1", R"("targets":[])") + "]}"),
               HasSubstr("cannot be found. Legacy alerting queries are not able to be removed at this time"));
}

}  // namespace
}  // namespace lumeris::alerting
