/*
 * Sends recorded requests through the handler that Serve returns and compares the answers as text.
 * Ask builds an API in which only GetVM has a handler of its own, so the other operations answer
 * 501 and show by their name where the router led. The tests cover routing, the token check, the
 * API document and its page; ServeError is called directly.
 */
#include "launch-service/restapi/api.h"

#include "base/http/testkit/recorder.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"

namespace lumeris::restapi {
namespace {

using http::testkit::IncomingRequest;
using http::testkit::Recorder;

/// "STATUS CONTENT-TYPE BODY", to a request with these tokens.
std::string Ask(std::string_view method, std::string_view target,
                const http::Header& header = {{"X-Access-Token", "t"}}) {
  UjrwLauncherAPI api;
  api.GetVMHandler = [](http::ResponseWriter& writer, http::Request& request) {
    MUST(writer.Write(text::Concat("vm ", request.URL.RawQuery)));
  };
  const Recorder answer = http::testkit::Record(Serve(std::move(api)), IncomingRequest(method, target, header));
  EXPECT_EQ(answer.Sent.Get("Connection"), "close");
  // Allow is expected to name GET with a 405 and to be empty otherwise, so each call of Ask checks
  // this along with the closed connection.
  EXPECT_EQ(answer.Sent.Get("Allow"), answer.Status == http::StatusMethodNotAllowed ? "GET" : "");
  return text::Format("%d %s %s", answer.Status, answer.Sent.Get("Content-Type"), answer.Body);
}

TEST(API, LeadsToTheOperations) {
  // The handler for "/v1/vm" sets no content type, which leaves two spaces after its 200. Escapes
  // such as %2F stay as they were sent, both in the raw query and in the path that a 404 names.
  const struct {
    std::string_view Method;
    std::string_view Target;
    std::string_view Want;
  } cases[] = {
      {"GET", "/v1/vm?var-signatures=%3C", "200  vm var-signatures=%3C"},
      {"GET", "/v1/search-panel/callback",
       "501 application/json \"operation GetSearchPanelCallback has not yet been implemented\"\n"},
      {"GET", "/status", R"(404 application/json {"code":404,"message":"path /status was not found"})"},
      {"GET", "/v1/a%2Fb%3C%3E", R"(404 application/json {"code":404,"message":"path /v1/a%2Fb%3C%3E was not found"})"},
      {"GET", "/v1/swagger.json",
       R"(404 application/json {"code":404,"message":"path /v1/swagger.json was not found"})"},
      {"POST", "/v1/vm", R"(405 application/json {"code":405,"message":"method POST is not allowed, but [GET] are"})"},
  };
  for (const auto& [method, target, want] : cases) {
    EXPECT_EQ(Ask(method, target), want);
  }
}

TEST(API, AsksForATokenExceptForTheStatus) {
  constexpr std::string_view Refused =
      R"(401 application/json {"code":401,"message":"unauthenticated for invalid credentials"})";
  EXPECT_EQ(Ask("GET", "/v1/vm", {}), Refused);
  // An empty token counts as none.
  EXPECT_EQ(Ask("GET", "/v1/vm", {{"X-Access-Token", ""}}), Refused);
  // The placeholder's text shows that the request got through without a token.
  EXPECT_THAT(Ask("GET", "/v1/status", {}), testing::HasSubstr("operation GetStatus"));
}

TEST(API, DescribesItself) {
  const std::string document = Ask("POST", "/swagger.json", {});
  ASSERT_TRUE(document.starts_with("200 application/json {"));
  // The prefix "200 application/json " has 4 + 16 + 1 = 21 characters, so the document starts at
  // index 21.
  const auto swagger = MUST(json::Unmarshal<json::Value>(std::string_view(document).substr(21)));
  const json::Value& paths = swagger["paths"];
  EXPECT_EQ(paths.Size(), 15U);
  // Index 1 is panelId, as the document keeps the parameter order of the operation's table entry.
  EXPECT_EQ(MUST(json::Marshal(paths["/search-panel/callback"]["get"]["parameters"].At(1))),
            R"({"format":"int64","in":"query","name":"panelId","required":true,"type":"integer"})");
  EXPECT_EQ(MUST(json::Marshal(paths["/elementmanagers"]["get"]["responses"]["409"])),
            R"({"description":"conflict error","schema":{"$ref":"#/definitions/ConflictError"}})");

  const std::string page = Ask("GET", "/v1/docs", {});
  EXPECT_THAT(page, testing::StartsWith("200 text/html; charset=utf-8 <!DOCTYPE html>"));
  EXPECT_THAT(page, testing::HasSubstr("<title>ujrw-launcher server</title>"));
  EXPECT_THAT(page, testing::HasSubstr("GET /v1/search-panel/callback"));
  const url::URL link = MUST(url::Parse(text::Cut(text::Cut(page, "<a href=\"").After, "\"").Before));
  // The link is relative so that it also works below a path prefix: "../swagger.json" seen from
  // "/ujrw-launcher/v1/docs" leads to "/ujrw-launcher/swagger.json".
  for (const std::string root : {"http://localhost:25081", "https://gateway/ujrw-launcher"}) {
    EXPECT_EQ(MUST(url::Parse(root + "/v1/docs")).ResolveReference(link).String(), root + "/swagger.json");
  }
}

TEST(ServeError, TellsCodesThatAreNoStatusInTheBody) {
  Recorder answer;
  ServeError(answer, 602, "<x>");
  EXPECT_EQ(answer.Status, 422);
  EXPECT_EQ(answer.Body, R"({"code":602,"message":"\u003cx\u003e"})");
}

}  // namespace
}  // namespace lumeris::restapi
