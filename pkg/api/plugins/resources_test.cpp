#include "base/http/testkit/raw_client.h"
#include "base/oauth2/token.h"
#include "base/text/strings.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testkit::Answer;
using testkit::Answered;
using testkit::Says;
using Values = std::vector<std::string>;

class PluginResourcesTest : public ::testing::Test {
 protected:
  PluginResourcesTest() {
    MUST(console.Services().PluginRegistry->Add(plugins::testkit::NewPlugin("own", plugins::TypeDataSource, backEnd)));
    MUST(console.Services().PluginRegistry->Add(plugins::testkit::NewPlugin("still", plugins::TypePanel)));
    for (const char* body : {R"({"name":"a","type":"own","access":"proxy","uid":"a","url":"http://db",
              "jsonData":{"keepCookies":["kept","console_session"],"oauthPassThru":true}})",
                             R"({"name":"b","type":"absent","access":"proxy","uid":"b"})"}) {
      EXPECT_THAT(admin.Post("/api/datasources", body), Answered(200));
    }
    backEnd->Pieces = {{.Status = 200}};
  }

  /// The administrator's own, for data sources that ask for it.
  void GiveOAuthToken() {
    MUST(console.Services().AuthInfo->SetAuthInfo({}, {.AuthModule = "oauth_generic_oauth",
                                                       .AuthId = "x",
                                                       .UserId = console.Admin().ID,
                                                       .OAuthToken = oauth2::Token{.AccessToken = "t"}}));
  }

  const std::string Resource = "/api/datasources/uid/a/resources/x";

  testkit::Console console{
      "[auth]\nlogin_cookie_name = console_session\n[auth.generic_oauth]\nenabled = true\n[auth.basic]\nenabled = "
      "true"};
  const std::shared_ptr<plugins::testkit::BackEnd> backEnd = std::make_shared<plugins::testkit::BackEnd>();
  const backend::CallResourceRequest& called = backEnd->CalledResource;
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(PluginResourcesTest, TheBackEndSeesTheRequestWithoutItsCredentials) {
  GiveOAuthToken();
  admin.Cookies["kept"] = "1";
  admin.Cookies["other"] = "2";
  admin = admin.With("X-Forwarded-Host", "h").With("X-Forwarded-For", "10.0.0.9").With("X-Mine", "m");
  admin = admin.With("X-Zephrin-User", "somebody else").With("Referer", "https://console/d/a?auth_token=t");

  EXPECT_THAT(admin.Do("PATCH", "/api/datasources/uid/a/resources/a%20b/c%3Fd%2525?q=%20&r", "body"), Answered(200));
  EXPECT_EQ(called.Method, "PATCH");
  EXPECT_EQ(called.Path, "a b/c?d%25");
  EXPECT_EQ(called.URL, "a%20b/c%3Fd%2525?q=%20&r");
  EXPECT_EQ(called.Body, "body");
  EXPECT_EQ(called.PluginContext.DataSourceInstanceSettings->URL, "http://db");
  EXPECT_EQ(called.Headers.at("Cookie"), Values{"kept=1"});
  EXPECT_EQ(called.Headers.at("Authorization"), Values{"Bearer t"});
  EXPECT_EQ(called.Headers.at("X-Forwarded-For"), Values{"10.0.0.9, 127.0.0.1"});
  EXPECT_EQ(called.Headers.at("X-Mine"), Values{"m"});
  EXPECT_FALSE(called.Headers.contains("X-Forwarded-Host"));
  EXPECT_FALSE(called.Headers.contains("X-Zephrin-User"));
  EXPECT_FALSE(called.Headers.contains("Referer"));

  EXPECT_THAT(admin.Get("/api/plugins/own/resources?q"), Answered(200));
  EXPECT_EQ(called.Path, "");
  EXPECT_EQ(called.URL, "?q");
  EXPECT_FALSE(called.PluginContext.DataSourceInstanceSettings);
  EXPECT_FALSE(called.Headers.contains("Cookie"));

  const testkit::Account root = console.Admin();
  EXPECT_THAT(console.Stranger().WithBasicAuth(root.Login, root.Password).Get("/api/datasources/1/resources/x"),
              Answered(200));
  EXPECT_EQ(called.PluginContext.User->Login, root.Login);
  EXPECT_FALSE(called.Headers.contains("Authorization"));
}

TEST_F(PluginResourcesTest, APasswordForAProxyInFrontIsNotPassedOn) {
  console.Services().Cfg->BasicAuthEnabled = false;
  for (const char* scheme : {"Basic", "basic"}) {
    EXPECT_THAT(admin.With("Authorization", text::Concat(scheme, " YW5uOnNlc2FtZQ==")).Get(Resource), Answered(200));
    EXPECT_FALSE(called.Headers.contains("Authorization")) << scheme;
  }

  // The proxy may add a token for the data source.
  testkit::Caller throughProxy = admin.With("Authorization", "Token of the user");
  throughProxy.Header.Add("Authorization", "Basic YW5uOnNlc2FtZQ==");
  EXPECT_THAT(throughProxy.Get(Resource), Answered(200));
  EXPECT_EQ(called.Headers.at("Authorization"), Values{"Token of the user"});

  GiveOAuthToken();
  EXPECT_THAT(admin.WithBasicAuth("ann", "sesame").Get(Resource), Answered(200));
  EXPECT_EQ(called.Headers.at("Authorization"), Values{"Bearer t"});
}

TEST_F(PluginResourcesTest, UnreadableNamesOfCookiesKeepNone) {
  EXPECT_THAT(admin.Post("/api/datasources", R"({"name":"c","type":"own","access":"proxy","uid":"c","url":"http://db",
                                                 "jsonData":{"keepCookies":"kept"}})"),
              Answered(200));
  admin.Cookies["kept"] = "1";
  const testkit::LogCapture log;
  for (const auto& [uid, warnings] : {std::pair("a", 0), std::pair("c", 1)}) {
    EXPECT_THAT(admin.Get(text::Format("/api/datasources/uid/%s/resources/x", uid)), Answered(200));
    EXPECT_EQ(called.Headers.contains("Cookie"), warnings == 0);
    EXPECT_EQ(log.Find("failed to unpack JSONData in datasource instance settings").size(), warnings);
  }
}

TEST_F(PluginResourcesTest, TheCallerSeesTheAnswerMadeSafe) {
  backEnd->Pieces = {{.Status = 418,
                      .Headers = {{"x-twice", {"1", "2"}},
                                  {"set-cookie", {"a=b"}},
                                  {"content-security-policy", {"none"}},
                                  {"content-length", {"1"}},
                                  {"connection", {"x-hop"}},
                                  {"x-hop", {"1"}}},
                      .Body = "one "},
                     {.Status = 200, .Headers = {{"X-Late", {"1"}}}, .Body = "two"}};
  const Answer answer = admin.Get("/api/datasources/1/resources");
  EXPECT_EQ(answer.Status, 418);
  EXPECT_EQ(answer.Body, "one two");
  EXPECT_THAT(answer.Header.Values("X-Twice"), ElementsAre("1", "2"));
  EXPECT_THAT(answer.Header.Values("Content-Security-Policy"), ElementsAre("sandbox"));
  EXPECT_EQ(answer.Header.Get("Content-Type"), "application/json");
  EXPECT_EQ(answer.Cookie("a"), std::nullopt);
  EXPECT_FALSE(answer.Header.Has("X-Hop"));
  EXPECT_FALSE(answer.Header.Has("X-Late"));

  backEnd->Pieces = {{.Status = 204}};
  EXPECT_FALSE(admin.Get("/api/plugins/own/resources/x").Header.Has("Content-Type"));
}

TEST_F(PluginResourcesTest, SaysWhyThereIsNoAnswer) {
  for (const int64_t status : {0, 101, 199, 600}) {
    backEnd->Pieces = {{.Status = status}};
    EXPECT_THAT(admin.Get("/api/datasources/1/resources"), Says(500, "Failed to call resource")) << status;
  }
  backEnd->Pieces.clear();
  EXPECT_THAT(admin.Get("/api/datasources/1/resources"), Answered(500, R"({"message":"Failed to call resource"})"));
  backEnd->Failure = backendplugin::MethodNotImplementedError;
  EXPECT_THAT(admin.Get("/api/datasources/1/resources"), Says(404, "Not found"));

  const std::tuple<const char*, int, const char*> paths[] = {
      {"plugins/still/resources", 503, "Plugin unavailable"},
      {"plugins/none/resources/x", 404, "Plugin not found"},
      {"datasources/abc/resources", 400, "id is invalid"},
      {"datasources/99/resources", 500, "Unable to load datasource meta data"},
      {"datasources/uid/a.b/resources", 400, "UID is invalid"},
      {"datasources/uid/b/resources/x", 500, "Unable to find datasource plugin"},
  };
  for (const auto& [path, status, message] : paths) {
    EXPECT_THAT(admin.Get(text::Concat("/api/", path)), Says(status, message)) << path;
  }
}

TEST_F(PluginResourcesTest, AnAnswerCutShortDoesNotLookComplete) {
  const testkit::LogCapture log;
  backEnd->Pieces = {{.Status = 200, .Body = "begun"}};
  backEnd->Failure = errors::New("broken");
  http::testkit::RawClient client(console.Address());
  const testkit::Account root = console.Admin();
  client.Send(text::Format("GET /api/plugins/own/resources HTTP/1.1\r\nHost: x\r\nAuthorization: %s\r\n\r\n",
                           http::BasicAuthorization(root.Login, root.Password)));
  EXPECT_THAT(MUST(client.ReadToEnd()), testing::EndsWith("\r\n5\r\nbegun\r\n"));
  EXPECT_EQ(log.Find("Failed to call resource").at(0).at("err"), "broken");
}

TEST_F(PluginResourcesTest, NeedTheirPermissions) {
  const testkit::Account nobody = console.NewUser("nora");
  const testkit::Account holder = console.NewUser("hope");
  sqlstore::Store& store = *console.Services().SQLStore;
  accesscontrol::testkit::Grant(
      store, {.UserID = holder.ID},
      {{.Action = "plugins.app:access", .Scope = "plugins:id:own"}, {.Action = "datasources:query"}});
  MUST(store.FromSession({}, [](db::DBSession& session) {
    return session.Exec("UPDATE org_user SET role = 'Nobody' WHERE role = 'Viewer'");
  }));
  for (const char* path :
       {"plugins/own/resources", "plugins/own/resources/x", "datasources/1/resources", "datasources/1/resources/x",
        "datasources/uid/a/resources", "datasources/uid/a/resources/x"}) {
    const std::string target = text::Concat("/api/", path);
    EXPECT_THAT(console.Stranger().Get(target), Answered(401)) << path;
    EXPECT_THAT(console.As(nobody).Get(target), Answered(403)) << path;
    EXPECT_THAT(console.As(holder).Get(target), Answered(200)) << path;
  }
  EXPECT_THAT(console.As(holder).Get("/api/plugins/still/resources"), Answered(403));
}

}  // namespace
}  // namespace lumeris::api
