/*
 * Checks which URLs, headers and bodies the client sends. Each test makes clients for various base
 * URLs that share one fake transport, and compares the last request it received with the expected
 * text.
 */
#include "pkg/tsdb/prometheus/client/client.h"

#include "base/http/testkit/calls.h"
#include "base/testkit/expect.h"

namespace lumeris::prometheus::client {
namespace {

class PrometheusClient : public testing::Test {
 protected:
  Client To(std::string url, std::string method = "") const {
    // The clients share the server, so its list of requests grows over a test, and Sent looks at
    // the newest.
    return {{.Transport = server}, std::move(method), std::move(url)};
  }

  /// "GET http://...", and the content type if there is one.
  std::string Sent() const {
    const http::Request& request = server->Requests.back();
    const std::string_view type = request.Header.Get("Content-Type");
    return text::Format("%s %s%s%s", request.Method, request.URL.String(), type.empty() ? "" : " ", type);
  }

  const Context ctx;
  const std::shared_ptr<http::testkit::FakeTransport> server = std::make_shared<http::testkit::FakeTransport>();
  // Neither Start nor End is a multiple of the step, so that rounded and exact times can be told
  // apart.
  const models::Query query{.Expr = "up{a=\"b c\"}",
                            .Step = 1500ms,
                            .Start = Time::FromUnix(1'700'000'000, 250'000'000),
                            .End = Time::FromUnix(1'700'000'004, 250'000'000)};
};

TEST_F(PrometheusClient, PutsTheParametersIntoTheURL) {
  const std::string expr = "query=up%7Ba%3D%22b+c%22%7D";
  // Parameters are sent sorted by name. Rounding down to 1.5 s turns the start 1700000000.25 into
  // 1699999999.5 and the end 1700000004.25 into 1700000004.
  const std::string range = "end=1700000004&" + expr + "&start=1699999999.5";
  MUST(To("http://db").QueryRange(ctx, query, {}));
  EXPECT_EQ(Sent(), "GET http://db/api/v1/query_range?" + range + "&step=1.5");
  // The base URL's query gives way to the real one, while its tenant stays.
  MUST(To("http://db/prom/?query=own&tenant=1", "POST").QueryExemplars(ctx, query, {{"X-A", "1"}}));
  EXPECT_EQ(Sent(),
            "POST http://db/prom/api/v1/query_exemplars?" + range + "&tenant=1 application/x-www-form-urlencoded");
  EXPECT_EQ(server->Requests.back().Header.Get("X-A"), "1");
  EXPECT_TRUE(server->Requests.back().Header.Has("Idempotency-Key"));
  // The base path is tidied as well: "//a/../b/" becomes "/b". The time keeps its fraction, as it
  // isn't rounded.
  MUST(To("http://db//a/../b/").QueryInstant(ctx, query, {}));
  EXPECT_EQ(Sent(), "GET http://db/b/api/v1/query?" + expr + "&time=1700000004.25");

  // The port isn't a number, so no request is made, and the error must not repeat the password
  // from the URL.
  const Result<http::Response> unsent = To("http://me:secret@db:port").QueryInstant(ctx, query, {});
  EXPECT_FAILS(unsent, testing::Not(testing::HasSubstr("secret")));
}

TEST_F(PrometheusClient, KeepsResourcesBelowTheURLOfTheDataSource) {
  // Each case holds the path, the URL asked for and the URL sent. Steps upwards end at /prom,
  // however many there are. An escaped "%2e%2e" is taken literally and its percent signs are
  // escaped again, so it can't climb either. The tenant of the base URL is missing from all of
  // them.
  const std::tuple<std::string, std::string, std::string> cases[] = {
      {"api/v1/labels", "api/v1/labels?match[]=up", "http://db/prom/api/v1/labels?match[]=up"},
      {"/api/v1/labels", "", "http://db/prom/api/v1/labels"},
      {"../admin", "", "http://db/prom/admin"},
      {"api/../../..//admin", "", "http://db/prom/admin"},
      {"%2e%2e/admin", "", "http://db/prom/%252e%252e/admin"},
      {"", "", "http://db/prom"},
  };
  for (const auto& [path, url, sent] : cases) {
    MUST(To("http://db/prom?tenant=1").QueryResource(ctx, {.Path = path, .Method = "GET", .URL = url}));
    EXPECT_EQ(Sent(), "GET " + sent) << path;
  }

  // Unlike a query, a resource request sends its body, and repeated headers stay separate values.
  MUST(
      To("http://db")
          .QueryResource(ctx, {.Path = "rules", .Method = "POST", .Headers = {{"x-a", {"1", "2"}}}, .Body = "name=a"}));
  EXPECT_EQ(Sent(), "POST http://db/rules application/x-www-form-urlencoded");
  const http::Request& posted = server->Requests.back();
  EXPECT_THAT(posted.Header.Values("x-a"), testing::ElementsAre("1", "2"));
  EXPECT_EQ(MUST(io::ReadAll(*posted.Body)), "name=a");
}

}  // namespace
}  // namespace lumeris::prometheus::client
