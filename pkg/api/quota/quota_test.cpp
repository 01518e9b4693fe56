/*
 * Drives the quota routes through a test console, from the HTTP request to the JSON answer, so
 * guards, handlers and store are covered together. The base fixture creates callers with different
 * rights, and the derived fixtures rerun that setup with other settings. Each parameterised test
 * runs against its own fixture's console.
 */
#include "pkg/server/testkit/console.h"

namespace lumeris::api {
namespace {

using testing::HasSubstr;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

class QuotaAPITest : public testkit::ConsoleTest {
 protected:
  explicit QuotaAPITest(std::string settings = "[quota]\nenabled = true\norg_user = 20")
      : ConsoleTest(std::move(settings)) {}

  std::string UserQuotas(std::string_view rest = "") const {
    return text::Format("/api/admin/users/%d/quotas%s", ann.ID, rest);
  }

  // Members are initialised in the order they are declared, so ann has to come before viewer,
  // which signs in as her.
  const Account ann = console.NewUser("ann");
  Caller viewer = console.As(ann);
  // An Admin of the organisation, but not of the server; the tests below rely on that difference.
  Caller chief = console.As(console.NewUser("chief", "Admin"));
  Caller admin = console.As(console.Admin());
};
ON_ALL_DATABASES(QuotaAPITest);

TEST_P(QuotaAPITest, ShowsAndSetsLimits) {
  const struct {
    std::string path;
    int status;
    const char* message;
  } changes[] = {
      {"/api/orgs/1/quotas/dashboard", 200, "Organization quota updated"},
      {"/api/orgs/1/quotas/user", 404, "Invalid quota target"},
      {"/api/orgs/x/quotas/dashboard", 400, ""},
      {"/api/orgs/99/quotas/dashboard", 404, "Organization not found"},
      {UserQuotas("/org_user"), 200, "Organization quota updated"},
      {UserQuotas("/dashboard"), 404, "Invalid quota target"},
      {"/api/admin/users/x/quotas/org_user", 400, "id is invalid"},
      {"/api/admin/users/99/quotas/org_user", 404, "User not found"},
  };
  for (const auto& [path, status, message] : changes) {
    // The body names api_key while the paths name other targets, so a success here also shows that
    // the path wins over the body.
    const Answer answer = admin.Put(path, R"({"limit":-1,"target":"api_key"})");
    if (*message != '\0') {
      EXPECT_THAT(answer, Says(status, message)) << path;
    }
  }
  // A limit given as a JSON string fails in binding, before the handler looks at the path.
  EXPECT_THAT(admin.Put(UserQuotas("/org_user"), R"({"limit":"5"})"), Says(400, "bad request data"));

  // The dashboard limit of -1 comes from the PUT above and the org_user limit of 20 from the
  // fixture's settings. Three users count as used: ann, chief and the server's administrator. The
  // api_key limit is still 10, although the bodies above named that target.
  const std::string ofOrg = R"([{"org_id":1,"target":"dashboard","limit":-1,"used":0},
      {"target":"alert_rule","used":0},{"target":"api_key","limit":10},{"target":"data_source","limit":10},
      {"target":"org_user","limit":20,"used":3}])";
  EXPECT_THAT(viewer.Get("/api/org/quotas"), Answered(200, ofOrg));
  EXPECT_THAT(admin.Get("/api/orgs/1/quotas"), Answered(200, ofOrg));
  const std::string ofUser = text::Format(R"([{"user_id":%d,"target":"org_user","limit":-1,"used":1}])", ann.ID);
  EXPECT_THAT(viewer.Get("/api/user/quotas"), Answered(200, ofUser));
  EXPECT_THAT(admin.Get(UserQuotas()), Answered(200, ofUser));
}

TEST_P(QuotaAPITest, LimitsNeedTheirPermission) {
  const std::tuple<const char*, std::string, const char*> routes[] = {
      {"PUT", "/api/orgs/1/quotas/dashboard", "orgs.quotas:write"},
      {"GET", UserQuotas(), "users.quotas:read"},
      {"PUT", UserQuotas("/org_user"), "users.quotas:write"},
  };
  for (const auto& [method, path, action] : routes) {
    // The guard answers before the handler binds anything, so an empty object will do as the body
    // for every route.
    const Answer denied = chief.Do(method, path, "{}");
    EXPECT_THAT(denied, Answered(403)) << path;
    EXPECT_THAT(denied.Body, HasSubstr(action));
  }
  // Being Admin elsewhere gives no rights in organisation 1, because the permission is looked up
  // in the organisation of the path.
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Get("/api/orgs/1/quotas"), Answered(403));
  EXPECT_THAT(console.Stranger().Get("/api/org/quotas"), Answered(401));
}

class LegacyQuotaTest : public QuotaAPITest {
 protected:
  LegacyQuotaTest() : QuotaAPITest("[rbac]\nenabled = false\n[quota]\nenabled = true") {}
};
ON_ALL_DATABASES(LegacyQuotaTest);

// With access control switched off, chief is still refused and the server's administrator let
// through, as RequireServerAdmin demands.
TEST_P(LegacyQuotaTest, OnlyTheServersAdministratorsSetLimits) {
  for (const std::string& path : {std::string("/api/orgs/1/quotas/dashboard"), UserQuotas("/org_user")}) {
    EXPECT_THAT(chief.Put(path, R"({"limit":5})"), Says(403, "Permission denied"));
    EXPECT_THAT(admin.Put(path, R"({"limit":5})"), Says(200, "Organization quota updated"));
  }
  // The administrator passes the guard, so the malformed id gets as far as IDParam, which drops
  // the colon of ":orgId" for its message.
  EXPECT_THAT(admin.Get("/api/orgs/x/quotas"), Says(400, "orgId is invalid"));
  EXPECT_THAT(viewer.Get("/api/org/quotas"), Answered(200));
}

class NoQuotasTest : public QuotaAPITest {
 protected:
  NoQuotasTest() : QuotaAPITest("") {}
};
ON_ALL_DATABASES(NoQuotasTest);

TEST_P(NoQuotasTest, EveryRouteSaysSo) {
  // The administrator asks, so that the guards let the request through and the answer comes from
  // RequireQuotas.
  for (const std::string& path : {std::string("/api/org/quotas"), std::string("/api/orgs/1/quotas"),
                                  std::string("/api/user/quotas"), UserQuotas()}) {
    EXPECT_THAT(admin.Get(path), Says(404, "Quotas not enabled")) << path;
  }
  for (const std::string& path : {std::string("/api/orgs/1/quotas/dashboard"), UserQuotas("/org_user")}) {
    // The body has to be valid JSON, because the update handlers bind it before they check whether
    // quotas are enabled.
    EXPECT_THAT(admin.Put(path, "{}"), Says(404, "Quotas not enabled")) << path;
  }
}

}  // namespace
}  // namespace lumeris::api
