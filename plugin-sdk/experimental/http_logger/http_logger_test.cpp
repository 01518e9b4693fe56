#include "plugin-sdk/experimental/http_logger/http_logger.h"

#include "base/http/testkit/calls.h"
#include "base/json/json.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"
#include "base/testkit/sandbox.h"

namespace lumeris::experimental::http_logger {
namespace {

using http::testkit::BodyOf;
using http::testkit::OutgoingRequest;

class HTTPLoggerTest : public testing::Test {
 protected:
  HTTPLoggerTest() {
    next->Header = {{"Content-Type", "text/plain"}, {"Set-Cookie", "a=secret"}};
    next->Body = "answer";
  }

  json::Value Archive() const { return MUST(json::Unmarshal<json::Value>(MUST(os::ReadFile(path)))).Get("log"); }

  const testkit::TempFolder folder;
  const std::string path = folder / "new/traffic.har";
  const std::shared_ptr<http::testkit::FakeTransport> next = std::make_shared<http::testkit::FakeTransport>();
  const http::Sender logger = NewHTTPLogger("db", next, {.Path = path, .EnabledFn = [] { return true; }});
};

TEST_F(HTTPLoggerTest, RecordsAnExchangeWithoutItsSecrets) {
  http::Request request = OutgoingRequest("POST", "http://me:secret@a.test/q?x=1&x=2",
                                          {{"Authorization", "secret"},
                                           {"Cookie", "b=secret"},
                                           {"X-Amz-Security-Token", "secret"},
                                           {"X-A", "1"},
                                           {"X-A", "2"}});
  request.Body = std::make_shared<io::StringReader>("query");
  const Result<http::Response> response = logger->RoundTrip(request);
  EXPECT_EQ(MUST(BodyOf(response)), "answer");
  EXPECT_FALSE(response->Header.Has("Set-Cookie"));
  EXPECT_EQ(next->Requests.at(0).Header, request.Header);
  EXPECT_EQ(MUST(io::ReadAll(*next->Requests.at(0).Body)), "query");

  EXPECT_EQ(MUST(os::Stat(path)).Permissions, 0600);
  EXPECT_THAT(MUST(os::ReadFile(path)), testing::Not(testing::HasSubstr("secret")));
  const json::Value archive = Archive();
  EXPECT_EQ(archive["pages"].At(0)["title"], "Zephrin E2E");
  const json::Value& entry = archive["entries"].At(0);
  EXPECT_EQ(entry["request"], MUST(json::Unmarshal<json::Value>(R"({
    "method": "POST", "url": "http://me:xxxxx@a.test/q?x=1&x=2", "httpVersion": "HTTP/1.1", "cookies": [],
    "headers": [{"name": "X-A", "value": "1"}], "queryString": [{"name": "x", "value": "1"}],
    "postData": {"mimeType": "", "text": "query"}, "headersSize": 0, "bodySize": 5})")));
  EXPECT_EQ(entry["response"], MUST(json::Unmarshal<json::Value>(R"({
    "status": 200, "statusText": "200 OK", "httpVersion": "HTTP/1.1", "cookies": [],
    "headers": [{"name": "Content-Type", "value": "text/plain"}], "redirectURL": "",
    "content": {"size": 6, "mimeType": "text/plain", "text": "answer"}, "headersSize": -1, "bodySize": 6})")));
}

TEST_F(HTTPLoggerTest, RecordsOnlyRequestsThatDiffer) {
  folder.Write("new/traffic.har", "damaged");
  const std::pair<http::Request, bool> cases[] = {
      {OutgoingRequest("GET", "http://me:pw@a.test/?x=1", {{"X-A", "1"}}), true},
      {OutgoingRequest("GET", "http://me:pw@a.test/?x=1", {{"X-A", "1"}, {"X-B", "1"}}), false},
      {OutgoingRequest("GET", "http://me:pw@a.test/?x=1", {{"X-A", "2"}}), true},
      {OutgoingRequest("GET", "http://a.test/?x=2"), true},
      {OutgoingRequest("POST", "http://a.test/", {}, "a"), true},
      {OutgoingRequest("POST", "http://a.test/", {}, "b"), true},
      {OutgoingRequest("POST", "http://a.test/", {}, "a"), false},
      {OutgoingRequest("PUT", "http://a.test/", {}, "a"), true},
  };
  size_t recorded = 0;
  for (const auto& [request, isNew] : cases) {
    EXPECT_EQ(logger->RoundTrip(request)->Header.Has("Set-Cookie"), !isNew);
    recorded += isNew ? 1 : 0;
    EXPECT_EQ(Archive()["entries"].Size(), recorded);
  }
}

TEST_F(HTTPLoggerTest, FailsWhenItCannotRecord) {
  folder.Write("new", "a file where the folder should be");
  EXPECT_FAILS(logger->RoundTrip(OutgoingRequest("GET", "http://a.test")), testing::HasSubstr(folder / "new"));
}

TEST_F(HTTPLoggerTest, TakesItsDefaultsFromTheEnvironment) {
  const testkit::ScopedEnv temporary("TMPDIR", folder.Path());
  const testkit::ScopedEnv noPath("ZQ_PLUGIN_HAR_LOG_PATH", std::nullopt);
  const http::Sender plain = NewHTTPLogger("db", next);
  for (const std::string enabled : {"TRUE", "true"}) {
    const testkit::ScopedEnv setting("ZQ_PLUGIN_HAR_LOG_ENABLED", enabled);
    EXPECT_TRUE(MUST(os::ReadDirectory(folder.Path())).empty());
    ASSERT_OK(plain->RoundTrip(OutgoingRequest("GET", "http://a.test")));
  }
  EXPECT_THAT(MUST(os::ReadDirectory(folder.Path())).at(0).Name, testing::MatchesRegex("db_[0-9]{13}\\.har"));
}

}  // namespace
}  // namespace lumeris::experimental::http_logger
