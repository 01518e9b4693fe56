/*
 * Pins what the navigation tree shows to different callers by requesting it over HTTP and
 * comparing the JSON answer. NavConsole runs a server under the given settings and adds the route,
 * where a query parameter can replace the caller's permissions for that one request. Outline folds
 * a whole tree into one line, while Find picks a top node whose fields are then checked in detail.
 * Tests that change stored data do so between requests, so the order of their steps is part of
 * what they check.
 */
#include "pkg/services/navtree/navtree.h"

#include "base/testkit/sandbox.h"
#include "base/text/strings.h"
#include "pkg/api/response/response.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/role.h"
#include "pkg/services/apikey/apikey.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/live/pipeline/testkit/data_folder.h"
#include "pkg/services/pluginsettings/pluginsettings.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/star/star.h"
#include "pkg/services/user/user.h"

namespace lumeris::navtree {
namespace {

using testkit::Account;
using testkit::Answered;
using testkit::Caller;
using testkit::Console;

// Leaves the [rbac] section open, so settings appended after it need a section header of their
// own.
constexpr std::string_view WithoutAccessControl = "[rbac]\nenabled = false\n";

// Splits at commas first and then at " on ", so a scope cannot contain a comma. "users:read on
// users:*" becomes the action "users:read" with the scope "users:*"; an action written twice
// collects both scopes under one key.
user::PermissionSet ParsePermissions(std::string_view written) {
  user::ScopesByAction permissions;
  for (const std::string_view permission : text::Split(written, ",")) {
    const auto parts = text::Cut(permission, " on ");
    permissions[std::string(parts.Before)].emplace_back(parts.After);
  }
  return permissions;
}

/// A console that answers the tree at "/nav", and at "/nav?edit=1" as for somebody who may make dashboards. With "may"
/// the caller has other permissions: actions, perhaps " on " a scope, between commas.
class NavConsole : public Console {
 public:
  explicit NavConsole(const std::string& settings = "") : Console(settings) {
    Services().RouteRegister->Get("/nav", [&nav = *Services().NavTree](models::ReqContext& c) -> response::Response {
      // Tests for presence rather than for a value, so "/nav?may=" strips the caller of
      // permissions while "/nav" leaves the real ones alone.
      if (c.Req().URL.Query().Has("may")) {
        const user::PermissionSet permissions = ParsePermissions(c.Query("may"));
        // Replaces the whole map, so nothing of the caller's own permissions remains. The set is
        // stored for the current and the global organisation alike, since rows such as "orgs:read"
        // open nodes that concern the whole server.
        c.Permissions = {{c.OrgID, permissions}, {accesscontrol::GlobalOrgID, permissions}};
      }
      // A failure while building the tree becomes an error response, which the API key test sees
      // as status 500.
      return response::JSON(200, TRY_OR(nav.GetNavTree(c, c.QueryBool("edit")), response::Err(error)));
    });
  }
};

/// The ids of the nodes, or where they have none their texts, with their children in parentheses.
std::string Outline(const json::Value& links) {
  std::string outline;
  for (const json::Value& link : links.Items()) {
    // A node without an id must have a text, because that optional is dereferenced without a
    // check.
    const std::string_view id = link["id"].AsString().value_or("");
    outline += (outline.empty() ? "" : " ") + std::string(id.empty() ? *link["text"].AsString() : id);
    // The recursion adds parentheses only around actual children, so a leaf is a bare word and
    // "cfg(teams)" means one node below cfg.
    if (!link["children"].Items().empty()) {
      outline += "(" + Outline(link["children"]) + ")";
    }
  }
  return outline;
}

/// The node at the top with that id, or null.
json::Value Find(const json::Value& links, std::string_view id) {
  for (const json::Value& link : links.Items()) {
    if (link["id"].AsString() == id) {
      return link;
    }
  }
  return {};
}

// Kept free of parentheses because these three nodes follow dashboards/browse as siblings in the
// usual tree but become its children with topnav.
const std::string Shared = "dashboards/playlists dashboards/snapshots dashboards/library-panels";
const std::string Profile = "profile(profile/settings profile/notifications profile/password sign-out)";

// With access control off, the tree depends on the organisation role, the server admin flag and
// the settings. Each case lists only the callers it wants checked.
TEST(NavTree, GoesByTheRoleWithoutAccessControl) {
  // The parenthesis stays open so that create can be put in before it is closed: browse + ")" is
  // what a viewer gets, browse + create + ")" what an editor gets.
  const std::string browse = "starred dashboards(dashboards/browse " + Shared;
  const std::string create = " divider dashboards/new dashboards/folder/new dashboards/import";
  const std::string topnav = "starred dashboards/browse(" + Shared + " scenes";
  // Starts with the parenthesis that closes topnav, for the same reason.
  const std::string toggled =
      ") profile(profile/settings profile/notifications) data-connections(data-connections-datasources "
      "data-connections-plugins data-connections-cloud-integrations) apps live(live-status live-pipeline live-cloud)";
  // The second case shows settings widening a role: viewers_can_edit gives the viewer explore, and
  // editors_can_admin gives the editor cfg(teams). In the third, alerting is off for organisation
  // 1, and the password and sign-out nodes go with their settings. There the operator has admin at
  // the top, while root, who also administers the organisation, finds it inside cfg.
  const struct {
    std::string settings;
    std::map<std::string, std::string> outlines;
  } cases[] = {
      {"",
       {{"viewer", browse + ") " + Profile + " alerting(alert-list silences groups) help(Documentation)"},
        {"editor", browse + create + ") explore " + Profile +
                       " alerting(alert-list receivers am-routes silences groups divider alert) help(Documentation)"},
        {"admin", browse + create + ") explore " + Profile +
                      " alerting(alert-list receivers am-routes silences groups alerting-admin divider alert) "
                      "cfg(datasources users teams plugins org-settings apikeys serviceaccounts) help(Documentation)"},
        {"operator", browse + ") " + Profile +
                         " alerting(alert-list silences groups) cfg(plugins) "
                         "admin(global-users global-orgs server-settings) help(Documentation)"}}},
      {"force_migration = true\n[alerting]\nenabled = true\n[unified_alerting]\nenabled = false\n[profile]\nenabled = "
       "false\n"
       "[users]\nviewers_can_edit = true\neditors_can_admin = true\n[auth.ldap]\nenabled = true\n",
       {{"viewer", browse + ") explore alerting-legacy(alert-list) help(Documentation)"},
        {"editor", browse + create + ") explore alerting-legacy(alert-list channels) cfg(teams) help(Documentation)"},
        {"operator", browse + ") explore alerting-legacy(alert-list channels) cfg(plugins) "
                              "admin(global-users global-orgs server-settings ldap) help(Documentation)"}}},
      {"[unified_alerting]\ndisabled_orgs = 1\n[explore]\nenabled = false\n[auth]\ndisable_login_form = true\n"
       "disable_signout_menu = true\n[help]\nenabled = false\n[plugins]\nplugin_admin_enabled = false\n"
       "[feature_toggles]\nenable = topnav scenes dataConnectionsConsole live-pipeline correlations storage\n",
       {{"viewer", topnav + toggled},
        {"operator", topnav + toggled + " admin(global-users global-orgs server-settings storage)"},
        {"admin", topnav + create + toggled +
                      " cfg(datasources correlations users teams plugins org-settings apikeys serviceaccounts)"},
        {"root", topnav + create + toggled +
                     " cfg(datasources correlations users teams plugins org-settings apikeys serviceaccounts "
                     "admin(global-users global-orgs server-settings storage))"}}},
  };
  // Declared outside the loop so that the folder outlives each console that is given its path.
  const pipeline::testkit::DataFolder data;
  for (const auto& [settings, outlines] : cases) {
    // The case's settings go first because the second case opens with a key that belongs to no
    // section; after a header it would fall into that section.
    NavConsole console(text::Concat(settings, WithoutAccessControl, "\n[paths]\ndata = ", data.Path(), "\n"));
    // Created without a role, like vera, and then made server admin, so the operator case shows
    // what that flag adds to a viewer's tree.
    const Account serverAdmin = console.NewUser("oskar");
    MUST(console.Services().Users->UpdatePermissions(serverAdmin.ID, true));
    const std::map<std::string, Account> callers{{"viewer", console.NewUser("vera")},
                                                 {"editor", console.NewUser("edna", "Editor")},
                                                 {"admin", console.NewUser("ada", "Admin")},
                                                 {"operator", serverAdmin},
                                                 {"root", console.Admin()}};
    for (const auto& [who, outline] : outlines) {
      // The test decides about the edit flag, not the server. That is why viewers_can_edit brings
      // the viewer explore but no dashboards/new.
      const bool mayEdit = who != "viewer" && who != "operator";
      // The lookup with at() throws on a name missing from callers, so a misspelt case cannot pass
      // unnoticed.
      EXPECT_EQ(Outline(console.As(callers.at(who)).Get(mayEdit ? "/nav?edit=1" : "/nav").Json()), outline)
          << who << " with " << settings;
    }
  }
}

// Each row grants just the listed permissions. Since each of these requests carries edit=1, a row
// without the nodes for making dashboards shows that the flag alone does not bring them.
TEST(NavTree, GoesByPermissionsWithAccessControl) {
  // Ends after the divider, which edit=1 brings even to somebody who may only read; the rows add
  // what follows and the closing parenthesis.
  const std::string dashboards = "dashboards(dashboards/browse " + Shared + " divider";
  // Several nodes need more than reading: "datasources:read" and "teams:read" show nothing until a
  // permission to change something joins them. Scopes count too, as users:read opens global-users
  // on "global.users:*" but not on "users:*".
  const struct {
    const char* permissions;
    std::string outline;  ///< Without the nodes that everybody has.
  } cases[] = {
      {"", ""},
      {"dashboards:read", "starred " + dashboards + ")"},
      {"dashboards:create", dashboards + " dashboards/new dashboards/import)"},
      {"dashboards:create,folders:create", dashboards + " dashboards/new dashboards/folder/new dashboards/import)"},
      {"datasources:explore", "explore"},
      {"alert.rules:read", "alerting(alert-list)"},
      {"alert.rules.external:read", "alerting(alert-list)"},
      {"alert.notifications:read", "alerting(receivers am-routes)"},
      {"alert.notifications.external:read", "alerting(receivers am-routes)"},
      {"alert.instances:read", "alerting(silences groups)"},
      {"alert.instances.external:read", "alerting(silences groups)"},
      {"alert.rules:create", "alerting(divider alert)"},
      {"alert.rules.external:write", "alerting(divider alert)"},
      {"datasources:read", ""},
      {"datasources:read,datasources:delete", "cfg(datasources)"},
      {"org.users:read", "cfg(users)"},
      {"teams:read", ""},
      {"teams:read,teams.permissions:write", "cfg(teams)"},
      {"plugins:install", "cfg(plugins)"},
      {"orgs:read", "admin(global-orgs)"},
      {"orgs:read,orgs:write", "cfg(org-settings) admin(global-orgs)"},
      {"orgs.preferences:read,orgs.preferences:write", "cfg(org-settings)"},
      {"apikeys:read", "cfg(apikeys)"},
      {"serviceaccounts:create", "cfg(serviceaccounts)"},
      {"users:read on users:*", ""},
      {"users:read on global.users:*", "admin(global-users)"},
      {"settings:read", "admin(server-settings)"},
      {"ldap.status:read", ""},
  };
  // Profile and help would otherwise turn up in each outline.
  NavConsole console("[profile]\nenabled = false\n[help]\nenabled = false\n");
  // One viewer serves all rows, because the handler sets the permissions afresh for each request
  // and nothing carries over to the next.
  Caller viewer = console.As(console.NewUser("vera"));
  for (const auto& [permissions, outline] : cases) {
    // Escaping is needed because a row may contain spaces around "on", which cannot stand in a URL
    // as they are.
    EXPECT_EQ(Outline(viewer.Get(text::Concat("/nav?edit=1&may=", url::QueryEscape(permissions))).Json()), outline)
        << permissions;
  }
  // Outline yields an empty string here, so the raw body is compared to make sure that an empty
  // tree is sent as an empty array.
  EXPECT_EQ(viewer.Get("/nav?may=").Body, "[]");
}

TEST(NavTree, ListsStarredDashboardsByTitle) {
  // The path in root_url makes the "/sub" prefix visible in the links expected below.
  NavConsole console("[server]\nroot_url = http://localhost/sub/\n");
  const wiring::Graph& graph = console.Services();
  const Account admin = console.Admin();
  Caller caller = console.As(admin);
  // Comparing the marshalled text pins the complete node: without stars it has a message id and no
  // "children" key at all.
  EXPECT_EQ(json::Marshal(Find(caller.Get("/nav").Json(), "starred")).Or(""),
            R"({"emptyMessageId":"starred-empty","icon":"star","id":"starred","section":"core",)"
            R"("sortWeight":-2000,"text":"Starred"})");

  // Saves a dashboard or folder in the given organisation and stars it for the admin. The star is
  // stored under the numeric id, but the uid is returned because the tree uses that as the node's
  // id. The DTO only points to identity, which therefore has to live until the save is done.
  const auto star = [&](const std::string& title, int64_t orgID, bool isFolder) {
    const user::SignedInUser identity = console.Identity(admin, orgID);
    models::Dashboard dashboard = models::NewDashboard(title);
    dashboard.IsFolder = isFolder;
    dashboards::SaveDashboardDTO dto{.OrgId = orgID, .User = &identity, .Dashboard = std::move(dashboard)};
    const models::Dashboard saved = MUST(graph.Dashboards->SaveDashboard({}, dto, false));
    MUST(graph.Stars->Add({}, {.UserID = admin.ID, .DashboardID = saved.Id}));
    return saved.Uid;
  };
  // Starred in the opposite order to the one expected, so the list must have been sorted. Upper
  // case sorts first: "F" is 70 and "b" is 98, which puts "Folder" before "b & c".
  const std::string second = star("b & c", testkit::MainOrgID, false);
  const std::string first = star("Folder", testkit::MainOrgID, true);
  // Belongs to the same user but to another organisation, so it must not be listed, though it
  // still counts in the limit checked at the end.
  star("Elsewhere", console.NewOrg("Other"), false);
  // Folders and dashboards get different paths, and the last part is made from the title, with "b
  // & c" turning into "b-and-c".
  EXPECT_THAT(Find(caller.Get("/nav").Json(), "starred")["children"],
              MUST(json::Parse(text::Format(R"([{"id":"%s","text":"Folder","url":"/sub/dashboards/f/%s/folder"},)"
                                            R"({"id":"%s","text":"b & c","url":"/sub/d/%s/b-and-c"}])",
                                            first, first, second, second))));

  // Makes 53 stars in all, 52 of them in the main organisation, so a list of 50 shows that the
  // number is capped.
  for (int i = 0; i < 50; ++i) {
    star(text::Format("More %d", i), testkit::MainOrgID, false);
  }
  EXPECT_EQ(Find(caller.Get("/nav").Json(), "starred")["children"].Items().size(), 50)
      << "51 are tried, one of which is in another organisation";
}

TEST(NavTree, KeepsQuietAboutStarredDashboardsThatTheCallerMayNotRead) {
  // The same steps run with the default settings and with access control off, because the
  // dashboard has to stay hidden under both.
  for (const std::string_view settings : {std::string_view(), WithoutAccessControl}) {
    NavConsole console{std::string(settings)};
    Caller admin = console.As(console.Admin());
    EXPECT_THAT(admin.Post("/api/folders", R"({"title":"Closed","uid":"closed"})"), Answered(200));
    // Replaces the folder's permissions with an empty list, which shuts out the viewer; the admin
    // can still save a dashboard in it below.
    EXPECT_THAT(admin.Post("/api/folders/closed/permissions", R"({"items":[]})"), Answered(200));
    std::vector<std::string> ids;
    for (const char* dashboard :
         {R"({"dashboard":{"title":"Secret"},"folderUid":"closed"})", R"({"dashboard":{"title":"Public"}})"}) {
      ids.push_back(admin.Post("/api/dashboards/db", dashboard).Json()["id"].NumberText());
    }
    Caller viewer = console.As(console.NewUser("vera"));
    for (const std::string& id : ids) {
      // Starring succeeds even for the dashboard the viewer may not read, so the filtering has to
      // happen when the tree is built.
      EXPECT_THAT(viewer.Post("/api/user/stars/dashboard/" + id), Answered(200));
    }
    const json::Value starred = Find(viewer.Get("/nav").Json(), "starred")["children"];
    // Has to stop the test on a mismatch, since the next line takes the first element.
    ASSERT_EQ(starred.Items().size(), 1U) << settings;
    EXPECT_EQ(starred.Items()[0]["text"].AsString(), "Public");
  }
}

TEST(NavTree, NamesTheCallerAndTheServer) {
  NavConsole console("[auth.anonymous]\nenabled = true\nhide_version = true\n");
  // Returns a copy, as the text would otherwise refer to help, which is gone when the lambda
  // returns. A missing subtitle reads as "none".
  const auto helpOf = [](Caller caller) {
    const json::Value help = Find(caller.Get("/nav").Json(), "help");
    return std::string(help["subTitle"].AsString().value_or("none"));
  };
  Caller admin = console.As(console.Admin());
  const json::Value tree = admin.Get("/nav").Json();
  EXPECT_EQ(Find(tree, "cfg")["subTitle"].AsString(), "Organization: Main Org.");
  EXPECT_EQ(Find(tree, "profile")["text"].AsString(), "admin");
  EXPECT_EQ(Find(tree, "profile")["subTitle"].AsString(), std::nullopt) << "the login says nothing new";
  // hide_version is on, yet a signed-in user still sees the version; only the anonymous caller on
  // the next line gets the bare name.
  EXPECT_THAT(helpOf(admin), testing::MatchesRegex(R"(Ardentix lumeris Tessaly v.* \(.*\))"));
  EXPECT_EQ(helpOf(console.Stranger()), "Ardentix lumeris Tessaly");

  // Set while the console is already running, so the expectation holds only if the variable is
  // read when the tree is built and not once at the start.
  const testkit::ScopedEnv domestic("EDITION", "merevia_domestic");
  EXPECT_EQ(helpOf(admin), "none");
}

TEST(NavTree, HidesAPIKeysWhenNoneAreLeft) {
  NavConsole console;
  const wiring::Graph& graph = console.Services();
  Caller admin = console.As(console.Admin());
  // Sends a new request on each call and so reflects what is stored at that moment.
  const auto showsKeys = [&] { return Outline(admin.Get("/nav").Json()).contains("apikeys"); };
  EXPECT_TRUE(showsKeys());
  // The flag alone hides the node only while the organisation has no keys; the key added next
  // brings it back with the flag still set.
  MUST(graph.KVStore->Set({}, testkit::MainOrgID, "serviceaccounts", "hideApiKeys", "1"));
  EXPECT_FALSE(showsKeys());
  testkit::NewPlainKey(console, "left");
  EXPECT_TRUE(showsKeys());

  // With the table renamed, counting the keys fails and the whole tree with it. This has to come
  // after the key was created, which needs the table.
  MUST(graph.SQLStore->NewSession({}).Exec("ALTER TABLE api_key RENAME TO out_of_reach"));
  EXPECT_THAT(admin.Get("/nav"), Answered(500));
  // The table is still out of reach, so success here proves that without the flag the keys are not
  // counted.
  MUST(graph.KVStore->Set({}, testkit::MainOrgID, "serviceaccounts", "hideApiKeys", "0"));
  EXPECT_TRUE(showsKeys()) << "nobody needs to count the keys for that";
}

// Each manifest covers a different reason to show or drop something. "auto" needs no stored
// setting, "many" does, "pageless" is enabled but has nothing to link, and "off" is enabled only
// in another organisation. Within "many", Hidden lacks addToNav and "No uid" has nothing to link
// to, so neither appears; Board asks for an Editor and Setup for an Admin.
constexpr std::string_view Manifests[] = {
    R"({"id": "auto", "type": "app", "name": "Zeta", "autoEnabled": true, "info": {"logos": {"small": "img/z.svg"}},
        "includes": [{"type": "page", "name": "Start", "path": "/a/auto/start", "addToNav": true, "defaultNav": true}]})",
    R"({"id": "many", "type": "app", "name": "Beta", "includes": [
        {"type": "page", "name": "All", "slug": "all", "addToNav": true, "icon": "apps", "defaultNav": true},
        {"type": "page", "name": "Hidden", "slug": "hidden"},
        {"type": "dashboard", "name": "Board", "uid": "b1", "addToNav": true, "role": "Editor"},
        {"type": "dashboard", "name": "No uid", "addToNav": true},
        {"type": "page", "name": "Setup", "path": "/plugins/many", "addToNav": true, "role": "Admin"}]})",
    R"({"id": "pageless", "type": "app", "name": "Pageless", "autoEnabled": true})",
    R"({"id": "off", "type": "app", "name": "Off",
        "includes": [{"type": "page", "name": "Start", "slug": "start", "addToNav": true}]})",
};

TEST(NavTree, LinksTheAppsOfTheOrganisation) {
  const testkit::TempFolder folder;
  for (const std::string_view manifest : Manifests) {
    // The manifest's length names its folder, so no two manifests may be equally long or they
    // would land on the same path.
    folder.Write(std::to_string(manifest.size()) + "/plugin.json", manifest);
  }
  for (const bool hasTopnav : {false, true}) {
    NavConsole console(
        text::Format("[paths]\nplugins = %s\n[server]\nroot_url = http://localhost/sub/\n"
                     "[plugins]\nallow_loading_unsigned_plugins = auto,many,pageless,off\n"
                     "[feature_toggles]\nenable = %s\n",
                     folder.Path(), hasTopnav ? "topnav" : ""));
    pluginsettings::Service& settings = *console.Services().PluginSettings;
    // Only "many" is enabled here for the main organisation. "auto" has no setting at all and has
    // to appear because of autoEnabled.
    MUST(settings.UpdatePluginSetting({}, {.Enabled = true, .PluginID = "many", .OrgID = testkit::MainOrgID}));
    MUST(settings.UpdatePluginSetting({}, {.Enabled = true, .PluginID = "off", .OrgID = console.NewOrg("Other")}));

    // Creates a user named after the role and writes one line per app, with the pages in brackets,
    // such as "Zeta /sub/a/auto [Start /sub/a/auto/start]".
    const auto apps = [&](std::string_view role, std::string_view query) {
      std::string described;
      const json::Value tree = console.As(console.NewUser(std::string(role), role)).Get(query).Json();
      // With topnav the apps sit below a node of their own; otherwise they stand at the top among
      // nodes like starred, whose section is "core", hence the filter below.
      const json::Value links = hasTopnav ? Find(tree, "apps")["children"] : tree;
      for (const json::Value& link : links.Items()) {
        if (link["section"].AsString() == "plugin") {
          described += text::Format("%s %s", *link["text"].AsString(), *link["url"].AsString());
          for (const json::Value& page : link["children"].Items()) {
            described += text::Format(" [%s %s]", *page["text"].AsString(), *page["url"].AsString());
          }
          described += "\n";
        }
      }
      return described;
    };
    // With topnav an app links to its own root, without it to the page marked defaultNav.
    const std::string beta = hasTopnav ? "Beta /sub/a/many" : "Beta /sub/plugins/many/page/all";
    // This page has only a slug, from which its address is built; Start and Setup give a path that
    // is used as it stands, after the "/sub" prefix.
    const std::string all = " [All /sub/plugins/many/page/all]";
    const std::string board = " [Board /sub/d/b1]";
    const std::string zeta = hasTopnav ? "Zeta /sub/a/auto [Start /sub/a/auto/start]\n" : "Zeta /sub/a/auto/start\n";
    // Without topnav a viewer may see just one page of Beta, the one the app already links to, so
    // it is not repeated as a child. An editor also sees Board, and then both are listed. Apps go
    // by name, Beta before Zeta, although "auto" precedes "many".
    EXPECT_EQ(apps("Viewer", "/nav"), beta + (hasTopnav ? all : "") + "\n" + zeta);
    EXPECT_EQ(apps("Editor", "/nav"), beta + all + board + "\n" + zeta);
    // The plus signs stand for spaces, giving " on ". Access to "many" alone removes Zeta, while
    // the role still comes from the user and brings Setup.
    EXPECT_EQ(apps("Admin", "/nav?may=plugins.app:access+on+plugins:id:many"),
              beta + all + board + " [Setup /sub/plugins/many]\n");
  }
}

}  // namespace
}  // namespace lumeris::navtree
