#include "pkg/services/ngalert/sender/senderimpl/external_alertmanager.h"

#include "base/http/testkit/raw_server.h"
#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/json/value.h"
#include "base/tasks/clock.h"
#include "base/testkit/expect.h"
#include "pkg/services/ngalert/definitions/postable_alerts.h"
#include "pkg/services/ngalert/sender/testkit/alert_receiver.h"

namespace lumeris::ngalert::sender {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

definitions::PostableAlerts Alerts(int first, int last) {
  definitions::PostableAlerts alerts;
  for (int number = first; number <= last; ++number) {
    alerts.PostableAlerts.push_back({.Alert = {.Labels = {{{"number", std::to_string(number)}}}}});
  }
  return alerts;
}

std::string NumbersIn(const testkit::AlertReceiver::Post& post) {
  const json::Value alerts = MUST(json::Unmarshal<json::Value>(post.Body));
  return text::Format("%v to %v", alerts.Items().front()["labels"]["number"],
                      alerts.Items().back()["labels"]["number"]);
}

class ExternalAlertmanagerTest : public testing::Test {
 protected:
  std::vector<std::string> Targets() const {
    std::vector<std::string> urls;
    for (const url::URL& url : sender.Alertmanagers()) {
      urls.push_back(url.String());
    }
    return urls;
  }

  testkit::AlertReceiver receiver;
  ExternalAlertmanager sender{tasks::Clock::System(), http::NewTransport()};
};

TEST_F(ExternalAlertmanagerTest, PostsAlertsInTheFormOfTheInterface) {
  ASSERT_OK(sender.ApplyConfig({"http://ann:p%2Fw%40@" + receiver.Address() + "/prefix/?q=1"}));
  EXPECT_THAT(Targets(), ElementsAre(receiver.URL() + "/prefix/api/v2/alerts"));
  const Time start = Time::FromUnix(1'700'000'000, 5'000'000).UTC();
  sender.SendAlerts({{{.Annotations = {{"my summary", "<b>"}, {"empty", ""}},
                       .EndsAt = start + 1min,
                       .StartsAt = start,
                       .Alert = {.GeneratorURL = "http://c/", .Labels = {{{"a b", "1"}, {"empty", ""}}}}}}});
  const testkit::AlertReceiver::Post post = receiver.Next();
  EXPECT_EQ(post.Request.RequestURI, "/prefix/api/v2/alerts");
  EXPECT_EQ(post.Request.Method, "POST");
  EXPECT_EQ(post.Request.Header.Get("Content-Type"), "application/json");
  EXPECT_EQ(post.Request.BasicAuth(), (http::Credentials{"ann", "p/w@"}));
  EXPECT_EQ(MUST(json::Unmarshal<json::Value>(post.Body)), MUST(json::Unmarshal<json::Value>(R"([{
      "labels": {"ab": "1"}, "annotations": {"mysummary": "<b>", "empty": ""}, "generatorURL": "http://c/",
      "startsAt": "2023-11-14T22:13:20.005Z", "endsAt": "2023-11-14T22:14:20.005Z"}])")));
}

TEST_F(ExternalAlertmanagerTest, KeepsItsTargetsWhenAConfigurationIsFaulty) {
  ASSERT_OK(sender.ApplyConfig({"http://am", "https://am/x", "http://am", "http://[::1]", "ftp://am", "am:9093"}));
  const auto targets = ElementsAre("http://am:80/api/v2/alerts", "https://am:443/x/api/v2/alerts",
                                   "http://am:80/api/v2/alerts", "http://[::1]:80/api/v2/alerts");
  EXPECT_THAT(Targets(), targets);
  EXPECT_FAILS(sender.ApplyConfig({"http://ok", "http://ann:pw/d@am"}), Not(HasSubstr("pw")));
  EXPECT_THAT(Targets(), targets);
  EXPECT_OK(sender.ApplyConfig({}));
  EXPECT_THAT(Targets(), IsEmpty());
}

TEST_F(ExternalAlertmanagerTest, AnAlertManagerThatNeverAnswersDelaysNeitherOthersNorStopping) {
  http::testkit::RawServer silent;
  ASSERT_OK(sender.ApplyConfig({silent.URL(), receiver.URL()}));
  sender.SendAlerts(Alerts(1, 1));
  const std::unique_ptr<http::testkit::RawClient> connection = silent.Accept();
  connection->ReadThrough("\r\n\r\n");
  EXPECT_EQ(NumbersIn(receiver.Next()), "1 to 1");
  sender.SendAlerts(Alerts(2, 100));
  EXPECT_EQ(NumbersIn(receiver.Next()), "2 to 65");
  EXPECT_EQ(NumbersIn(receiver.Next()), "66 to 100");
  sender.Stop();
}

TEST_F(ExternalAlertmanagerTest, DropsTheOldestOfTooMany) {
  http::testkit::RawServer slow;
  ASSERT_OK(sender.ApplyConfig({slow.URL()}));
  sender.SendAlerts(Alerts(0, 0));
  const std::unique_ptr<http::testkit::RawClient> connection = slow.Accept();
  connection->ReadThrough(R"("number":"0"}}])");
  sender.SendAlerts(Alerts(1, 6'000));
  sender.SendAlerts(Alerts(6'001, 12'000));
  connection->Send("HTTP/1.1 500 Broken\r\nContent-Length: 0\r\n\r\n");
  const std::string next = connection->ReadThrough("]");
  EXPECT_THAT(next, HasSubstr(R"("number":"2001")"));
  EXPECT_THAT(next, Not(HasSubstr(R"("number":"2000")")));
}

}  // namespace
}  // namespace lumeris::ngalert::sender
