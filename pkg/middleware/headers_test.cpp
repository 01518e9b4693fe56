#include "pkg/middleware/headers.h"

#include "base/testkit/expect.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::middleware {
namespace {

using models::ReqContext;
using web::testkit::Recorder;
using web::testkit::Says;
using web::testkit::ServeThrough;
using web::testkit::WithReqContext;

http::Header DefaultHeaders(std::string_view settings, std::string_view path) {
  const setting::Cfg cfg = testkit::LoadCfg(settings);
  const auto caches = [](web::Context& context) { context.Resp().Header().Set("Cache-Control", "max-age=60"); };
  return ServeThrough({AddDefaultResponseHeaders(cfg), caches, Says("")}, path).Sent;
}

TEST(DefaultResponseHeaders, OverrideTheHandlers) {
  EXPECT_EQ(DefaultHeaders("", "/api/search"), (http::Header{{"Cache-Control", "no-cache"},
                                                             {"Pragma", "no-cache"},
                                                             {"Expires", "-1"},
                                                             {"X-Frame-Options", "deny"},
                                                             {"X-Content-Type-Options", "nosniff"},
                                                             {"X-XSS-Protection", "1; mode=block"}}));
}

TEST(DefaultResponseHeaders, FollowTheSettingsAndSpareRelayedCaching) {
  const std::string_view settings = R"([security]
allow_embedding = true
x_content_type_options = false
x_xss_protection = false
strict_transport_security = true
strict_transport_security_max_age_seconds = 600
strict_transport_security_preload = true
strict_transport_security_subdomains = true)";
  EXPECT_EQ(DefaultHeaders(settings, "/api/datasources/proxy/1/query"),
            (http::Header{{"Cache-Control", "max-age=60"},
                          {"Strict-Transport-Security", "max-age=600; preload; includeSubDomains"}}));
  EXPECT_EQ(DefaultHeaders("", "/avatar/0").Get("Cache-Control"), "max-age=60");
  EXPECT_EQ(DefaultHeaders("", "/api/snapshots/0").Get("Cache-Control"), "max-age=60");
  EXPECT_EQ(DefaultHeaders("", "/public/plugins/a/b").Get("Cache-Control"), "max-age=60");
}

TEST(DefaultResponseHeaders, KeepErrorsOutOfCaches) {
  const setting::Cfg cfg = testkit::LoadCfg("");
  for (const std::string_view path : {"/avatar/0", "/api/snapshots/0", "/public/plugins/a/b"}) {
    EXPECT_EQ(ServeThrough({AddDefaultResponseHeaders(cfg), Says("not found")}, path).Sent.Get("Cache-Control"),
              "no-cache");
  }
}

TEST(ContentSecurityPolicy, HasAFreshNonceForEachRequest) {
  setting::Cfg cfg = testkit::LoadCfg("[server]\nroot_url = https://h:3000/sub/");
  const auto serve = [&cfg] {
    const auto showsNonce = [](ReqContext& context) { MUST(context.Resp().Write(context.RequestNonce)); };
    return ServeThrough({WithReqContext(), AddCSPHeader(cfg, log::New("http.server")), showsNonce}, "/");
  };
  EXPECT_FALSE(serve().Sent.Has("Content-Security-Policy"));

  cfg.CSPEnabled = true;
  cfg.CSPTemplate = "script-src $NONCE; connect-src $ROOT_PATH";
  const Recorder answer = serve();
  EXPECT_EQ(answer.Body.size(), 22U);
  EXPECT_EQ(answer.Sent.Get("Content-Security-Policy"),
            "script-src 'nonce-" + answer.Body + "'; connect-src h:3000/sub/");
  EXPECT_NE(serve().Body, answer.Body);

  cfg.CSPTemplate = "";
  EXPECT_EQ(serve().Body, "{\"message\":\"CSP template has to be configured\"}\n");
}

TEST(NoCacheHeader, MustBeExactlyTrue) {
  const auto shows = [](ReqContext& context) { context.JSON(200, context.SkipCache); };
  for (const auto& [value, skips] : {std::pair{"true", "true\n"}, {"TRUE", "false\n"}}) {
    EXPECT_EQ(ServeThrough({WithReqContext(), HandleNoCacheHeader, shows}, "/", {{"X-Zephrin-NoCache", value}}).Body,
              skips);
  }
}

}  // namespace
}  // namespace lumeris::middleware
