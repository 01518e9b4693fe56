/*
 * Pins down which requests the webhook contact point makes and which settings it refuses. A test
 * adds alerts, queues answers if it needs other than success, notifies with settings given as
 * JSON, and then reads the recorded requests from `Calls`. Polling takes a request off that queue,
 * so what one step leaves unread would turn up in the next. An offered answer serves one request,
 * and once none is left requests succeed again, which the tests on refusals rely on.
 */
#include "base/json/json.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/notifier/channels/testkit/contact_points.h"

namespace lumeris::ngalert::channels {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class WebhookTest : public testkit::ContactPointTest {
 protected:
  // Takes the next request off `Calls`, so a second call reads another request. Call it only after
  // a notification that was sent.
  json::Value Sent() { return MUST(json::Parse(Calls.Poll()->Body)); }
};

TEST_F(WebhookTest, SendsTheWholeGroupAsOneDocument) {
  // The image token of this alert is the key into `Images` below, and that is how the URL gets
  // into the body. The second alert ended a second ago, so the group holds a firing and a resolved
  // one.
  AddAlert({{"alertname", "Hot"}, {"host", "a"}}, {{"summary", "Too hot"}, {"__alertImageToken__", "t"}});
  AddAlert({{"alertname", "Hot"}, {"host", "b"}}, {}, -1s);
  Images["t"] = {.URL = "http://images/1"};
  // The type is written with a capital here and without one in the other tests: both must find the
  // same factory.
  EXPECT_OK(Notify("Webhook", R"({"url":"{peer}/hook?a=b"})"));

  const testkit::Call call = *Calls.Poll();
  EXPECT_EQ(call.Method + " " + call.Target, "POST /hook?a=b");
  EXPECT_EQ(call.Header.Get("Content-Type"), "application/json");
  EXPECT_FALSE(call.Header.Has("Authorization"));
  // The body is compared as text, not parsed, so the order of the fields is part of what is
  // checked.
  EXPECT_THAT(call.Body, StartsWith(R"({"receiver":"ops","status":"firing","alerts":[{"status":"firing",)"));
  EXPECT_THAT(call.Body, HasSubstr(R"("valueString":"","imageURL":"http://images/1"},{"status":"resolved",)"));
  EXPECT_THAT(call.Body, HasSubstr(R"("externalURL":"http://console/","version":"1","groupKey":"key",)"
                                   R"("truncatedAlerts":0,"orgId":1,"title":"[FIRING:1, RESOLVED:1] Hot ",)"
                                   R"("state":"alerting","message":"**Firing**\n)"));
}

TEST_F(WebhookTest, AuthenticatesInOneWayOnly) {
  const struct {
    std::string_view Settings;
    std::map<std::string, std::string> Secrets;
    std::string_view Request;
  } cases[] = {
      {R"({"url":"{peer}","httpMethod":"PUT","username":"u"})", {{"password", "p"}}, "PUT Basic dTpw"},
      {R"({"url":"{peer}","username":"u","password":"p"})", {}, "POST Basic dTpw"},
      {R"({"url":"{peer}"})", {{"authorization_credentials", "key"}}, "POST Bearer key"},
      {R"({"url":"{peer}","authorization_scheme":"Own","username":"u"})",
       {{"authorization_credentials", "key"}},
       "POST Own key"},
  };
  // The password may come from the secrets or from the plain settings, with the same header as the
  // result. In the last case a username without a password doesn't count as Basic authentication,
  // so it may stand beside the credentials.
  for (const auto& [settings, secrets, request] : cases) {
    EXPECT_OK(Notify("webhook", settings, secrets));
    const testkit::Call call = *Calls.Poll();
    EXPECT_EQ(text::Concat(call.Method, " ", call.Header.Get("Authorization")), request);
  }
  EXPECT_FAILS(
      Build("webhook", R"({"url":"{peer}","username":"u"})", {{"password", "p"}, {"authorization_credentials", "key"}}),
      "failed to validate receiver \"ops\" of type \"webhook\": both HTTP Basic Authentication and "
      "Authorization Header are set, only 1 is permitted");
  // A url that is not a string is reported like one that is missing.
  EXPECT_FAILS(Build("webhook", R"({"url":7})"),
               "failed to validate receiver \"ops\" of type \"webhook\": could not find url property in settings");
}

TEST_F(WebhookTest, SendsNoMoreThanMaxAlerts) {
  AddAlert({{"alertname", "Hot"}, {"host", "a"}}, {}, -1s);
  AddAlert({{"alertname", "Hot"}, {"host", "b"}});
  AddAlert({{"alertname", "Hot"}, {"host", "c"}});
  // A limit of -1 and a limit written as a string both leave all three alerts in.
  const struct {
    std::string_view MaxAlerts;
    size_t Sent;
    std::string_view State;
  } cases[] = {{"1", 1, "alerting"},
               {"2", 2, "alerting"},
               {"3", 3, "alerting"},
               {"-1", 3, "alerting"},
               {"\"1\"", 3, "alerting"}};
  for (const auto& [maxAlerts, count, state] : cases) {
    EXPECT_OK(Notify("webhook", text::Format(R"({"url":"{peer}","maxAlerts":%s})", maxAlerts)));
    const json::Value sent = Sent();
    EXPECT_EQ(sent["alerts"].Size(), count);
    // Alerts sent and left out add up to three: with a limit of 2, `truncatedAlerts` is 1.
    EXPECT_EQ(sent["truncatedAlerts"], json::Value(int64_t(3 - count)));
    EXPECT_EQ(sent["state"], json::Value(state));
    // Only alone an alert that has ended would hide that others fire.
    EXPECT_EQ(sent["alerts"].At(0)["status"], json::Value(count == 1 ? "firing" : "resolved"));
  }
}

TEST_F(WebhookTest, SendsHalfOfTheAlertsAfterEachRefusalForTheirSize) {
  // The hosts a to e have ended, f and g still fire.
  for (const std::string host : {"a", "b", "c", "d", "e", "f", "g"}) {
    AddAlert({{"alertname", "Hot"}, {"host", host}}, {}, host < "f" ? -1s : 1h);
  }
  const auto sentHosts = [&] {
    std::string hosts;
    while (const std::optional<testkit::Call> call = Calls.Poll()) {
      const json::Value sent = MUST(json::Parse(call->Body));
      for (size_t i = 0; i < sent["alerts"].Size(); ++i) {
        // Each request becomes its hosts and the number left out, as in "fga+4 ". A count that is
        // missing or no number shows as -1.
        hosts += sent["alerts"].At(i)["labels"]["host"].String();
      }
      hosts += text::Format("+%v ", sent["truncatedAlerts"].AsInt64().value_or(-1));
    }
    return hosts;
  };
  constexpr std::string_view LeftOut =
      "Alerts were left out of a notification, because the webhook refused a larger one";
  Answers.Offer({.Status = 413});
  Answers.Offer({.Status = 413});
  EXPECT_OK(Notify("webhook", R"({"url":"{peer}","maxAlerts":6})"));
  // Six alerts are refused, then three, then one is taken. The retries put the firing f and g
  // before the ended a.
  EXPECT_EQ(sentHosts(), "abcdef+1 fga+4 f+6 ");
  EXPECT_EQ(Log.Find(LeftOut).size(), 1);

  // Seven alerts allow three attempts, with 7, 3 and 1 of them. A single alert can't be halved, so
  // the third refusal is the failure of the notification.
  for (int refusals = 0; refusals < 3; ++refusals) {
    Answers.Offer({.Status = 413});
  }
  EXPECT_FAILS(Notify("webhook", R"({"url":"{peer}"})"), HasSubstr("webhook response status 413"));
  EXPECT_EQ(sentHosts(), "abcdefg+0 fga+4 f+6 ");
  EXPECT_EQ(Log.Find(LeftOut).size(), 1);
}

TEST_F(WebhookTest, FailsWhereTheAlertWasNotTaken) {
  Answers.Offer({.Status = 500});
  // The expected error has the status, but not the path of the URL.
  EXPECT_FAILS(Notify("webhook", R"({"url":"{peer}/secret"})"), "webhook response status 500 Internal Server Error");
  EXPECT_FAILS(Notify("webhook", R"({"url":"{peer}","httpMethod":"GET"})"),
               "webhook only supports HTTP methods PUT or POST");
  // Goes past the fixture's `Notify` to pass an empty context, which has no group key.
  EXPECT_FAILS(MUST(Build("webhook", R"({"url":"{peer}"})"))->Notify({}, Alerts), "group key missing");
}

}  // namespace
}  // namespace lumeris::ngalert::channels
