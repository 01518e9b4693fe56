/*
 * Sends requests over TLS to a SignOnServer and compares status and body as one string. The
 * fixture gives each test a server of its own, and Ask makes one request with a new transport,
 * leaving the Location header in `location`. The steps of the first test build on each other, from
 * creating a service to deleting the datacenter it was tied to; the second mostly goes through a
 * table of refusals.
 */
#include "suite/testkit/sign_on_server.h"

#include "base/http/transport.h"
#include "base/json/json.h"
#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "suite/restclient/client.h"

namespace lumeris::suite::testkit {
namespace {

/// What the server answers to a request as a client of the suite sends it: "404", or "200 {...}".
class SignOnServerTest : public testing::Test {
 protected:
  // The token "(new)" stands for one that the server issues for this request, an empty one leaves
  // out the Authorization header, and others are sent as they are.
  std::string Ask(std::string_view method, const std::string& path, const std::string& body = "",
                  const std::string& token = "(new)") {
    net::CertPool roots;
    roots.AppendCertsFromPEM(server.Root());
    http::Request request = MUST(http::NewRequest({}, method, server.URL() + "portal" + path, body));
    request.Header.Set("Accept", "application/json");
    if (!body.empty()) {
      request.Header.Set("Content-Type", "application/json");
    }
    if (!token.empty()) {
      request.Header.Set("Authorization", "Bearer " + (token == "(new)" ? server.IssueToken() : token));
    }
    const http::Client client{.Transport = http::NewTransport({.TLS = {.RootCAs = roots}})};
    const http::Response response = MUST(client.Do(std::move(request)));
    // The next request overwrites this, so a test has to read it first.
    location = response.Header.Get("Location");
    // Without a body the text is "204 ", which trimming turns into "204".
    return std::string(text::TrimSpace(text::Format("%d %s", response.StatusCode, MUST(io::ReadAll(*response.Body)))));
  }

  SignOnServer server;
  std::string location;
};

TEST_F(SignOnServerTest, KeepsWhatItIsTold) {
  const std::string services = "/app/v1/application-services";
  EXPECT_EQ(Ask("GET", services), "200 []");
  EXPECT_EQ(Ask("POST", services, R"({"name":"a","port":8443})"), "201");
  // The server chooses the id, so it is taken from what follows the last slash.
  const std::string id = location.substr(location.rfind('/') + 1);
  EXPECT_EQ(location, server.URL() + "portal" + services + "/" + id);
  EXPECT_EQ(Ask("GET", services + "/" + id), R"(200 {"id":")" + id + R"(","name":"a","port":8443})");
  // This replaces the whole document: the port is gone from the list below.
  EXPECT_EQ(Ask("PUT", services + "/" + id, R"({"name":"b"})"), "204");

  server.Put("/app/v1/datacenters/d1", R"({"name":"Oslo"})");
  EXPECT_EQ(Ask("PUT", "/app/v1/datacenters/d1/application-services/" + id), "204");
  EXPECT_EQ(Ask("GET", "/app/v1/datacenters/d1/application-services"), R"(200 [{"id":")" + id + R"(","name":"b"}])");
  EXPECT_EQ(Ask("DELETE", "/app/v1/datacenters/d1"), "204");
  EXPECT_THAT(Ask("GET", "/app/v1/datacenters/d1/application-services"), testing::StartsWith("404"));
  // Entry 0 is the first GET. Paths are recorded without "/portal".
  EXPECT_EQ(server.TakeRequests().at(1), "POST " + services + R"( {"name":"a","port":8443})");
}

TEST_F(SignOnServerTest, TakesOnlyWhatOurClientsSend) {
  server.Put("/app/v1/application-services/a");
  const std::string update = "/app/v1/application-services/a/update-status";
  // Zero is refused for port but accepted for internalVersion and idleTimeout, as the last row
  // shows. 2147483648 is one more than an int32 can hold. /configuration is 401 even with a newly
  // issued token.
  const struct {
    std::string Method;
    std::string Path;
    std::string Body;
    std::string Want;
  } cases[] = {
      {"GET", "/app/v1/nothing", "", "404 no such operation"},
      {"GET", "/app/v1/application-services/b", "", "404 there is no /app/v1/application-services/b"},
      {"GET", "/app/v1/application-services?a=1", "", "400 unexpected query"},
      {"GET", "/app/v1/application-services", "{}", "400 unexpected Content-Type"},
      {"GET", "/configuration", "", "401 unexpected Authorization"},
      {"PUT", "/app/v1/application-services/a", R"({"port":0})", "400 port is empty"},
      {"PUT", "/app/v1/application-services/a", R"({"ports":1})", "400 ports is unknown"},
      {"PUT", "/app/v1/application-services/a", R"({"port":2147483648})", "400 port is no int32"},
      {"PUT", "/app/v1/application-services/a", R"({"oidcRedirectUris":[1]})", "400 oidcRedirectUris is no text"},
      {"POST", update, R"({"displayVersion":"","idleTimeout":0})", "400 internalVersion is missing"},
      {"POST", update, R"({"displayVersion":"","internalVersion":0,"idleTimeout":0})", "204"},
  };
  for (const auto& [method, path, body, want] : cases) {
    // Cuts at the first space: "404 no such operation" gives a status and a message, while "204"
    // has no message and so expects no body.
    const auto [status, message, hasMessage] = text::Cut(want, " ");
    EXPECT_EQ(Ask(method, path, body),
              hasMessage ? text::Format(R"(%s {"errorMessage":"%s"})", status, message) : std::string(want));
  }
  EXPECT_THAT(Ask("GET", "/features", "", "unknown"), testing::StartsWith("401"));
  EXPECT_EQ(Ask("GET", "/system/v1/version"), R"(200 {"build":"a text","domain":7,"vendor":7,"version":"a text"})");
}

}  // namespace
}  // namespace lumeris::suite::testkit
