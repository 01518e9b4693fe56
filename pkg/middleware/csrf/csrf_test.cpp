/*
 * Sends a table of requests through the filter in front of a handler that says "passed", and
 * compares the status of each answer.
 */
#include "pkg/middleware/csrf/csrf.h"

#include "base/testkit/expect.h"
#include "pkg/setting/testkit/cfg.h"
#include "pkg/web/testkit/app.h"

namespace lumeris::csrf {
namespace {

// The defaults describe a POST with the login cookie, which the filter does examine. Rows list
// only what differs, and the positional ones rely on the order of the fields.
struct Case {
  int status;
  std::string origin;
  std::string method = "POST";
  std::string path = "/api/x";
  std::string host = "console:3000";
  std::string forwardedHost;
  std::string cookie = "zephrin_session=token";
};

TEST(CSRF, ComparesTheOriginWithTheOwnHosts) {
  Service filter = ProvideCSRFFilter(
      testkit::LoadCfg("[security]\ncsrf_trusted_origins = friend  other\ncsrf_additional_headers = X-Forwarded-Host"));
  filter.AddSafeEndpoint("/safe");
  web::testkit::App app;
  app.NotFound({filter.Middleware(), web::testkit::Says("passed")});

  const Case cases[] = {
      {200, ""},
      {200, "https://console:8080"},
      {200, "https://other"},
      {.status = 200, .origin = "http://[::1]", .host = "[::1]:3000"},
      {.status = 200, .origin = "https://public", .forwardedHost = "public:443"},
      {403, "https://evil"},
      {403, "https://CONSOLE"},
      {403, "https://console@evil"},
      {403, "null"},
      {403, "https://evil", "GET"},
      {200, "https://evil", "OPTIONS"},
      {200, "https://evil", "POST", "/safe"},
      {.status = 200, .origin = "https://evil", .cookie = "another=1"},
      {.status = 403, .origin = "https://friend", .host = ""},
      {400, "http://bad host"},
      {.status = 400, .host = "[::1"},
      {.status = 400, .origin = "https://console", .forwardedHost = "[::1"},
  };
  for (const Case& test : cases) {
    http::Request request = http::testkit::IncomingRequest(
        test.method, test.path,
        {{"Origin", test.origin}, {"Cookie", test.cookie}, {"X-Forwarded-Host", test.forwardedHost}});
    request.Host = test.host;
    const auto answer = app.Serve(request);
    EXPECT_EQ(answer.Status, test.status) << test.method << " from " << test.origin << " to " << test.host;
    // The comparison works both ways: a 403 must carry this text, and a 200 or 400 must not.
    EXPECT_EQ(answer.Body == "origin not allowed\n", test.status == 403);
  }
}

}  // namespace
}  // namespace lumeris::csrf
