#include "pkg/middleware/redirects.h"

#include "base/testkit/expect.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using web::testkit::Identify;

class Redirects : public testing::Test {
 protected:
  /// The status with the location, or else with the body.
  static std::string Outcome(const web::Handler& link, http::Request request, Identify caller = {}) {
    web::testkit::App app;
    app.NotFound({web::testkit::WithReqContext(std::move(caller)), link, web::testkit::Says("passed")});
    const auto answer = app.Serve(std::move(request));
    return text::Format("%d %s", answer.Status,
                        answer.Sent.Has("Location") ? answer.Sent.Get("Location") : answer.Body);
  }

  static http::Request Get(std::string_view target, std::string_view host = "example.com") {
    http::Request request = http::testkit::IncomingRequest("GET", target);
    request.Host = host;
    return request;
  }

  setting::Cfg cfg = testkit::LoadCfg("[server]\nroot_url = https://console.org/");
};

TEST_F(Redirects, OtherHostsAreSentToTheDomain) {
  const std::string sent = "301 https://console.org/d/a%2Fb?x=1";
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"console.org", "CONSOLE.org:3000", "200 passed"},
      {"console.org", "console.org", "200 passed"},
      {"::1", "[::1]:3000", "200 passed"},
      {"[::1]", "[::1]", "200 passed"},
      {"console.org", "192.0.2.1:3000", sent},
      {"::1", "[::1", sent},
  };
  for (const auto& [domain, host, outcome] : cases) {
    cfg.Domain = domain;
    EXPECT_EQ(Outcome(ValidateHostHeader(cfg), Get("/d/a%2Fb?x=1", host)), outcome) << host;
  }
  EXPECT_EQ(Outcome(ValidateHostHeader(cfg), Get("http://other/d/a%2Fb?x=1")), sent);
  EXPECT_EQ(
      Outcome(ValidateHostHeader(cfg), Get("/"), [](models::ReqContext& context) { context.IsRenderCall = true; }),
      "200 passed");
}

TEST_F(Redirects, LegacyPanelAddressesAreRewritten) {
  const std::pair<std::string, std::string> cases[] = {
      {"/d/x?panelId=4&fullscreen&edit&orgId=1", "301 https://console.org/d/x?editPanel=4&orgId=1"},
      {"/d/a%3Fb?panelId=4&fullscreen&viewPanel=9", "301 https://console.org/d/a%3Fb?viewPanel=4"},
      {"/d/x?panelId=4", "200 passed"},
  };
  for (const auto& [target, outcome] : cases) {
    EXPECT_EQ(Outcome(RedirectFromLegacyPanelEditURL(cfg), Get(target)), outcome);
  }
}

TEST_F(Redirects, TheQuerySwitchesTheOrganisation) {
  const web::Handler link = OrgRedirect(cfg, [](const Context&, int64_t userID, int64_t orgID) {
    return userID == 7 && orgID == 2 ? Result<>() : errors::New("user does not belong to org");
  });
  const std::pair<std::string, std::string> cases[] = {
      {"/d/abc?kiosk&orgId=2", "302 https://console.org/d/abc?orgId=2&kiosk"},
      {"/d/abc?orgId=2&kiosk=tv", "302 https://console.org/d/abc?kiosk=tv&orgId=2"},
      {"/d/abc?orgId=1", "200 passed"},
      {"/d/abc?orgId=x", "200 passed"},
      {"/d/abc?orgId=3", "404 Not found\n"},
      {"/api/x?orgId=3", "404 {\"message\":\"Not found\"}\n"},
  };
  for (const auto& [target, outcome] : cases) {
    EXPECT_EQ(Outcome(link, Get(target), web::testkit::SignedInAs(roletype::RoleViewer)), outcome);
  }
  EXPECT_EQ(Outcome(link, Get("/d/abc?orgId=3")), "200 passed");
}

}  // namespace
}  // namespace lumeris::middleware
