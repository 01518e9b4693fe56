#include "base/mail/testkit/server.h"
#include "base/regex/regex.h"
#include "base/testkit/sandbox.h"
#include "base/text/html.h"
#include "base/text/strings.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/graph.h"
#include "pkg/services/ngalert/notifier/channels/testkit/contact_points.h"
#include "pkg/services/notifications/notificationsimpl/templates.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::ngalert::channels {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

using EmailTest = testkit::ContactPointTest;

TEST_F(EmailTest, ShowsTheAlertsWithTheirPicturesAndLinks) {
  const lumeris::testkit::TempFolder folder;
  Images["file"] = {.Path = folder.Write("shot.png", "PNG")};
  Images["public"] = {.Path = folder.Write("other.png", "PNG"), .URL = "http://images/1.png"};
  Images["gone"] = {.Path = folder.Path() + "/gone.png"};
  const std::string name = "Hot <b>";
  AddAlert({{"alertname", name}, {"host", "a"}}, {{"__alertImageToken__", "file"}, {"__value_string__", "[ B=93 ]"}});
  AddAlert({{"alertname", name}, {"host", "b"}}, {{"__alertImageToken__", "file"}, {"summary", "Too hot"}});
  AddAlert({{"alertname", name}, {"host", "c"}}, {{"__alertImageToken__", "public"}}, -1s);
  AddAlert({{"alertname", name}, {"host", "d"}}, {{"__alertImageToken__", "gone"}}, -1s);
  ASSERT_OK(Notify("email", R"({"addresses":"ann@example.org, bob@example.org","singleEmail":true,
                                "message":"Call {{ .CommonLabels.alertname }}\nnow"})"));

  mail::testkit::Server server;
  const lumeris::testkit::Console console(
      "[emails]\ncontent_types = text/html, text/plain\n[smtp]\nenabled = true\nhost = " + server.Address());
  ASSERT_OK(console.Services().Notifications->SendEmailCommandHandlerSync({}, Mails.at(0)));
  const mail::testkit::ReceivedMail mail = server.Next();
  EXPECT_THAT(mail.To, ElementsAre("ann@example.org", "bob@example.org"));
  EXPECT_EQ(mail.Header.at("Subject"), "[FIRING:2, RESOLVED:2] Hot");
  ASSERT_EQ(mail.Structure, "multipart/related(multipart/alternative(text/plain text/html) image/png)");
  EXPECT_EQ(mail.Parts[2].ContentID, "<shot.png>");

  const std::string silence =
      "http://console/alerting/silence/new?alertmanager=zephrin&matcher=alertname%3DHot+%3Cb%3E";
  std::string expected = R"(Call Hot <b>
now

Firing: 2

Hot <b>
Since {began}
alertname: Hot <b>, host: a
Rule: http://console/rule
Silence: {silence}&matcher=host%3Da
[ B=93 ]

Too hot
Since {began}
alertname: Hot <b>, host: b
Rule: http://console/rule
Silence: {silence}&matcher=host%3Db

Resolved: 2

Hot <b>
Ended {ended}, began {began}
alertname: Hot <b>, host: c
Picture: http://images/1.png
Rule: http://console/rule
Silence: {silence}&matcher=host%3Dc

Hot <b>
Ended {ended}, began {began}
alertname: Hot <b>, host: d
Rule: http://console/rule
Silence: {silence}&matcher=host%3Dd

{title}

Alerts that are firing:
http://console/alerting/list?alertState=firing&view=state

All alert rules:
http://console/alerting/list
)";
  const auto at = [](const Time& time) {
    return text::Format("%d %s", time.Local().Day(), time.Local().Format("%b %H:%M %Z"));
  };
  const std::string began = at(Clock.Now() - 1min);
  const std::string ended = at(Clock.Now() - 1s);
  for (const auto& [name, value] :
       {std::pair("{silence}", silence), {"{title}", Mails[0].Subject}, {"{began}", began}, {"{ended}", ended}}) {
    expected = text::ReplaceAll(expected, name, value);
  }
  EXPECT_THAT(mail.Parts[0].Content, StartsWith(expected));

  const mail::testkit::ReceivedPart& html = mail.Parts[1];
  EXPECT_THAT(html.Content, HasSubstr(">Call Hot &lt;b&gt;\nnow</p>"));
  EXPECT_THAT(html.Content, HasSubstr(text::Format(">Ended %s, began %s</p>", ended, began)));
  EXPECT_THAT(html.Content, HasSubstr(R"(<img src="cid:shot.png")"));
  EXPECT_THAT(html.Content, HasSubstr(R"(<img src="http://images/1.png")"));
  const std::string rule = "http://console/rule";
  EXPECT_THAT(html.Links,
              ElementsAre(rule, silence + "&matcher=host%3Da", rule, silence + "&matcher=host%3Db", rule,
                          silence + "&matcher=host%3Dc", rule, silence + "&matcher=host%3Dd",
                          "http://console/alerting/list?alertState=firing&view=state", "http://console/alerting/list"));
}

TEST_F(EmailTest, BeginsWithWhatIsWrong) {
  const std::string withoutNumber = "NaN jobs wait";
  const struct {
    alertmanager::types::LabelSet labels;
    alertmanager::types::LabelSet annotations;
    const char* expected;
    bool isResolved = false;
  } cases[] = {
      {{{"alertname", "Queue"}},
       {{"summary", "9 jobs wait"}, {"__value_string__", "[ A=9 ]"}, {"description", "Since\nnoon"}, {"team", "ops"}},
       "9 jobs wait\nSince\nnoon\nteam: ops\nSince "},
      // Rules that came from legacy alerting.
      {{{"alertname", "Queue"}}, {{"message", "Too long"}}, "Queue\nToo long\nSince "},
      {{{"alertname", "DatasourceNoData"}, {"rulename", "Queue"}},
       {{"summary", withoutNumber}, {"runbook_url", "https://wiki/q"}},
       "No data for \"Queue\"\nhttps://wiki/q\nsummary: NaN jobs wait\nSince "},
      {{{"alertname", "DatasourceError"}, {"rulename", "Queue"}},
       {{"Error", "refused"}},
       "\"Queue\" can't be evaluated\nrefused\nSince "},
      // Rules that alert where they find no data, or fail.
      {{{"alertname", "Queue"}},
       {{"summary", withoutNumber}, {"zephrin_state_reason", "NoData"}},
       "No data for \"Queue\"\nsummary: NaN jobs wait\nzephrin_state_reason: NoData\nSince "},
      {{{"alertname", "Queue"}},
       {{"summary", withoutNumber}, {"zephrin_state_reason", "Error"}},
       "\"Queue\" can't be evaluated\nsummary: NaN jobs wait\nzephrin_state_reason: Error\nSince "},
      {{{"alertname", "Queue"}},
       {{"summary", "9 jobs wait"}, {"zephrin_state_reason", "Error"}, {"__value_string__", "[ A=9 ]"}},
       "9 jobs wait\nzephrin_state_reason: Error\nSince "},
      // Its host is silent, or the query only finds what is wrong.
      {{{"alertname", "Queue"}},
       {{"summary", "9 jobs wait"}, {"zephrin_state_reason", "MissingSeries"}},
       "9 jobs wait\nOver, or without data, since ",
       true},
      // Its rule was changed before a restart, and not evaluated since.
      {{{"alertname", "Queue"}},
       {{"summary", "9 jobs wait"}, {"zephrin_state_reason", "MissingSeries"}},
       "9 jobs wait\nSince "},
  };
  const setting::Cfg cfg =
      lumeris::testkit::LoadCfg("[smtp]\nenabled = true\n[emails]\ncontent_types = text/html, text/plain");
  const notifications::MailTemplates templates = MUST(notifications::MailTemplates::Load(cfg));
  const auto unseen = regex::Regex::MustCompile("<title>[^<]*|<[^>]*>");
  for (const auto& [labels, annotations, expected, isResolved] : cases) {
    Alerts.clear();
    AddAlert(labels, annotations, isResolved ? -1s : 1h);
    ASSERT_OK(Notify("email", R"({"addresses":"ann@example.org"})"));
    const notifications::Message mail = MUST(templates.BuildEmailMessage(cfg, Mails.back()));
    for (const auto& [type, body] : mail.Body) {
      const std::string seen = unseen.ReplaceAllLiteral(body, "");
      EXPECT_THAT(text::TrimSpace(seen),
                  StartsWith(text::Concat(isResolved ? "Resolved" : "Firing", ": 1\n\n", expected)))
          << type;
    }
  }
}

TEST_F(EmailTest, SilencesAllOnlyIfTheyHaveOneCause) {
  const setting::Cfg cfg =
      lumeris::testkit::LoadCfg("[smtp]\nenabled = true\n[emails]\ncontent_types = text/html, text/plain");
  const notifications::MailTemplates templates = MUST(notifications::MailTemplates::Load(cfg));
  const std::string failed = "DatasourceError";
  const std::string name = "Over 90% <b>";
  const struct {
    std::vector<alertmanager::types::LabelSet> firing;
    const char* common = nullptr;  ///< Null if there is no such link.
    const char* matchers = nullptr;
  } cases[] = {
      {{{{"alertname", name}, {"host", "a"}, {"zephrin_folder", "F&G"}},
        {{"alertname", name}, {"host", "b"}, {"zephrin_folder", "F&G"}}},
       "alertname: Over 90% <b>, zephrin_folder: F&G",
       "&matcher=alertname%3DOver+90%25+%3Cb%3E&matcher=zephrin_folder%3DF%26G"},
      {{{{"alertname", name}, {"host", "a"}, {"zephrin_folder", "F"}}}},
      {{{{"alertname", name}, {"zephrin_folder", "F"}}, {{"alertname", name}, {"zephrin_folder", "G"}}}},
      {{{{"alertname", name}, {"severity", "page"}, {"zephrin_folder", "F"}},
        {{"alertname", "Full"}, {"severity", "page"}, {"zephrin_folder", "F"}}}},
      {{{{"alertname", failed}, {"datasource_uid", "p"}, {"rulename", "Hot"}},
        {{"alertname", failed}, {"datasource_uid", "p"}, {"rulename", "Full"}}},
       "alertname: DatasourceError, datasource_uid: p",
       "&matcher=alertname%3DDatasourceError&matcher=datasource_uid%3Dp"},
      {{{{"alertname", failed}, {"ref_id", "A"}, {"rulename", "Hot"}, {"zephrin_folder", "F"}},
        {{"alertname", failed}, {"ref_id", "B"}, {"rulename", "Hot"}, {"zephrin_folder", "F"}}},
       "alertname: DatasourceError, rulename: Hot, zephrin_folder: F",
       "&matcher=alertname%3DDatasourceError&matcher=rulename%3DHot&matcher=zephrin_folder%3DF"},
      {{{{"alertname", failed}, {"datasource_uid", "p"}, {"rulename", "Hot"}, {"zephrin_folder", "F"}},
        {{"alertname", failed}, {"datasource_uid", "q"}, {"rulename", "Full"}, {"zephrin_folder", "F"}}}},
  };
  for (const auto& [firing, common, matchers] : cases) {
    Alerts.clear();
    for (const alertmanager::types::LabelSet& labels : firing) {
      AddAlert(labels);
    }
    AddAlert(firing.front(), {}, -1s);
    ASSERT_OK(Notify("email", R"({"addresses":"ann@example.org"})"));
    for (const auto& [type, body] : MUST(templates.BuildEmailMessage(cfg, Mails.back())).Body) {
      const size_t place = body.find("Silence all");
      if (common == nullptr) {
        EXPECT_EQ(place, std::string::npos) << body;
        continue;
      }
      // Telephones show the beginning beside the subject, so what is wrong comes first.
      EXPECT_LT(body.find("Since "), place) << body;
      EXPECT_GT(body.rfind("Since "), place) << body;
      const bool isHtml = type == "text/html";
      EXPECT_THAT(body, HasSubstr(text::Concat("Silence all 2", isHtml ? "</a>" : "", ", and others with ",
                                               isHtml ? text::EscapeHtml(common) : common)));
      EXPECT_THAT(text::ReplaceAll(body, "&amp;", "&"),
                  HasSubstr(text::Concat(cfg.AppURL, "alerting/silence/new?alertmanager=zephrin", matchers,
                                         isHtml ? "\"" : "\n")));
    }
  }
}

TEST_F(EmailTest, DefaultsAndFailures) {
  AddAlert({{"alertname", "Hot"}});
  ASSERT_OK(Notify("email", R"({"addresses":"a@example.org;\nb@example.org","singleEmail":"true","subject":""})"));
  EXPECT_THAT(Mails.at(0).To, ElementsAre("a@example.org", "b@example.org"));
  EXPECT_FALSE(Mails[0].SingleEmail);
  EXPECT_EQ(Mails[0].Subject, "[FIRING:1] Hot ");

  ASSERT_OK(
      Notify("email", R"({"addresses":"a@example.org","subject":"Alert {{ template \"none\" }}","message":"m"})"));
  EXPECT_EQ(Mails.at(1).Subject, "Alert ");
  EXPECT_EQ(Mails[1].Data.at("Message").Text(), "m");
  EXPECT_EQ(Log.Find("failed to template email message").size(), 1);

  EXPECT_FAILS(Build("email", R"({"addresses":""})"), HasSubstr(": could not find addresses in settings"));
}

TEST_F(EmailTest, ThousandsOfAlertsMakeNoMailThatIsTooLarge) {
  const lumeris::testkit::TempFolder folder;
  for (int panel = 0; panel < 50; ++panel) {
    const std::string name = std::to_string(panel);
    Images[name].Path = folder.Write(name, std::string(200'000, '.'));
  }
  for (int count = 0; count < 3000; ++count) {
    const std::string panel = std::to_string(count % 50);
    AddAlert({{"alertname", "Hot"}, {"host", std::to_string(count)}},
             {{"__alertImageToken__", panel},
              {"summary", text::Repeat("hot ", count < 50 ? 25'000 : 100)},
              {"more", text::Repeat("hot ", 500)}},
             count % 2 == 0 ? 1h : -1s);
  }
  const std::string text = R"({{ template \"default.message\" . }})";
  ASSERT_OK(
      Notify("email", text::Format(R"({"addresses":"a@example.org","subject":"%s","message":"%s"})", text, text)));

  const setting::Cfg cfg =
      lumeris::testkit::LoadCfg("[smtp]\nenabled = true\n[emails]\ncontent_types = text/html, text/plain");
  const notifications::Message mail =
      MUST(MUST(notifications::MailTemplates::Load(cfg)).BuildEmailMessage(cfg, Mails.at(0)));
  EXPECT_EQ(mail.Subject.size(), 1000);
  EXPECT_EQ(mail.EmbeddedFiles.size(), 15);
  size_t size = mail.EmbeddedFiles.size() * 200'000 * 4 / 3;
  for (const auto& [type, body] : mail.Body) {
    size += body.size();
    EXPECT_THAT(body, AllOf(HasSubstr("Firing: 1500"), HasSubstr("Resolved: 1500"), HasSubstr("the first 500")));
  }
  EXPECT_LT(size, 9'000'000);
}

/// With a real mail server.
class EmailDelivery : public testkit::ContactPointTest {
 protected:
  Result<> SendEmailCommandHandlerSync(const Context& ctx, const lumeris::models::SendEmailCommandSync& mail) override {
    return console.Services().Notifications->SendEmailCommandHandlerSync(ctx, mail);
  }

  mail::testkit::Server server;
  lumeris::testkit::Console console{"[smtp]\nenabled = true\nhost = " + server.Address()};
};

TEST_F(EmailDelivery, SomeDeadAddressesFailOnlyATrial) {
  const std::string api = "/api/alertmanager/zephrin/config/api/v1/";
  lumeris::testkit::Caller admin = console.As(console.Admin());
  ASSERT_EQ(admin.Post(api + "alerts", admin.Get(api + "alerts").Body).Status, 202);
  AddAlert({{"alertname", "Hot"}});
  for (const std::string isSingle : {"true", "false"}) {
    const auto settings = [&](std::string_view addresses) {
      return text::Format(R"({"addresses":"%s","singleEmail":%s})", addresses, isSingle);
    };
    const auto notify = [&](std::string_view addresses) { return Notify("email", settings(addresses)); };
    constexpr std::string_view WithDeadOnes = "unknown@example.org;ann@example.org;nobody";
    ASSERT_OK(notify(WithDeadOnes));
    EXPECT_THAT(server.Next().To, ElementsAre("ann@example.org"));
    const auto namesThem =
        AllOf(HasSubstr("unknown@example.org: 550 No such user"), HasSubstr("nobody: invalid address"));
    EXPECT_THAT(Log.Find("some addresses get no mail").back().at("err"), namesThem);

    const std::string receivers = text::Format(R"({"receivers":[{"name":"ops","zephrin_managed_receiver_configs":[
                                                   {"name":"ops","type":"email","settings":%s}]}]})",
                                               settings(WithDeadOnes));
    const lumeris::testkit::Answer trial = admin.Post(api + "receivers/test", receivers);
    EXPECT_THAT(trial.Body, AllOf(HasSubstr(R"("status":"failed")"), namesThem));
    EXPECT_THAT(server.Next().To, ElementsAre("ann@example.org"));

    EXPECT_FAILS(notify("unknown@example.org;nobody"), HasSubstr("unknown@example.org: 550 No such user"));
  }
}

TEST_F(EmailDelivery, AFullMailboxDelaysNobodyElse) {
  AddAlert({{"alertname", "Hot"}});
  for (const std::string isSingle : {"true", "false"}) {
    const auto notify = [&](const std::string& full) {
      return Notify("email",
                    text::Format(R"({"addresses":"busy@%s;ann@example.org","singleEmail":%s})", full, isSingle));
    };
    const std::string full = isSingle + ".org";
    EXPECT_FAILS(notify(full), HasSubstr(": 451 Try later"));
    EXPECT_THAT(server.Next().To, ElementsAre("ann@example.org"));
    console.Clock.Advance(61s);
    EXPECT_OK(notify(full));
    EXPECT_THAT(server.Next().To, ElementsAre("ann@example.org"));
    EXPECT_THAT(Log.Find("some addresses get no mail").back().at("err"), HasSubstr("busy@" + full));
  }
}

}  // namespace
}  // namespace lumeris::ngalert::channels
