/*
 * Checks the page through a whole test server: most cases send requests as some caller and read
 * the boot data out of the answer. They cover who the user is said to be, what the menu and hooks
 * make of it, which address and script name the page gives, and how it fails. A case sets up its
 * own `Console`, often with settings of its own, so that one can't disturb another.
 */
#include "pkg/api/index/index_page.h"

#include <set>

#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/preference/preference.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;
using testkit::RedirectedTo;

/// The boot data of a page as an answer of its own.
testkit::Answer BootDataOf(const testkit::Answer& page) {
  // The status is kept, so that a single matcher can check it along with the data.
  return {.Status = page.Status, .Body = MUST(json::Marshal(page.BootData()))};
}

// Covers the order of precedence for theme and locale: query before preference, and preference
// before header.
TEST(IndexPage, TellsTheFrontEndWhoIsCalling) {
  // Internationalization has to be on for fred's stored locale to count, and anonymous access for
  // the stranger to get a page and not a redirect.
  Console console("[feature_toggles]\nenable = internationalization\n[auth.anonymous]\nenabled = true");
  const testkit::Account vera = console.NewUser("vera");
  const testkit::Account fred = console.NewUser("fred", "Editor");
  preference::Service& preferences = *console.Services().Preferences;
  // Only fred has preferences, so vera's cases show the defaults.
  MUST(preferences.Save({}, {.UserID = fred.ID, .OrgID = 1, .Timezone = "utc", .Theme = "light", .Locale = "fr-FR"}));

  const struct {
    Caller caller;
    const char* target;
    const char* user;
  } cases[] = {
      {console.As(vera), "/", R"("isSignedIn": true, "login": "vera", "name": "vera", "orgRole": "Viewer", "orgId": 1,
                                 "lightTheme": false, "locale": "en-US", "hasEditPermissionInFolders": false,
                                 "permissions": {"datasources:read": true})"},
      {console.As(vera).With("Accept-Language", "de-DE,de;q=0.9"), "/d/abc?theme=light",
       R"("lightTheme": true, "locale": "de-DE")"},
      {console.As(fred).With("Accept-Language", "de-DE"), "/?theme=pink",
       R"("lightTheme": true, "locale": "fr-FR", "timezone": "utc", "hasEditPermissionInFolders": true)"},
      {console.As(fred), "/?theme=dark", R"("lightTheme": false)"},
      {console.Stranger(), "/", R"("isSignedIn": false, "id": 0, "login": "", "orgRole": "Viewer")"},
  };
  // Cases list only the fields they are about; the matcher accepts a page that has more. The date
  // format is checked along with them to show that the settings were filled in too.
  for (auto [caller, target, user] : cases) {
    EXPECT_THAT(BootDataOf(caller.Get(target)), Answered(200, text::Format(R"({"user": {%s},
                                               "settings": {"dateFormats": {"interval": {"year": "YYYY"}}}})",
                                                                           user)))
        << target;
  }
}

// With access control off, the fallbacks decide: the folder lookup for editing, and the role for
// the route to "/explore".
TEST(IndexPage, GoesByRolesWithoutAccessControl) {
  Console console("[rbac]\nenabled = false");
  for (const auto& [role, mayEdit, explore] :
       {std::tuple("Viewer", false, RedirectedTo("/")), {"Editor", true, Answered(200)}}) {
    // The role's name serves as the login as well, which keeps the two users apart.
    Caller caller = console.As(console.NewUser(role, role));
    const json::Value data = caller.Get("/").BootData();
    const json::Value user = data["user"];
    EXPECT_EQ(MUST(json::Marshal(data["navTree"])).contains("New dashboard"), mayEdit);
    EXPECT_EQ(user["hasEditPermissionInFolders"], json::Value(mayEdit));
    // The field must be absent, not just empty, for the front end to see that there are no
    // permissions to go by.
    EXPECT_EQ(user.Find("permissions"), nullptr);
    EXPECT_THAT(caller.Get("/explore"), explore);
  }
  // A stranger is sent to sign in, while the signed-in viewer above is sent home: the sign-in
  // check answers first.
  EXPECT_THAT(console.Stranger().Get("/explore"), RedirectedTo("/login"));
}

TEST(IndexPage, AnswersUnknownAddresses) {
  Console console;
  Caller admin = console.As(console.Admin());
  // The path alone sets these two requests apart: one gets JSON, the other the page, and both get
  // status 404.
  EXPECT_THAT(admin.Get("/api/nothing"), Answered(404, R"({"message": "Not found"})"));
  EXPECT_THAT(BootDataOf(admin.Get("/nothing")), Answered(404, R"({"user": {"login": "admin"}})"));
  EXPECT_THAT(console.Stranger().Get("/nothing"), RedirectedTo("/login"));
}

TEST(IndexPage, HooksChangeItAndTheMenuIsSorted) {
  Console console;
  hooks::HooksService& hooks = *console.Services().Hooks;
  // This hook replaces the menu, which leaves only known links to compare.
  hooks.AddIndexDataHook([](dtos::IndexViewData& data, models::ReqContext&) {
    data.NavTree = {{.Id = "c", .SortWeight = 5}, {.Id = "a", .SortWeight = -5}, {.Id = "d", .SortWeight = 5}};
  });
  // Hooks run in the order they were added. Were this one first, its link would be lost when the
  // other replaces the menu.
  hooks.AddIndexDataHook([](dtos::IndexViewData& data, models::ReqContext& c) {
    data.NavTree.push_back({.Id = c.Login, .SortWeight = -5});
  });
  const json::Value data = console.As(console.Admin()).Get("/").BootData();
  std::vector<std::string> ids;
  for (const json::Value& link : data["navTree"].Items()) {
    ids.push_back(link["id"].String());
  }
  // Both links of weight -5 come first, "a" before "admin" because it was there earlier; "c" and
  // "d", both of weight 5, keep their order likewise.
  EXPECT_THAT(ids, ElementsAre("a", "admin", "c", "d"));
}

// Only a server that doesn't serve from the sub path itself gives the renderer a local address.
TEST(IndexPage, SendsTheRenderersBrowserToThisServer) {
  for (const bool fromSubPath : {false, true}) {
    Console console(
        text::Format("[server]\nroot_url = https://example.org/console/\nserve_from_sub_path = %v", fromSubPath));
    setting::Cfg& cfg = *console.Services().Cfg;
    std::vector<std::string> seen;
    // A route of its own marks the request as a render call, which a plain request from the test
    // couldn't do. The captured locals outlive it, since `Get` waits for the answer.
    console.Services().RouteRegister->Get("/rendered", [&](models::ReqContext& c) {
      c.IsRenderCall = true;
      for (const auto protocol : {setting::Scheme::HTTP2, setting::Scheme::HTTP}) {
        cfg.Protocol = protocol;
        const dtos::IndexViewData data = MUST(console.Services().IndexPage->SetIndexViewData(c));
        // Joins the three fields that must change together, so that one comparison covers them
        // all.
        seen.push_back(data.AppUrl + "|" + data.AppSubUrl + "|" + data.Settings.AppSubUrl);
      }
      c.JSON(http::StatusOK, json::Value());
    });
    console.Stranger().Get(fromSubPath ? "/console/rendered" : "/rendered");
    if (fromSubPath) {
      EXPECT_THAT(seen, testing::Each("https://example.org/console/|/console|/console"));
    } else {
      const std::string port = cfg.HTTPPort;
      EXPECT_THAT(seen, ElementsAre("https://localhost:" + port + "||", "http://localhost:" + port + "||"));
    }
  }
}

TEST(IndexPage, NamesEachBuildOfTheFrontEndAnew) {
  const testkit::TempFolder folder;
  EXPECT_EQ(testkit::Run({.Arguments = {"cp", "-r", "public", folder.Path()}}).Status, 0);
  const std::string settings = text::Concat("[server]\nstatic_root_path = ", folder / "public", "\n");
  const auto scriptOf = [](Console& console) {
    const std::string page = console.Stranger().Get("/login").Body;
    // Finds the quoted attribute around "build/app.js": from just after the last quote before it
    // up to the next quote.
    const size_t begin = page.rfind('"', page.find("build/app.js")) + 1;
    return page.substr(begin, page.find('"', begin) - begin);
  };
  std::set<std::string> names;
  for (const std::string content : {"first()", "second()"}) {
    folder.Write("public/build/app.js", content);
    // A new server for each build, since the script's name is worked out only at the start.
    Console console(settings);
    const std::string name = scriptOf(console);
    // The name in the page is relative, so the slash is added here. The query stays on it, as the
    // server picks the caching rule by it.
    const testkit::Answer script = console.Stranger().Get("/" + name);
    EXPECT_EQ(script.Body, content);
    EXPECT_EQ(script.Header.Get("Cache-Control"), "public, max-age=31536000");
    // Asked for another build, the server answers with its own, which nobody may cache under that name.
    for (const std::string& other : names) {
      // In the second round this asks for the first build's name. Were the answer cached, a
      // browser could keep the wrong script for a year.
      EXPECT_EQ(console.Stranger().Get("/" + other).Header.Get("Cache-Control"), "no-store");
    }
    names.insert(name);
  }
  EXPECT_EQ(names.size(), 2U);
  // The settings end in a line break, so this line joins the same [server] section. The matcher
  // ends at ".js" to show that no checksum is added to a delivery address.
  Console delivered(settings + "cdn_url = http://cdn");
  EXPECT_THAT(scriptOf(delivered), testing::EndsWith("/public/build/app.js"));
}

TEST(IndexPage, SaysThatItHasNoBootData) {
  for (const std::string mode : {"production", "development"}) {
    Console console("app_mode = " + mode);
    Caller admin = console.As(console.Admin());
    // Without the table the preferences can't be read, which is one of the steps that fail the
    // boot data as a whole.
    MUST(console.Services().SQLStore->NewSession({}).Exec("DROP TABLE preferences"));
    for (const char* target : {"/", "/nothing", "/login"}) {
      const testkit::Answer answer = admin.Get(target);
      EXPECT_EQ(answer.Status, 500);
      EXPECT_THAT(answer.Body, HasSubstr("Failed to get settings"));
      // The cause names the missing table. It may show in development, but in production only the
      // general message goes out.
      EXPECT_EQ(answer.Body.find("preferences") == std::string::npos, mode == "production") << answer.Body;
    }
  }
}

}  // namespace
}  // namespace lumeris::api
