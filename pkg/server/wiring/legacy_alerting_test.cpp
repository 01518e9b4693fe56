/*
 * Runs legacy alerting from end to end: a dashboard is saved over HTTP, its alert is evaluated on
 * a clock that the test moves, and a webhook on a local test server receives the result. The
 * fixture sets up the data source and the webhook, Measure saves the dashboard with a chosen
 * value, and Next waits for a notification. The handler passes the request bodies to the test
 * through a queue.
 */
#include "pkg/server/wiring/legacy_alerting.h"

#include "base/http/testkit/test_server.h"
#include "base/io/io.h"
#include "base/tasks/queue.h"
#include "pkg/server/testkit/console.h"

namespace lumeris::wiring {
namespace {

using testing::HasSubstr;
using testkit::Answered;

/// A dashboard on the built-in test data, whose alert fires above 50, and a webhook that is notified of every alert.
class LegacyAlertingTest : public ::testing::Test {
 protected:
  // The members are built before this body runs, so the receiver already has its URL and the
  // console can be called.
  LegacyAlertingTest() {
    EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"td","type":"testdata","access":"proxy","isDefault":true})"),
                Answered(200));
    EXPECT_THAT(admin.Post("/api/alert-notifications",
                           text::Format(R"({"name":"hook","type":"webhook","isDefault":true,"settings":{"url":%q}})",
                                        receiver.URL())),
                Answered(200));
  }

  /// From now on, the data source has this value.
  testkit::Answer Measure(int value, std::string_view frequency = "1s") {
    // The uid is fixed and overwrite is set, so a second call replaces the dashboard. The
    // condition is last value above 50: 90 fires, 10 does not.
    return admin.Post(
        "/api/dashboards/db",
        text::Format(R"({"overwrite":true,"dashboard":{"title":"Load","uid":"load","panels":[{"id":2,"targets":[)"
                     R"({"refId":"A","scenarioId":"csv_metric_values","stringInput":"%d"}],"alert":{"name":"High",)"
                     R"("frequency":"%s","conditions":[{"type":"query","query":{"params":["A","5m","now"]},)"
                     R"("reducer":{"type":"last"},"evaluator":{"type":"gt","params":[50]}}]}}]}})",
                     value, frequency));
  }

  /// Lets time pass until the webhook is notified, and returns the notification.
  std::string Next() {
    // Up to 600 tries of 20ms each: at most about 12 seconds of waiting, but ten minutes on the
    // console's clock.
    for (int second = 0; second < 600; ++second) {
      if (const Result<std::string> received = requests.Receive(Context().WithTimeout(20ms))) {
        return *received;
      }
      // Time moves on only after a wait that brought nothing.
      console.Clock.Advance(1s);
    }
    // Lets the caller's matcher fail with a readable text instead of waiting for ever.
    return "nothing";
  }

  // Declared before the receiver, whose handler uses it, so it is also destroyed after it.
  tasks::Queue<std::string> requests{10};
  const http::testkit::TestServer receiver{
      [this](http::ResponseWriter&, http::Request& request) { requests.Offer(MUST(io::ReadAll(*request.Body))); }};
  testkit::Console console{"force_migration = true\n[unified_alerting]\nenabled = false\n[alerting]\nenabled = true"};
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(LegacyAlertingTest, TellsOfWhatTheSavedDashboardsFind) {
  // A frequency that cannot be read is refused with 422.
  EXPECT_THAT(Measure(90, "often"), Answered(422));
  ASSERT_THAT(Measure(90), Answered(200));
  // The alert is known as soon as the dashboard is saved, but stays "unknown" until the console is
  // started and evaluates it.
  EXPECT_THAT(admin.Get("/api/alerts"), Answered(200, R"([{"name":"High","state":"unknown","panelId":2}])"));
  console.Start();
  EXPECT_THAT(Next(), HasSubstr(R"("title":"[Alerting] High")"));
  EXPECT_THAT(admin.Get("/api/alerts"), Answered(200, R"([{"name":"High","state":"alerting"}])"));
  ASSERT_THAT(Measure(10), Answered(200));
  EXPECT_THAT(Next(), HasSubstr(R"("title":"[OK] High")"));
}

}  // namespace
}  // namespace lumeris::wiring
