#include "pkg/api/http_server.h"

#include "base/gzip/gzip.h"
#include "base/http/testkit/raw_client.h"
#include "base/os/file.h"
#include "base/sql/registry.h"
#include "base/sql/testkit/server.h"
#include "base/tasks/signal.h"
#include "base/tasks/wait.h"
#include "base/text/strings.h"
#include "pkg/api/listening.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/testkit/stop.h"
#include "pkg/setting/testkit/cfg.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using testkit::Console;

// They hold no mail templates, so the list of those is emptied.
constexpr const char* OwnStaticFiles =
    "[emails]\ntemplates_pattern = ,\n[server]\nstatic_root_path = {folder}/public\n";

/// The whole answer to a request that is sent exactly as given.
std::string Ask(Console& console, std::string_view methodAndTarget, std::string_view fields = "") {
  http::testkit::RawClient client(console.Address());
  client.Send(text::Format("%s HTTP/1.0\r\nHost: localhost\r\n%s\r\n", methodAndTarget, fields));
  return MUST(client.ReadToEnd());
}

/// What a stranger gets for a page that no route and no file answers.
const auto SentToLogin = testing::AllOf(StartsWith("HTTP/1.1 302 "), HasSubstr("Location: /login\r\n"));

/// The field with which a request gets past the guard of unknown paths.
std::string SessionOfAdmin(Console& console) {
  return text::Format("Cookie: zephrin_session=%s\r\n", console.As(console.Admin()).Cookies.at("zephrin_session"));
}

testing::Matcher<std::string> Answer(int status, const std::string& excerpt = "") {
  return testing::AllOf(StartsWith(text::Format("HTTP/1.1 %d ", status)), HasSubstr(excerpt));
}

std::string BodyOf(const std::string& answer) {
  return answer.substr(answer.find("\r\n\r\n") + 4);
}

TEST(HTTPServer, AnswersProbes) {
  const testkit::ScopedProcessSettings process;
  process->Build = {.Version = "1.2.3", .Commit = "abc"};
  Console console;
  EXPECT_EQ(BodyOf(Ask(console, "GET /healthz")), "Ok");
  EXPECT_THAT(Ask(console, "POST /healthz"), SentToLogin);

  const std::string health = Ask(console, "GET /api/health");
  EXPECT_THAT(health, Answer(200, "Content-Type: application/json; charset=UTF-8\r\n"));
  EXPECT_EQ(BodyOf(health), "{\n  \"commit\": \"abc\",\n  \"database\": \"ok\",\n  \"version\": \"1.2.3\"\n}");
  EXPECT_EQ(BodyOf(Ask(console, "HEAD /api/health")), "");
}

TEST(HTTPServer, KeepsItsVersionAndMetricsToItselfWhenToldTo) {
  Console discreet("[auth.anonymous]\nhide_version = true\n[metrics]\nenabled = false");
  EXPECT_EQ(BodyOf(Ask(discreet, "GET /api/health")), "{\n  \"database\": \"ok\"\n}");
  EXPECT_THAT(Ask(discreet, "GET /metrics"), SentToLogin);
}

TEST(HTTPServer, MetricsNeedTheirCredentialsAndComeAsAsked) {
  Console console("[metrics]\nbasic_auth_username = scraper\nbasic_auth_password = secret");
  const std::string right = "Authorization: Basic c2NyYXBlcjpzZWNyZXQ=\r\n";
  for (const char* wrong :
       {"", "Authorization: Basic c2NyYXBlcjp3cm9uZw==\r\n", "Authorization: Basic eDpzZWNyZXQ=\r\n"}) {
    const std::string refusal = Ask(console, "GET /metrics", wrong);
    EXPECT_THAT(refusal, Answer(401));
    EXPECT_EQ(BodyOf(refusal), "");
  }
  EXPECT_THAT(Ask(console, "GET /metrics", right), Answer(200, "\nardentix_lumeris_tessaly_api_login_post_total 0\n"));

  const std::string packed =
      Ask(console, "GET /metrics", right + "Accept: application/openmetrics-text\r\nAccept-Encoding: gzip\r\n");
  EXPECT_THAT(packed, Answer(200, "Content-Type: application/openmetrics-text"));
  EXPECT_THAT(MUST(gzip::Decompress(BodyOf(packed), 1 << 20)), testing::EndsWith("# EOF\n"));
}

TEST(HTTPServer, ServesStaticFilesAndNothingBesideThem) {
  Console console(text::Concat(OwnStaticFiles,
                               "[external_image_storage]\nprovider = local\n[feature_toggles]\nenable = swaggerUi"));
  for (const char* name :
       {"public/build/app.js", "public/img/logo.svg", "public/docs/index.html", "public/robots.txt",
        "public/views/swagger.html", "public/views/index.html", "data/png/panel.png", "secret.ini", "publicx"}) {
    console.Folder.Write(name, name);
  }

  const struct {
    const char* request;
    int status;
    const char* excerpt = "";
    const char* fields = "";
  } cases[] = {
      {"GET /public/build/app.js", 200, "Cache-Control: public, max-age=31536000\r\n"},
      {"GET /public/img/logo.svg", 200, "Cache-Control: public, max-age=3600\r\n"},
      {"HEAD /public/img/logo.svg", 200, "Content-Type: image/svg+xml"},
      {"GET /public/img/logo.svg", 206, "\r\n\r\nimg", "Range: bytes=7-9\r\n"},
      {"GET /public/img/logo.svg", 304, "", "If-Modified-Since: Fri, 01 Jan 2100 00:00:00 GMT\r\n"},
      {"GET /public/img/attachments/panel.png", 200, "png/panel.png"},
      {"GET /robots.txt", 200, "public/robots.txt"},
      {"GET /public/docs", 302, "Location: /public/docs/\r\n"},
      {"GET /public/docs/", 200, "public/docs/index.html"},
      {"GET /swagger-ui", 200, "public/views/swagger.html"},
      {"GET /public/img/", 404},
      {"POST /public/img/logo.svg", 404},
      {"GET /robots.txtx", 404},
      {"GET /publicx", 404},
      {"GET /public/views/swagger.html", 404},
      {"GET /public/views/./swagger.html", 404},
      {"GET /public/../secret.ini", 404},
      {"GET /public/%2e%2e%2fsecret.ini", 404},
      {"GET /robots.txt/../../secret.ini", 404},
      {"GET /public/robots.txt%00.png", 404},
  };
  const std::string session = SessionOfAdmin(console);
  for (const auto& [request, status, excerpt, fields] : cases) {
    // Files need no session, while only those who have one learn that there is none.
    EXPECT_THAT(Ask(console, request, status == 404 ? session : fields), Answer(status, excerpt)) << request;
  }
}

TEST(HTTPServer, UnderASubPathInDevelopment) {
  Console console(text::Concat("app_mode = development\n", OwnStaticFiles,
                               "root_url = http://localhost/console/\nserve_from_sub_path = true"));
  console.Folder.Write("public/build/app.js", "");
  EXPECT_THAT(Ask(console, "GET /console/public/build/app.js"),
              Answer(200, "Cache-Control: max-age=0, must-revalidate, no-cache"));
  EXPECT_THAT(Ask(console, "GET /console/public/build"), Answer(302, "Location: /console/public/build/\r\n"));
  EXPECT_THAT(Ask(console, "GET /console/healthz"), Answer(200));
}

TEST(HTTPServer, AFailingHandlerGetsTheShippedErrorPage) {
  Console console;
  console.Services().RouteRegister->Get("/fail", [](web::Context&) { errors::Fail("the secret reason"); });
  const std::string page = Ask(console, "GET /fail");
  EXPECT_THAT(page, Answer(500, "<h1>Server Error</h1>"));
  EXPECT_THAT(page, Not(HasSubstr("secret")));
}

TEST(HTTPServer, AtAStopRequestsInFlightHave25Seconds) {
  Console console;
  tasks::Signal begun;
  console.Services().RouteRegister->Get("/endless", [&](web::Context& context) {
    context.Resp().Flush();
    begun.Set();
    std::ignore = tasks::WaitForEnd(context.Req().Context);
  });
  http::testkit::RawClient client(console.Address());
  client.Send("GET /endless HTTP/1.0\r\nHost: localhost\r\n\r\n");
  ASSERT_OK(begun.Wait({}));

  EXPECT_GE(testkit::Stop(console), 25s);
}

TEST(HTTPServer, LinksBehindTheContextHandlerRunInOrder) {
  Console console("[server]\nenforce_domain = true\n[security]\ncontent_security_policy = true");
  const auto mark = [](std::string name) {
    return [name](models::ReqContext& context) {
      const bool hasPolicy = context.Resp().Header().Has("Content-Security-Policy");
      context.Resp().Header().Add("X-Link", text::Format("%s %v %v", name, hasPolicy, context.SkipCache));
    };
  };
  wiring::Graph& graph = console.Services();
  graph.RouteRegister->Get("/page", [](web::Context& context) { context.Resp().WriteHeader(http::StatusNoContent); });
  graph.HTTPServer->AddMiddleware(mark("global"));
  graph.HTTPServer->AddNamedMiddleware([&](std::string_view pattern) { return mark(std::string(pattern)); });

  EXPECT_THAT(Ask(console, "GET /page", "X-Zephrin-NoCache: true\r\n"),
              Answer(204, "X-Link: global true true\r\nX-Link: /page true true\r\n"));
  EXPECT_THAT(Ask(console, "GET /api/unknown"), Answer(401));
  EXPECT_THAT(Ask(console, "GET http://elsewhere/page"), Answer(301, "Location: " + graph.Cfg->AppURL + "page"));
  EXPECT_THAT(Ask(console, "GET http://elsewhere/healthz"), Answer(200));
}

class DatabaseOutage : public testing::TestWithParam<std::string_view> {};
INSTANTIATE_TEST_SUITE_P(, DatabaseOutage, testing::Values("postgres", "mysql"), sql::testkit::NameOfDriver);

TEST_P(DatabaseOutage, IsReportedWithinFiveSecondsAndSoIsItsEnd) {
  sql::testkit::Server database(GetParam());
  database.Start();
  MUST(MUST(sql::Open(GetParam(), database.DataSource()))->Exec({}, "CREATE DATABASE console"));
  Console console(text::Format("[database]\ntype = %s\nhost = %s\nname = console\nuser = %s\n", GetParam(),
                               database.Host(), GetParam() == "mysql" ? "root" : "postgres"));
  const auto healthLater = [&] {
    console.Clock.Advance(5s + 1ns);
    return Ask(console, "GET /api/health");
  };
  EXPECT_THAT(healthLater(), Answer(200));

  database.Stop();
  EXPECT_THAT(Ask(console, "GET /api/health"), Answer(200)) << "the answer is remembered";
  EXPECT_THAT(healthLater(), Answer(503, R"("database": "failing")"));
  EXPECT_THAT(Ask(console, "GET /healthz"), Answer(200));

  database.Start();
  EXPECT_THAT(healthLater(), Answer(200, R"("database": "ok")"));
}

TEST(Listening, SaysWhatIsWrongWithTheCertificate) {
  const struct {
    setting::Scheme protocol;
    const char* certificate;
    const char* key;
    const char* message;
  } cases[] = {
      {setting::Scheme::HTTPS, "", "", "cert_file cannot be empty when using HTTPS"},
      {setting::Scheme::HTTP2, "none", "", "cert_key cannot be empty when using HTTP2"},
      {setting::Scheme::HTTP2, "none", "none", R"(cannot find SSL cert_file at "none")"},
      {setting::Scheme::HTTPS, "Makefile", "none", R"(cannot find SSL key_file at "none")"},
      {setting::Scheme::HTTPS, "Makefile", "Makefile", "tls: failed to find any PEM data in certificate input"},
  };
  for (const auto& [protocol, certificate, key, message] : cases) {
    setting::Cfg cfg;
    cfg.Protocol = protocol;
    cfg.CertFile = certificate;
    cfg.KeyFile = key;
    EXPECT_FAILS(ConfigureTLS(cfg), message);
  }
}

TEST(Listening, TakesAnIPv6HostWithOrWithoutBrackets) {
  for (const char* host : {"2001:db8::1", "[2001:db8::1]"}) {
    setting::Cfg cfg;
    cfg.HTTPAddr = host;
    cfg.HTTPPort = "3000";
    EXPECT_FAILS(OpenListener({}, cfg),
                 StartsWith("failed to open listener on address [2001:db8::1]:3000: listen tcp"));
  }
}

}  // namespace
}  // namespace lumeris::api
