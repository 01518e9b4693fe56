/*
 * Sends requests through two routers with the same routes, one that removes trailing slashes and
 * one that doesn't, and compares status, Location and body as one text. Each handler echoes its
 * pattern and variables, which shows both the chosen route and the decoded values.
 */
#include "suite/restserver/router.h"

#include "base/http/testkit/recorder.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::restserver {
namespace {

// Answers with "/v1/{kind}(a b)", for example. The handler keeps only a view of the pattern, so
// pass a literal.
Route Named(std::string_view method, std::string_view pattern) {
  return {method, pattern, [pattern](http::ResponseWriter& writer, http::Request&, Variables variables) {
            MUST(writer.Write(text::Concat(pattern, "(", text::Join(variables, ","), ")")));
          }};
}

std::string Ask(const Router& router, std::string_view method, std::string_view target) {
  const http::testkit::Recorder answer = http::testkit::Record(router, http::testkit::IncomingRequest(method, target));
  return text::Format("%d %s%s", answer.Status, answer.Sent.Get("Location"), answer.Body);
}

TEST(Router, LeadsToTheFirstRouteThatFits) {
  // "/v1/logout" also fits "/v1/{kind}", so the logout cases depend on this order.
  const std::vector<Route> routes = {Named("GET", "/"), Named("GET", "/v1/logout"), Named("GET", "/v1/{kind}"),
                                     Named("GET", "/v1/{kind}/{id}/{rest...}")};
  const Router strict(routes, {.RemovesTrailingSlash = true});
  const Router plain(routes);
  // HEAD gets 405 because methods are compared exactly and a GET route doesn't stand in for it.
  const struct {
    std::string_view Method;
    std::string_view Target;
    std::string_view Want;
    // Empty means that both routers must give the same answer.
    std::string_view WantPlain = "";
  } cases[] = {
      {"GET", "/", "200 /()"},
      {"GET", "/v1/logout?a=1", "200 /v1/logout()"},
      {"GET", "/v1/a%20b", "200 /v1/{kind}(a b)"},
      {"GET", "/v1/a/7/", "200 /v1/{kind}/{id}/{rest...}(a,7,)"},
      {"GET", "/v1/a/7/b%2Fc/d%3F", "200 /v1/{kind}/{id}/{rest...}(a,7,b/c/d?)"},
      {"GET", "/v1/a/7", "404 404 page not found\n"},
      {"GET", "/v2", "404 404 page not found\n"},
      {"POST", "/v1/logout", "405 "},
      {"HEAD", "/", "405 "},
      {"GET", "/v1/logout/?a=%2F", "301 /v1/logout?a=%2F", "404 404 page not found\n"},
      {"GET", "//evil.example/%2e%2e/v1//a%20b/?x", "301 /v1/a%20b/?x"},
      {"GET", "/v1/a/./7/b/..", "301 /v1/a/7"},
  };
  for (const auto& [method, target, want, wantPlain] : cases) {
    EXPECT_EQ(Ask(strict, method, target), want) << target;
    EXPECT_EQ(Ask(plain, method, target), wantPlain.empty() ? want : wantPlain) << target;
  }
}

}  // namespace
}  // namespace lumeris::restserver
