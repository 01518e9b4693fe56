// The pages as a real browser shows them, under the strictest policy that the settings know.

#include "pkg/server/testkit/browser.h"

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
  EXPECT_THAT(login.Complaints, IsEmpty());
  ExpectIconsOfThePage(console);

  const auto session = console.As(console.Admin()).Cookies;
  const Browser::Visit home = Open(console, "/", session);
  EXPECT_THAT(home.Text, AllOf(HasSubstr("You are signed in as admin"), HasSubstr("all its calls")));
  EXPECT_THAT(home.Complaints, IsEmpty());
  EXPECT_THAT(Open(console, "/api/health").Text, HasSubstr(R"("database": "ok")"));

  MUST(console.Services().SQLStore->NewSession({}).Exec("DROP TABLE preferences"));
  EXPECT_THAT(Open(console, "/", session).Text, HasSubstr("Failed to get settings"));
  ExpectIconsOfThePage(console);
  EXPECT_EQ(browser->Evaluate("document.querySelector('a').pathname").String(), GetParam() + "/");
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
  EXPECT_THAT(tryCall("postLivePushByStreamId"), testing::StartsWith("200 "));  // It takes plain text.
  tryCall("postRulerZephrinApiV1RulesByNamespace");                             // Its fields have long names.
  browser->SetWidth(390);
  EXPECT_EQ(browser->Evaluate("document.documentElement.scrollWidth <= innerWidth"), json::Value(true));
  const json::Value typedBefore = browser->Evaluate(R"js((async () => {
    document.getElementById("find").value = "POST /api/playlists";
    await showAll();
    return [...document.querySelectorAll("details:not([hidden])")].map(({ id }) => id).join();
  })())js");
  EXPECT_EQ(typedBefore.String(), "postPlaylists");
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
