#include "pkg/services/notifications/notificationsimpl/templates.h"

#include <filesystem>

#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/models/errors.h"
#include "pkg/server/testkit/browser.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::notifications {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

class Templates : public testing::Test {
 protected:
  Templates() {
    cfg.StaticRootPath = folder.Path();
    cfg.BuildVersion = "9.2.0";
    cfg.BuildStamp = 1234;
    cfg.EmailCodeValidMinutes = 179;
    folder.Write("emails/hello.html", R"({{Subject .Subject "HTML for {{.Name}}"}}<b>{{.Name}}</b>)");
    folder.Write("emails/hello.txt", R"({{Subject .Subject "Text for {{.Name}}"}}{{.Name}})");
    folder.Write("emails/facts.html", "{{.AppUrl}} {{.BuildVersion}} {{.BuildStamp}} {{.EmailCodeValidHours}}");
  }

  Result<Message> Build(const models::SendEmailCommand& command) const {
    return TRY(MailTemplates::Load(cfg)).BuildEmailMessage(cfg, command);
  }

  const testkit::TempFolder folder;
  setting::Cfg cfg = testkit::LoadCfg("[server]\nroot_url = http://example.org/c\n[smtp]\nenabled = true");
};

TEST_F(Templates, OnlyHTMLIsEscapedAndNoValueIsATemplate) {
  const std::string name = "<Tom> & {{.AppUrl}}";
  const models::SendEmailCommand command{.Template = "hello", .Data = {{"Name", name}}};
  Message message = MUST(Build(command));
  EXPECT_THAT(message.Body, ElementsAre(Pair("text/html", "<b>&lt;Tom&gt; &amp; {{.AppUrl}}</b>")));
  EXPECT_EQ(message.Subject, "HTML for " + name);

  cfg.Smtp.ContentTypes = {"text/html", "text/plain"};
  message = MUST(Build(command));
  EXPECT_THAT(message.Body, ElementsAre(Pair("text/html", testing::_), Pair("text/plain", name)));
  EXPECT_EQ(message.Subject, "Text for " + name);

  EXPECT_EQ(MUST(Build({.Template = "hello", .Subject = "{{.AppUrl}}"})).Subject, "{{.AppUrl}}");
}

TEST_F(Templates, AddTheServersOwnValuesAndSender) {
  cfg.Smtp.FromName = "Console, East";
  const Message message = MUST(Build({.Template = "facts", .Subject = "s", .Data = {{"AppUrl", "forged"}}}));
  EXPECT_EQ(message.Body.at("text/html"), "http://example.org/c/ 9.2.0 1234 2");
  EXPECT_EQ(message.From, R"("Console, East" <tessaly@localhost.localdomain>)");
}

TEST_F(Templates, Failures) {
  folder.Write("emails/bad_subject.html", R"({{Subject .Subject "{{"}})");
  EXPECT_FAILS(Build({.Template = "bad_subject"}), HasSubstr("subject"));
  EXPECT_FAILS(Build({.Template = "facts"}), "missing subject in template facts");
  EXPECT_FAILS(Build({.Template = "absent"}), HasSubstr("absent.html"));
  cfg.Smtp.ContentTypes = {"text/html", "text/rtf"};
  EXPECT_FAILS(Build({.Template = "hello"}), R"(unrecognized content type "text/rtf")");
  cfg.Smtp.Enabled = false;
  EXPECT_FAILS(Build({.Template = "hello"}), models::ErrSmtpNotConfigured);

  cfg.Smtp.TemplatesPatterns.push_back("more/*.txt");
  EXPECT_FAILS(MailTemplates::Load(cfg), HasSubstr("pattern matches no files"));
  folder.Write("more/broken.txt", "{{if}}");
  EXPECT_FAILS(MailTemplates::Load(cfg), HasSubstr("broken.txt"));
}

/// What the shipped mails show, and several alerts of one rule.
tmpl::Map DataWith(const std::string& word) {
  const tmpl::Value pairs = tmpl::Map{{"SortedPairs", tmpl::List{tmpl::Map{{"Name", word}, {"Value", word}}}},
                                      {"alertname", word},
                                      {"zephrin_folder", word}};
  const tmpl::Value alert = tmpl::Map{{"Status", "firing"},  {"StartsAt", tmpl::Value::Own(Time())},
                                      {"ValueString", word}, {"SilenceURL", word},
                                      {"Labels", pairs},     {"Annotations", pairs}};
  const tmpl::Value alerts = tmpl::List{alert, alert};
  tmpl::Map data = {{"Alerts", tmpl::Map{{"Firing", alerts}, {"Resolved", alerts}}},
                    {"CommonLabels", pairs},
                    {"EvalMatches", tmpl::List{tmpl::Map{{"Metric", word}, {"Value", "100.000"}}}},
                    {"StateModel", tmpl::Map{{"Color", "#D63232"}}}};
  for (const char* text : {"Title", "Message", "Error", "Name", "OrgName", "InvitedBy", "Email", "LinkUrl", "SignUpUrl",
                           "Code", "RuleUrl", "AlertPageUrl"}) {
    data[text] = word;
  }
  return data;
}

/// The shipped mails in a real browser.
class ShownMails : public testing::Test {
 protected:
  static void SetUpTestSuite() { browser = std::make_unique<testkit::Browser>(); }
  static void TearDownTestSuite() { browser.reset(); }

  static inline std::unique_ptr<testkit::Browser> browser;
};

TEST_F(ShownMails, FitAPhoneWhateverTheyHold) {
  const std::string word = text::Repeat("word", 100);
  const setting::Cfg cfg =
      testkit::LoadCfg("[server]\nroot_url = http://example.org/" + word + "\n[smtp]\nenabled = true");
  const MailTemplates templates = MUST(MailTemplates::Load(cfg));
  for (const char* name : {"alert_notification", "invited_to_org", "new_user_invite", "ng_alert_notification",
                           "reset_password", "signup_started", "welcome_on_signup"}) {
    const Message mail = MUST(templates.BuildEmailMessage(cfg, {.Template = name, .Data = DataWith(word)}));
    const json::Value width = browser->Evaluate(text::Format(R"(new Promise(done => {
      const page = document.createElement("iframe");
      page.style.width = "360px";
      page.srcdoc = %s;
      page.onload = () => done(page.contentDocument.documentElement.scrollWidth);
      document.body.append(page);
    }))",
                                                             MUST(json::Marshal(mail.Body.at("text/html")))));
    EXPECT_GT(width.AsInt64().value_or(0), 300) << name;
    EXPECT_LE(width.AsInt64().value_or(0), 360) << name;
  }
}

TEST_F(ShownMails, OfAlertsAreDarkOnADarkScreen) {
  const setting::Cfg cfg = testkit::LoadCfg("[smtp]\nenabled = true");
  const Message mail =
      MUST(MUST(MailTemplates::Load(cfg))
               .BuildEmailMessage(cfg, {.Template = "ng_alert_notification", .Data = DataWith("word")}));
  const testkit::TempFolder folder;
  browser->PreferDark();
  browser->Open("file://" + folder.Write("mail.html", mail.Body.at("text/html")));
  const json::Value glaring = browser->Evaluate(R"js({
    const isBright = (color) => color.match(/\d+/g).slice(0, 3).reduce((sum, part) => sum + Number(part), 0) > 384;
    [...document.querySelectorAll("body, body *")].filter((element) => {
      const { color, backgroundColor } = getComputedStyle(element);
      return isBright(backgroundColor) || !isBright(color);
    }).map((element) => element.outerHTML);
  })js");
  EXPECT_EQ(glaring, json::Value::Array());
}

TEST(ShippedTemplates, AlertMailsWorkWithACompanysOwnLayout) {
  const testkit::TempFolder folder;
  std::filesystem::copy("public/emails", folder / "emails");
  setting::Cfg cfg = testkit::LoadCfg("[smtp]\nenabled = true");
  cfg.StaticRootPath = folder.Path();
  const std::string older = R"({{define "top"}}{{end}}{{define "bottom"}}the company's end{{end}})";
  for (const auto& [layout, own] : {std::pair(older, "the company's end"),
                                    {older + R"({{define "card"}}its card{{end}})", "its card"},
                                    {older + R"({{define "page"}}its page {{.Name}}{{end}})", "its page"}}) {
    folder.Write("emails/layout.html", layout);
    const Message mail =
        MUST(MUST(MailTemplates::Load(cfg))
                 .BuildEmailMessage(cfg, {.Template = "ng_alert_notification", .Data = {{"Alerts", tmpl::Map()}}}));
    EXPECT_THAT(mail.Body.at("text/html"), testing::AllOf(HasSubstr(own), Not(HasSubstr("prefers-color-scheme"))));
  }
}

}  // namespace
}  // namespace lumeris::notifications
