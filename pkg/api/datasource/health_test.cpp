#include "base/oauth2/token.h"
#include "pkg/models/user_auth.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "pkg/plugins/manager/registry/in_memory.h"
#include "pkg/plugins/testkit/back_end.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/login/authinfo.h"

namespace lumeris::api {
namespace {

using testkit::Answered;
using Headers = std::map<std::string, std::string>;

class DataSourceHealthTest : public ::testing::Test {
 protected:
  DataSourceHealthTest() {
    MUST(console.Services().PluginRegistry->Add(
        plugins::testkit::NewPlugin("checked", plugins::TypeDataSource, backEnd)));
    Add(R"({"name":"a","type":"checked","access":"proxy","uid":"a","url":"http://db","secureJsonData":{"key":"k"},
            "jsonData":{"keepCookies":["kept","console_session"],"oauthPassThru":true}})");
  }

  void Add(std::string_view body) { ASSERT_THAT(admin.Post("/api/datasources", std::string(body)), Answered(200)); }

  testkit::Console console{"[auth]\nlogin_cookie_name = console_session\n[auth.generic_oauth]\nenabled = true"};
  const std::shared_ptr<plugins::testkit::BackEnd> backEnd = std::make_shared<plugins::testkit::BackEnd>();
  testkit::Caller admin = console.As(console.Admin());
};

TEST_F(DataSourceHealthTest, TheBackEndIsAskedWithTheSettingsAndWhatMayBePassedOn) {
  MUST(console.Services().AuthInfo->SetAuthInfo({}, {.AuthModule = "oauth_generic_oauth",
                                                     .AuthId = "x",
                                                     .UserId = console.Admin().ID,
                                                     .OAuthToken = oauth2::Token{.AccessToken = "t"}}));
  admin.Cookies["kept"] = "1";
  admin.Cookies["other"] = "2";
  EXPECT_EQ(admin.Get("/api/datasources/uid/a/health").Body, R"({"status":"OK","message":""})");

  const backend::CheckHealthRequest& request = backEnd->CheckedHealth;
  EXPECT_EQ(request.Headers, (Headers{{"Authorization", "Bearer t"}, {"Cookie", "kept=1"}}));
  EXPECT_EQ(request.PluginContext.OrgID, testkit::MainOrgID);
  EXPECT_EQ(request.PluginContext.PluginID, "checked");
  EXPECT_EQ(request.PluginContext.User->Login, console.Admin().Login);
  EXPECT_EQ(request.PluginContext.DataSourceInstanceSettings->URL, "http://db");
  EXPECT_EQ(request.PluginContext.DataSourceInstanceSettings->DecryptedSecureJSONData, (Headers{{"key", "k"}}));
}

TEST_F(DataSourceHealthTest, AnswersWithTheStateOrTheReason) {
  Add(R"({"name":"b","type":"absent","access":"proxy","uid":"b"})");
  const struct {
    backend::CheckHealthResult health;
    int status;
    std::string_view body;
  } results[] = {
      {{backend::HealthStatus::Ok, "fine", R"({"n":1})"}, 200, R"({"status":"OK","message":"fine","details":{"n":1}})"},
      {{backend::HealthStatus::Error, "down", ""}, 400, R"({"status":"ERROR","message":"down"})"},
      {{backend::HealthStatus::Unknown, "", ""}, 400, R"({"status":"UNKNOWN"})"},
      {{backend::HealthStatus::Ok, "", "[]"},
       500,
       R"({"message":"Failed to unmarshal detailed response from backend plugin"})"},
  };
  for (const auto& [health, status, body] : results) {
    backEnd->Health = health;
    EXPECT_THAT(admin.Post("/api/datasources/1/health"), Answered(status, body));
  }

  const std::tuple<std::optional<Error>, int, std::string_view> failures[] = {
      {backendplugin::MethodNotImplementedError, 404, R"({"message":"Not found"})"},
      {backendplugin::PluginUnavailableError, 503, R"({"message":"Plugin unavailable"})"},
      {errors::New("broken"), 500, R"({"message":"Plugin health check failed"})"},
  };
  for (const auto& [failure, status, body] : failures) {
    backEnd->Failure = failure;
    EXPECT_THAT(admin.Get("/api/datasources/1/health"), Answered(status, body));
  }

  const std::tuple<std::string, int, std::string_view> paths[] = {
      {"x", 400, R"({"message":"id is invalid"})"},
      {"99", 500, R"({"message":"Unable to load datasource metadata"})"},
      {"uid/a.b", 400, R"({"message":"UID is invalid"})"},
      {"uid/b", 500, R"({"message":"Unable to find datasource plugin"})"},
  };
  for (const auto& [path, status, body] : paths) {
    EXPECT_THAT(admin.Get("/api/datasources/" + path + "/health"), Answered(status, body)) << path;
  }
  testkit::Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Get("/api/datasources/1/health"), Answered(500));
  EXPECT_THAT(outsider.Get("/api/datasources/uid/a/health"), Answered(500));
}

}  // namespace
}  // namespace lumeris::api
