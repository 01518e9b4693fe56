#include "pkg/models/dashboard.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::api {
namespace {

using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Own = "/api/user/preferences";
const std::string Org = "/api/org/preferences";
const std::string Home = "/api/preferences/set-home-dash";

class PreferencesAPITest : public testkit::ConsoleTest {
 protected:
  explicit PreferencesAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  int64_t NewDashboard(const std::string& uid, int64_t orgID = 1) const {
    models::Dashboard row = models::NewDashboard(uid);
    row.Uid = uid;
    row.OrgId = orgID;
    MUST(console.Services().SQLStore->NewSession(ctx).Insert(row));
    return row.Id;
  }

  Caller admin = console.As(console.NewUser("adam", "Admin"));
  Caller viewer = console.As(console.NewUser("ann"));
};
ON_ALL_DATABASES(PreferencesAPITest);

TEST_P(PreferencesAPITest, AnUpdateReplacesAllAndAPatchWhatItHolds) {
  const int64_t sales = NewDashboard("sales");
  NewDashboard("foreign", console.NewOrg("Other"));
  const std::string full = R"({"theme":"light","timezone":"utc","weekStart":"monday","locale":"fr-FR",
      "homeDashboardUID":"sales","navbar":{"savedItems":[{"id":"a"}]},"queryHistory":{"homeTab":"starred"}})";
  const std::string withHome = text::Format(R"({"homeDashboardId":%d,"homeDashboardUID":"sales"})", sales);
  const std::string empty = R"({"theme":"","homeDashboardId":0,"timezone":"","weekStart":"","locale":"",)"
                            R"("navbar":{"savedItems":null},"queryHistory":{"homeTab":""}})";
  const struct {
    const char* method;
    std::string body;
    int status;
    const char* message;
    std::string stored;
  } steps[] = {
      {"PUT", full, 200, "Preferences updated", full},
      {"PATCH", R"({"timezone":"browser"})", 200, "Preferences updated",
       R"({"timezone":"browser","theme":"light","locale":"fr-FR","homeDashboardUID":"sales"})"},
      {"PATCH", R"({"theme":"blue"})", 400, "Invalid theme", R"({"theme":"light"})"},
      {"PUT", R"({"theme":"blue"})", 400, "Invalid theme", R"({"theme":"light"})"},
      {"PATCH", R"({"homeDashboardUID":"foreign"})", 404, "Dashboard not found", withHome},
      {"PUT", R"({"homeDashboardUID":"foreign"})", 404, "Dashboard not found", withHome},
      {"PATCH", R"({"homeDashboardId":"1"})", 400, "bad request data", withHome},
      {"PATCH", R"({"homeDashboardUID":"","theme":""})", 200, "Preferences updated",
       R"({"homeDashboardId":0,"theme":"","weekStart":"monday"})"},
      {"PUT", R"({"homeDashboardId":5,"homeDashboardUID":"sales"})", 200, "Preferences updated", withHome},
      {"PATCH", R"({"homeDashboardId":999})", 200, "Preferences updated", R"({"homeDashboardId":999})"},
      {"PUT", "{}", 200, "Preferences updated", empty},
  };
  for (const auto& [path, caller] : {std::pair(Own, &viewer), std::pair(Org, &admin)}) {
    EXPECT_EQ(caller->Get(path).Body, empty);
    for (const auto& [method, body, status, message, stored] : steps) {
      EXPECT_THAT(caller->Do(method, path, body), Says(status, message)) << method << path << body;
      EXPECT_THAT(caller->Get(path), Answered(200, stored)) << method << path << body;
    }
  }
}

TEST_P(PreferencesAPITest, ChoosingAHomeDashboardLeavesTheOtherPreferences) {
  const int64_t sales = NewDashboard("sales");
  ASSERT_THAT(viewer.Put(Own, R"({"theme":"light","timezone":"utc","queryHistory":{"homeTab":"starred"}})"),
              Answered(200));
  const std::string others = R"("theme":"light","queryHistory":{"homeTab":"starred"})";
  const std::tuple<const char*, int64_t, const char*> steps[] = {
      {R"({"homeDashboardUID":"sales"})", sales, "utc"},
      {R"({"homeDashboardId":7,"timezone":"browser"})", 7, "browser"},
      {"{}", 0, "browser"},
  };
  for (const auto& [body, id, timezone] : steps) {
    EXPECT_THAT(viewer.Post(Home, body), Says(200, "Home dashboard set"));
    EXPECT_THAT(viewer.Get(Own),
                Answered(200, text::Format(R"({"homeDashboardId":%d,"timezone":%q,%s})", id, timezone, others)))
        << body;
  }
  EXPECT_THAT(viewer.Post(Home, R"({"homeDashboardUID":"none"})"), Says(404, "Dashboard not found"));
}

TEST_P(PreferencesAPITest, WhoIsNoUserWritesNobodysPreferences) {
  ASSERT_THAT(admin.Put(Org, R"({"theme":"light"})"), Answered(200));
  Caller key = console.Stranger().WithBearer(testkit::NewPlainKey(console, "key", "Viewer").Secret);
  for (const auto& answer :
       {key.Put(Own, R"({"theme":"dark"})"), key.Patch(Own, R"({"theme":"dark"})"), key.Post(Home, "{}")}) {
    EXPECT_THAT(answer, Says(403, "Permission denied"));
  }
  EXPECT_THAT(admin.Get(Org), Answered(200, R"({"theme":"light"})"));
}

TEST_P(PreferencesAPITest, TheOrganisationsOwnAreForItsAdmins) {
  ASSERT_THAT(admin.Put(Org, R"({"theme":"light"})"), Answered(200));
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  for (const char* method : {"GET", "PUT", "PATCH"}) {
    EXPECT_THAT(editor.Do(method, Org, "{}"), Answered(403)) << method;
    EXPECT_THAT(console.Stranger().Do(method, Org, "{}"), Answered(401)) << method;
  }
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  EXPECT_THAT(outsider.Put(Org, R"({"theme":"dark"})"), Answered(200));
  EXPECT_THAT(admin.Get(Org), Answered(200, R"({"theme":"light"})"));
}

class LegacyPreferencesTest : public PreferencesAPITest {
 protected:
  LegacyPreferencesTest()
      : PreferencesAPITest("[rbac]\nenabled = false\n[auth.anonymous]\nenabled = true\norg_role = Admin") {}
};
ON_ALL_DATABASES(LegacyPreferencesTest);

TEST_P(LegacyPreferencesTest, TheRoleDecides) {
  Caller visitor = console.Stranger();
  EXPECT_THAT(visitor.Post(Home, "{}"), Says(403, "Permission denied"));
  EXPECT_THAT(visitor.Get(Own), Answered(401));
  EXPECT_THAT(viewer.Patch(Org, "{}"), Says(403, "Permission denied"));
  EXPECT_THAT(admin.Patch(Org, R"({"theme":"dark"})"), Answered(200));
}

}  // namespace
}  // namespace lumeris::api
