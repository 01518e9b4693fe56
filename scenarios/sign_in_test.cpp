#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "scenarios/testkit/installed_suite.h"

namespace lumeris {
namespace {

using scenarios::testkit::Browser;
using scenarios::testkit::InstalledSuite;
using testing::HasSubstr;
using testing::StartsWith;

TEST(SignInScenario, OneSignInOpensEveryServerOfTheSuite) {
  InstalledSuite suite;
  suite.Ardentix.One.Override([](http::ResponseWriter& writer, const http::Request& request, std::string_view) {
    MUST(writer.Write(text::Format("%s [%s] %s", request.RequestURI, request.Header.Get("Cookie"),
                                   request.Header.Get("Authorization"))));
  });
  Browser ann(suite, "id-ann");
  const std::string page = suite.ProxyURL() + "/ardentix/one/v1/volumes?limit=1";
  const Browser::Page opened = ann.Open(page);
  EXPECT_EQ(opened.URL, page);
  EXPECT_THAT(opened.Body, StartsWith("/ardentix/v1/volumes?limit=1 [] Bearer "));
  EXPECT_EQ(ann.Open(suite.ProxyURL() + "/ujrw-launcher/x/status").Status, 200);
  EXPECT_THAT(ann.Open(suite.ProxyURL() + "/inventory/x/ardentixs").Body,
              HasSubstr(R"("id":"one","display_name":"one")"));
  EXPECT_EQ(ann.SignIns, 1);
  EXPECT_EQ(ann.Open(suite.ProxyURL() + "/logout").URL, suite.Provider.BrowserURL() + "/session/end");
  ann.Open(page);
  EXPECT_EQ(ann.SignIns, 2);
}

class RoadScenario : public testing::TestWithParam<bool> {};

INSTANTIATE_TEST_SUITE_P(, RoadScenario, testing::Bool(),
                         [](const auto& test) { return test.param ? "OverTLS" : "Plain"; });

TEST_P(RoadScenario, ALinkThatNamesAnObjectLeadsToThePageThatShowsIt) {
  InstalledSuite suite({.TLS = GetParam()});
  suite.Ardentix.One.AddStorage("S1", "11");
  suite.Ardentix.Two.AddObject({.Signature = "vm#a b"});
  suite.Ardentix.Three.AddStorage("S1", "33");
  scenarios::testkit::AddElementManager(suite.Registry, "manager", "11", suite.URL() + "/manager/");

  const std::string analytics = "/main.htm?module=analytics&param%5BbasePointNodeType%5D=";
  const std::pair<std::string, std::string> cases[] = {
      {"/vm?var-signatures=vm%23a+b",
       suite.Ardentix.Two.URL() + analytics + "VIRTUAL_MACHINE&param%5BbasePointNodeID%5D%5B%5D=vm%23a%20b"},
      {"/raid-storage?var-data_centers=Accra&var-instances=S1",
       suite.Ardentix.Three.URL() + analytics + "STORAGE&param%5BbasePointNodeID%5D%5B%5D=raidStorage%2333"},
      {"/elementmanagers?var-data_centers=Oslo&var-instances=S1", suite.URL() + "/manager"},
      {"/search-panel/callback?dashboardPath=home&panelId=7&searchWord=a%26b&resourceType=Volumes",
       suite.URL() + "/lumeris/d/home?viewPanel=7&orgId=1&fullscreen&panelId=7&searchWord=a%26b&resourceType=Volumes"},
  };
  Browser ann(suite, "id-ann");
  for (const auto& [link, want] : cases) {
    EXPECT_EQ(ann.Open(text::Concat(suite.ProxyURL(), "/ujrw-launcher/x", link)).URL, want);
  }
  EXPECT_EQ(ann.SignIns, 1);
}

}  // namespace
}  // namespace lumeris
