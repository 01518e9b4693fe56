/*
 * Asks for the home dashboard through a test console and checks which source answers: the user's
 * preferred dashboard, the configured page, the configured file or the shipped one. The second
 * test keeps one console and one account throughout, so a step replaces the preference that the
 * step before it saved, and the order of the steps matters.
 */
#include "base/os/file.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/preference/preference.h"

namespace lumeris::api {
namespace {

using testkit::Answered;
using testkit::Caller;
using testkit::MainOrgID;

const std::string Home = "/api/dashboards/home";

TEST(HomeDashboard, TheShippedOneIsShownInTheGeneralFolder) {
  testkit::Console console;
  EXPECT_THAT(console.As(console.NewUser("edna", "Editor")).Get(Home),
              Answered(200, R"({"meta":{"isHome":true,"canEdit":true,"canSave":false,"folderTitle":"General"},
                                "dashboard":{"title":"Home","panels":[{"type":"text"},{"type":"dashlist"},
                                                                      {"type":"dashlist"}]}})"));
  EXPECT_THAT(console.As(console.NewUser("vera")).Get(Home), Answered(200, R"({"meta":{"canEdit":false}})"));
}

TEST(HomeDashboard, APreferredDashboardComesBeforeTheSetPage) {
  testkit::Console console(
      "[server]\nroot_url = http://localhost/console/\n[users]\nhome_page = /a/start\n"
      "[dashboards]\ndefault_home_dashboard_path = {folder}/home.json");
  const testkit::Account ann = console.NewUser("ann", "Editor");
  Caller caller = console.As(ann);
  EXPECT_THAT(caller.Get(Home), Answered(200, R"({"redirectUri":"/a/start"})"));

  const auto prefer = [&](int64_t id) {
    MUST(console.Services().Preferences->Save({}, {.UserID = ann.ID, .OrgID = MainOrgID, .HomeDashboardID = id}));
  };
  const testkit::Answer saved = caller.Post("/api/dashboards/db", R"({"dashboard":{"uid":"mine","title":"My own"}})");
  prefer(saved.Json()["id"].AsInt64().value());
  // The preference wins over /a/start, and the redirect starts with /console, the path of
  // root_url.
  EXPECT_THAT(caller.Get(Home), Answered(200, R"({"redirectUri":"/console/d/mine/my-own"})"));

  // No dashboard has this id. The page isn't used in its place: the request goes on to home.json,
  // which isn't written yet, hence the 500.
  prefer(999);
  EXPECT_THAT(caller.Get(Home), Answered(500, R"({"message":"Failed to load home dashboard"})"));
  // The text behind the closing brace is deliberate, as the file has to load in spite of it.
  MUST(os::WriteFile(console.Folder.Path() + "/home.json", R"({"title":"Ours"} and more)"));
  const auto showsTheDefault = Answered(200, R"({"meta":{"isHome":true},"dashboard":{"title":"Ours"}})");
  EXPECT_THAT(caller.Get(Home), showsTheDefault);

  const int64_t other = console.NewOrg("Other");
  Caller elsewhere = console.As(console.NewUser("olga", "Admin", other));
  const int64_t theirs =
      elsewhere.Post("/api/dashboards/db", R"({"dashboard":{"title":"Theirs"}})").Json()["id"].AsInt64().value();
  // Another organisation's dashboard counts as missing, both as a preference and in the lookup by
  // id.
  prefer(theirs);
  EXPECT_THAT(caller.Get(Home), showsTheDefault);
  EXPECT_THAT(caller.Get(text::Format("/api/dashboards/ids/%d", theirs)), Answered(200, "[]"));

  Caller admin = console.As(console.Admin());
  const testkit::Answer closed = admin.Post("/api/dashboards/db", R"({"dashboard":{"uid":"shut","title":"Shut"}})");
  // With no permission items left ann can't open the dashboard, and her home falls back to the
  // file instead of failing.
  ASSERT_THAT(admin.Post("/api/dashboards/uid/shut/permissions", R"({"items":[]})"), Answered(200));
  prefer(closed.Json()["id"].AsInt64().value());
  EXPECT_THAT(caller.Get(Home), showsTheDefault);
}

}  // namespace
}  // namespace lumeris::api
