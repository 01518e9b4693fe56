// The pages as a real browser shows them, under the strictest policy that the settings know.

#include "pkg/server/testkit/browser.h"

#include "base/json/json.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/models/org.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/datasources/datasources.h"
#include "pkg/services/org/org.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/star/star.h"
#include "pkg/services/user/user.h"

namespace lumeris::api {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;
using testing::StartsWith;
using testkit::Answered;
using testkit::Browser;
using testkit::Console;

/// Runs each test once at the root of the server and once below a path.
class PagesTest : public testing::TestWithParam<std::string> {
 protected:
  static void SetUpTestSuite() { browser = std::make_unique<Browser>(); }
  static void TearDownTestSuite() { browser.reset(); }

  std::string Settings() const {
    return text::Format(
        "[security]\ncontent_security_policy = true\n"
        "[server]\nroot_url = http://127.0.0.1%s/\nserve_from_sub_path = true\n",
        GetParam());
  }

  Browser::Visit Open(Console& console, std::string_view path, const std::map<std::string, std::string>& cookies = {}) {
    return browser->Open(text::Concat("http://", console.Address(), GetParam(), path), cookies);
  }

  /// The browser itself gets icons only when it shows them.
  static void ExpectIconsOfThePage(Console& console) {
    const json::Value icons = browser->Evaluate("[...document.querySelectorAll('link')].map(link => link.href)");
    EXPECT_GT(icons.Size(), 0U);
    for (const json::Value& icon : icons.Items()) {
      EXPECT_EQ(console.Stranger().Get(icon.String()).Header.Get("Content-Type"), "image/png") << icon.String();
    }
  }

  /// Follows the link to a call of the API, and reads the form that it opens.
  static json::Value OpenForm() {
    EXPECT_THAT(browser->Leave("document.querySelector('a[href*=\"#\"]').click()").Complaints, IsEmpty());
    return FormOfTheOpenCall();
  }

  static json::Value FormOfTheOpenCall() {
    return browser->Evaluate(R"js((async () => {
      let form;
      while (!(form = document.querySelector("details form"))) await new Promise((resume) => setTimeout(resume, 10));
      const [{ value: address }, body] = form.querySelectorAll("input, textarea");
      const isInView = Math.abs(form.getBoundingClientRect().top) < 2 && !(body?.scrollHeight > body?.clientHeight);
      return { address, isInView, body: body ? JSON.parse(body.value) : null };
    })())js");
  }

  static std::unique_ptr<Browser> browser;
};
std::unique_ptr<Browser> PagesTest::browser;
INSTANTIATE_TEST_SUITE_P(, PagesTest, testing::Values("", "/console"));

TEST_P(PagesTest, SayWhatIsMissingWithoutAFrontEnd) {
  Console console(Settings());
  const Browser::Visit login = Open(console, "/");
  EXPECT_THAT(login.URL, EndsWith(GetParam() + "/login"));
  EXPECT_THAT(login.Text, AllOf(HasSubstr("The server is running"), HasSubstr("No front end is installed"),
                                HasSubstr("You are not signed in")));
  // Links of mails lead here, too, so the way in comes first.
  EXPECT_LT(login.Text.find("You are not signed in"), login.Text.find("No front end is installed"));
  EXPECT_THAT(login.Complaints, IsEmpty());
  ExpectIconsOfThePage(console);

  const auto session = console.As(console.Admin()).Cookies;
  const Browser::Visit home = Open(console, "/", session);
  EXPECT_THAT(home.Text, HasSubstr("You are signed in as admin"));
  // What can be done comes before what is missing.
  EXPECT_LT(home.Text.find("All calls of the HTTP API"), home.Text.find("No front end is installed"));
  EXPECT_THAT(home.Complaints, IsEmpty());
  EXPECT_THAT(Open(console, "/api/health").Text, HasSubstr(R"("database": "ok")"));

  MUST(console.Services().SQLStore->NewSession({}).Exec("DROP TABLE preferences"));
  EXPECT_THAT(Open(console, "/", session).Text, HasSubstr("Failed to get settings"));
  ExpectIconsOfThePage(console);
  EXPECT_EQ(browser->Evaluate("document.querySelector('a').pathname").String(), GetParam() + "/");
}

TEST_P(PagesTest, LeadFromTheLinkOfAnAlertToItsSilence) {
  Console console(Settings());
  console.Start();
  const std::string link =
      "/alerting/silence/new?alertmanager=zephrin&matcher=alertname%3DA+%22%26%3C&matcher=path%3Da%3Db";
  EXPECT_THAT(Open(console, link).URL, EndsWith(GetParam() + "/login"));
  // Otherwise, telephones write "Admin", which is another name.
  EXPECT_EQ(browser->Evaluate("document.getElementById('login').user.autocapitalize").String(), "none");
  constexpr std::string_view signIn = R"js({
    const form = document.getElementById("login");
    form.user.value = "admin";
    form.password.value = "PASSWORD";
    form.querySelector("button").click();
  })js";
  const Browser::Visit page = browser->Leave(text::ReplaceAll(signIn, "PASSWORD", console.Admin().Password));
  EXPECT_THAT(page.URL, EndsWith(GetParam() + link));
  EXPECT_THAT(page.Text, AllOf(HasSubstr("Silence the alert"), HasSubstr("The HTTP API does that. Open its form")));
  EXPECT_THAT(page.Complaints, IsEmpty());

  OpenForm();
  // A telephone shows little more than the first lines.
  EXPECT_THAT(browser->Evaluate("document.querySelector('details textarea').value").String(),
              StartsWith("{\n  \"endsAt\": "));
  const json::Value answer = browser->Evaluate(R"js((async () => {
    document.querySelector("details button").click();
    const answer = document.querySelector("details button + pre");
    while (answer.hidden) await new Promise((resume) => setTimeout(resume, 10));
    return answer.textContent;
  })())js");
  EXPECT_THAT(answer.String(), StartsWith("202 "));
  EXPECT_THAT(console.As(console.Admin()).Get(GetParam() + "/api/alertmanager/zephrin/api/v2/silences"),
              Answered(200, R"([{"createdBy": "admin",
                                 "matchers": [{"name": "alertname", "value": "A \"&<", "isRegex": false},
                                              {"name": "path", "value": "a=b", "isRegex": false}]}])"));
}

TEST_P(PagesTest, KnowWhatTheLinksOfMessagesAreFor) {
  Console console(Settings());
  using Cookies = std::map<std::string, std::string>;
  const Cookies stranger;
  const Cookies viewer = console.As(console.NewUser("vera")).Cookies;
  const Cookies admin = console.As(console.Admin()).Cookies;
  const struct {
    const Cookies& cookies;
    const char* link;
    const char* title;
    const char* address;
    const char* body = "null";
  } cases[] = {
      {admin, "/alerting/zephrin/full/view?orgId=1", "See the rule", "api/v1/provisioning/alert-rules/full"},
      {viewer, "/alerting/zephrin/full/view?orgId=1", "See the rule", "api/ruler/zephrin/api/v1/rules"},
      {viewer, "/alerting/list?view=state", "See the alerts", "api/alertmanager/zephrin/api/v2/alerts"},
      {viewer, "/alerting", "See the alerts", "api/alerts"},
      {viewer, "/d/a%20b/disks?viewPanel=2", "See the dashboard", "api/dashboards/uid/a%20b"},
      {stranger, "/dashboard/snapshot/tapes", "See the snapshot", "api/snapshots/tapes"},
      {stranger, "/invite/abc", "Accept the invitation", "api/user/invite/complete",
       R"({"inviteCode":"abc","username":"","email":"","password":""})"},
      // Whoever wrote the link would know the password that it brings.
      {stranger, "/signup/?email=a%40example.org&code=7&password=known", "Finish signing up", "api/user/signup/step2",
       R"({"username":"","email":"a@example.org","password":"","code":"7"})"},
      {stranger, "/signup", "Finish signing up", "api/user/signup/step2",
       R"({"username":"","email":"","password":""})"},
      {stranger, "/user/password/reset?code=20261231043600012026afabf01fe3c2e8912094b97f911b3594df6e&newPassword=known",
       "Choose a new password", "api/user/password/reset",
       R"({"code":"20261231043600012026afabf01fe3c2e8912094b97f911b3594df6e","newPassword":"","confirmPassword":""})"},
  };
  browser->SetWidth(390);  // The whole form is in view on a telephone, too.
  for (const auto& [cookies, link, title, address, body] : cases) {
    EXPECT_THAT(Open(console, link, cookies).Text, StartsWith(title)) << link;
    const json::Value form = OpenForm();
    EXPECT_EQ(form["address"].String(), address) << link;
    EXPECT_EQ(form["isInView"], json::Value(true)) << link;
    EXPECT_EQ(form["body"], MUST(json::Parse(body))) << link;
  }

  browser->Open("about:blank");
  Open(console, "/swagger-ui#postAdminUsers?login=eve&password=known", admin);
  EXPECT_EQ(FormOfTheOpenCall()["body"]["login"].String(), "ann");  // As the example has it.
}

TEST_P(PagesTest, ShowAndTryTheCallsOfTheAPI) {
  Console console(Settings());
  EXPECT_THAT(Open(console, "/openapi3").Text, HasSubstr("Sign in to try the calls"));
  const Browser::Visit visit = Open(console, "/swagger-ui", console.As(console.Admin()).Cookies);
  EXPECT_THAT(visit.Text, HasSubstr("You are signed in as admin"));
  EXPECT_THAT(visit.Complaints, IsEmpty());
  ExpectIconsOfThePage(console);
  const auto tryCall = [&](std::string_view operation) {
    constexpr std::string_view script = R"js((async () => {
    const until = async (find) => { while (!find()) await new Promise((resume) => setTimeout(resume, 10)); return find(); };
    const call = await until(() => document.getElementById("OPERATION"));
    call.open = true;
    (await until(() => call.querySelector("button"))).click();
    return (await until(() => call.querySelector("button + pre:not([hidden])"))).textContent;
  })())js";
    return browser->Evaluate(text::ReplaceAll(script, "OPERATION", operation)).String();
  };
  EXPECT_THAT(tryCall("postFolders"), HasSubstr(R"("title": "Storage")"));
  EXPECT_THAT(tryCall("postLivePushByStreamId"), StartsWith("200 "));  // It takes plain text.
  tryCall("postRulerZephrinApiV1RulesByNamespace");                    // Its fields have long names.
  browser->SetWidth(390);
  EXPECT_EQ(browser->Evaluate("document.documentElement.scrollWidth <= innerWidth"), json::Value(true));
  const json::Value typedBefore = browser->Evaluate(R"js((async () => {
    document.getElementById("find").value = "POST /api/playlists";
    await showAll();
    return [...document.querySelectorAll("details:not([hidden])")].map(({ id }) => id).join();
  })())js");
  EXPECT_EQ(typedBefore.String(), "postPlaylists");
}

TEST_P(PagesTest, FindCallsByWhatTheirExplanationsName) {
  Console console(Settings());
  Open(console, "/swagger-ui");
  const json::Value shown = browser->Evaluate(R"js((async () => {
    await showAll();
    return ["", "silence", "webhook", ""].map((words) => {
      const field = document.getElementById("find");
      field.value = words;
      field.oninput();
      return document.querySelector("main").innerText;
    });
  })())js");
  const std::string silences = shown.Items()[1].String();
  const auto [titled, explained, isDivided] = text::Cut(silences, "Named in the explanation\n");
  EXPECT_THAT(std::string(titled), AllOf(StartsWith("POST"), HasSubstr("Silence alerts")));
  EXPECT_THAT(std::string(explained), AllOf(StartsWith("GET"), Not(HasSubstr("Silence alerts"))));
  EXPECT_THAT(shown.Items()[2].String(), StartsWith("Named in the explanation\n"));
  EXPECT_EQ(shown.Items()[3], shown.Items()[0]);
}

TEST_P(PagesTest, ExplainEachTypeOnce) {
  Console console(Settings());
  Open(console, "/swagger-ui#putV1ProvisioningPolicies");
  FormOfTheOpenCall();
  const json::Value names =
      browser->Evaluate("[...document.querySelectorAll('td:first-child')].map(cell => cell.innerText)");
  EXPECT_THAT(MUST(json::Marshal(names)), AllOf(HasSubstr("\"routes\""), Not(HasSubstr("routes."))));
}

TEST_P(PagesTest, HandTheFrontEndItsBootDataAsTextAlone) {
  const testkit::TempFolder folder;
  EXPECT_EQ(testkit::Run({.Arguments = {"cp", "-r", "public", folder.Path()}}).Status, 0);
  folder.Write("public/build/app.js",
               "document.getElementById('app').textContent = 'Hello ' + zephrinBootData.user.name");
  Console console(text::Concat(Settings(), "static_root_path = ", folder / "public"));

  const std::string evil = "</script><script>document.title = 'taken'</script><!--<script>";
  const int64_t org = console.NewOrg(evil);
  const testkit::Account vera = console.NewUser("vera", "Viewer", org);
  MUST(console.Services().Users->Update({},
                                        {.Name = evil, .Email = "v@example.org", .Login = "vera", .UserId = vera.ID}));
  MUST(console.Services().DataSources->AddDataSource(
      {}, {.Name = evil, .Type = "mixed", .Access = datasources::DsAccess("proxy"), .IsDefault = true, .OrgId = org}));
  const user::SignedInUser admin = console.Identity(console.Admin(), org);
  dashboards::SaveDashboardDTO save{.OrgId = org, .User = &admin, .Dashboard = models::NewDashboard(evil)};
  const models::Dashboard dashboard = MUST(console.Services().Dashboards->SaveDashboard({}, save, false));
  MUST(console.Services().Stars->Add({}, {.UserID = vera.ID, .DashboardID = dashboard.Id}));

  const Browser::Visit visit = Open(console, "/", console.As(vera).Cookies);
  EXPECT_EQ(visit.Text, "Hello " + evil);
  EXPECT_THAT(visit.Complaints, IsEmpty());
  EXPECT_EQ(browser->Evaluate("document.title").String(), "Ardentix lumeris");
  for (const char* place : {"user.orgName", "navTree[0].children[0].text", "settings.defaultDatasource"}) {
    EXPECT_EQ(browser->Evaluate(text::Concat("zephrinBootData.", place)).String(), evil) << place;
  }
}

}  // namespace
}  // namespace lumeris::api
