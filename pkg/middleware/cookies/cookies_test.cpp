/*
 * Checks the exact Set-Cookie lines, once for attributes taken from the settings and once for how
 * a session's lifetime becomes Max-Age.
 */
#include "pkg/middleware/cookies/cookies.h"

#include "base/testkit/expect.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::cookies {
namespace {

TEST(Cookies, TakeTheirAttributesFromTheSettings) {
  // A disabled SameSite leaves the attribute out, whereas "none" writes it. The path is that of
  // the root URL without its final slash.
  const std::pair<std::string, std::string> cases[] = {
      {"", "a=; Path=/; Max-Age=0; HttpOnly; SameSite=Lax"},
      {"[server]\nroot_url = http://h/console/\n[security]\ncookie_samesite = disabled",
       "a=; Path=/console; Max-Age=0; HttpOnly"},
      {"[security]\ncookie_secure = true\ncookie_samesite = none",
       "a=; Path=/; Max-Age=0; HttpOnly; Secure; SameSite=None"},
  };
  for (const auto& [overrides, line] : cases) {
    // The settings must be in place before the cookie is deleted, as the default options are read
    // from them at that call.
    const testkit::ScopedProcessSettings settings(testkit::LoadCfg(overrides));
    web::testkit::Recorder answer;
    DeleteCookie(answer, "a");
    EXPECT_EQ(answer.Header().Get("Set-Cookie"), line);
  }
}

TEST(Cookies, TheSessionCookieLastsWholeSeconds) {
  const setting::Cfg cfg = testkit::LoadCfg();
  const testkit::ScopedProcessSettings settings(cfg);
  const auto signsIn = [&cfg](models::ReqContext& context) {
    // The three lifetimes meet the three outcomes: 1900ms is cut to one second, 500ms to zero and
    // so to no Max-Age, and 0ms deletes the cookie.
    for (const Duration lifetime : {1900ms, 500ms, 0ms}) {
      WriteSessionCookie(context, cfg, "a b;", lifetime);
    }
  };
  const auto answer =
      web::testkit::ServeThrough({web::testkit::WithReqContext(), signsIn, web::testkit::Says("")}, "/");
  EXPECT_THAT(answer.Sent.Values("Set-Cookie"),
              testing::ElementsAre("zephrin_session=a+b%3B; Path=/; Max-Age=1; HttpOnly; SameSite=Lax",
                                   "zephrin_session=a+b%3B; Path=/; HttpOnly; SameSite=Lax",
                                   "zephrin_session=a+b%3B; Path=/; Max-Age=0; HttpOnly; SameSite=Lax"));
}

}  // namespace
}  // namespace lumeris::cookies
