/*
 * Sends requests to the permission routes of teams, dashboards, folders and service accounts, and
 * checks the answers together with the memberships and grants they leave behind. The fixture fills
 * a database with a folder, dashboards inside and outside it, one dashboard of another
 * organisation, two users, a team and a service account. The tests then act as the admin or as the
 * viewer, mostly through paths with placeholders for the ids. One test calls the services
 * directly, to let a grant and a change of uid compete.
 */
#include "pkg/services/accesscontrol/ossaccesscontrol/permissions_services.h"

#include "base/text/strings.h"
#include "pkg/models/dashboard.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/team/team.h"

namespace lumeris::ossaccesscontrol {
namespace {

using accesscontrol::Allow;
using accesscontrol::testkit::Grant;
using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Account;
using testkit::Answered;
using testkit::Caller;

// Makes the body of a request that sets one level. The level is put in without escaping, so it has
// to be plain text.
std::string Level(std::string_view level) {
  return text::Format(R"({"permission":"%s"})", level);
}

class PermissionRoutesTest : public testkit::ConsoleTest {
 protected:
  // The tests change permissions and expect the very next request to notice, so the permission
  // cache is switched off.
  PermissionRoutesTest() : ConsoleTest("app_mode = development\n[rbac]\npermission_cache = false") {
    Grant(*graph.SQLStore, {.BuiltInRole = "Admin"}, Allow({"teams:read"}, "teams:*"));

    // The members are initialised before this body runs, so the id of the folder "shop" is known
    // here. "foreign" belongs to organisation 2, where requests made for organisation 1 must not
    // find it.
    AddDashboard("sales", shop, false);
    AddDashboard("home", 0, false);
    AddDashboard("foreign", 0, false, 2);
  }

  // Inserts the bare row through a session, without the dashboard store, so no permissions come
  // with it and its list starts empty. The id returned is the one the row has after the insert.
  int64_t AddDashboard(const std::string& uid, int64_t folderID, bool isFolder, int64_t orgID = 1) const {
    models::Dashboard row = models::NewDashboard(uid);
    row.Uid = uid;
    row.OrgId = orgID;
    row.FolderId = folderID;
    row.IsFolder = isFolder;
    MUST(graph.SQLStore->NewSession(ctx).Insert(row));
    return row.Id;
  }

  /// A route of the permissions; "{vera}", "{bot}" and "{crew}" stand for their ids.
  std::string Route(std::string_view path) const {
    // Placeholders that do not occur change nothing, so one function serves all paths. With crew 3
    // and vera 1, "teams/{crew}/users/{vera}" becomes "/api/access-control/teams/3/users/1".
    const std::string withUser = text::ReplaceAll(path, "{vera}", std::to_string(vera.ID));
    const std::string withBot = text::ReplaceAll(withUser, "{bot}", std::to_string(bot));
    return "/api/access-control/" + text::ReplaceAll(withBot, "{crew}", std::to_string(crew));
  }

  // Gives one entry for each team vera is in. An empty list therefore means no membership, while
  // an entry of None means a plain member.
  std::vector<models::PermissionType> MembershipsOfVera() const {
    std::vector<models::PermissionType> permissions;
    for (const auto& membership : MUST(graph.Teams->GetUserTeamMemberships(ctx, 1, vera.ID, false))) {
      permissions.push_back(membership.Permission);
    }
    return permissions;
  }

  // The order of these members matters: they are initialised from top to bottom, and the ones
  // below use graph or console to create their rows.
  wiring::Graph& graph = console.Services();
  const int64_t shop = AddDashboard("shop", 0, true);
  const Account vera = console.NewUser("vera");
  const Account adam = console.NewUser("adam", "Admin");
  const int64_t crew = MUST(graph.Teams->CreateTeam(ctx, "crew", "", 1)).Id;
  const int64_t bot = MUST(graph.ServiceAccountStore->CreateServiceAccount(ctx, 1, {.Name = "bot"})).Id;
};
ON_ALL_DATABASES(PermissionRoutesTest);

TEST_P(PermissionRoutesTest, EachKindDescribesItselfAndHasOnlyItsRoutes) {
  Caller admin = console.As(adam);
  Caller viewer = console.As(vera);
  const std::string_view forAll =
      R"({"assignments":{"users":true,"teams":true,"builtInRoles":true},"permissions":["View","Edit","Admin"]})";
  const std::pair<std::string, std::string_view> kinds[] = {
      {"teams",
       R"({"assignments":{"users":true,"teams":false,"builtInRoles":false},"permissions":["Member","Admin"]})"},
      {"dashboards", forAll},
      {"folders", forAll},
      {"serviceaccounts",
       R"({"assignments":{"users":true,"teams":true,"builtInRoles":false},"permissions":["Edit","Admin"]})"},
  };
  for (const auto& [kind, description] : kinds) {
    EXPECT_THAT(admin.Get(Route(kind + "/description")), Answered(200, description));
    EXPECT_THAT(viewer.Get(Route(kind + "/description")), Answered(403));
  }
  // These holders are switched off for the kind, so the routes do not exist. Even the admin gets
  // 404, where a lack of rights would give 403.
  for (const char* path :
       {"teams/{crew}/teams/{crew}", "teams/{crew}/builtInRoles/Viewer", "serviceaccounts/{bot}/builtInRoles/Viewer"}) {
    EXPECT_THAT(admin.Post(Route(path), Level("Admin")), Answered(404)) << path;
  }
}

TEST_P(PermissionRoutesTest, AViewerGetsInAfterAGrantToHerHerTeamOrHerRole) {
  // Puts vera in the team so that the round for "teams/{crew}" can reach her. This goes through
  // the team service and gives her nothing on the dashboard.
  MUST(graph.Teams->AddTeamMember(vera.ID, 1, crew, false, models::PermissionType::None));
  Caller admin = console.As(adam);
  Caller viewer = console.As(vera);
  // Each round ends with the grant removed and the list empty, so the next holder starts from
  // nothing and cannot profit from the one before.
  for (const std::string holder : {"users/{vera}", "teams/{crew}", "builtInRoles/Viewer"}) {
    SCOPED_TRACE(holder);
    const std::string grant = Route("dashboards/home/" + holder);
    // Edit has no action on permissions, so the viewer can neither read the list nor raise her own
    // level.
    EXPECT_THAT(admin.Post(grant, Level("Edit")), Answered(200, R"({"message":"Permission updated"})"));
    EXPECT_THAT(viewer.Get(Route("dashboards/home")), Answered(403));
    EXPECT_THAT(viewer.Post(grant, Level("Admin")), Answered(403));
    EXPECT_THAT(viewer.Post(Route("dashboards/home"), "{}"), Answered(403));

    // Admin adds reading and writing of permissions, but for the scope of "home" alone, so "sales"
    // stays closed.
    EXPECT_THAT(admin.Post(grant, Level("Admin")), Answered(200));
    EXPECT_THAT(viewer.Get(Route("dashboards/home")), Answered(200));
    EXPECT_THAT(viewer.Get(Route("dashboards/sales")), Answered(403));
    // The viewer uses her new right to take away the grant it came from. The request has no body
    // and so names no level, which removes the grant.
    EXPECT_THAT(viewer.With("Content-Type", "application/json").Post(grant),
                Answered(200, R"({"message":"Permission removed"})"));
    EXPECT_THAT(admin.Get(Route("dashboards/home")), Answered(200, "[]"));
  }
}

TEST_P(PermissionRoutesTest, ADashboardListsTheGrantsOnItsFolderAsInherited) {
  Caller admin = console.As(adam);
  const std::string grants = text::Format(
      R"({"permissions":[{"teamId":%d,"permission":"Edit"},{"userId":%d,"permission":"Admin"}]})", crew, vera.ID);
  EXPECT_THAT(admin.Post(Route("folders/shop"), grants), Answered(200, R"({"message":"Permissions updated"})"));
  // Now vera holds View on the dashboard itself and Admin through its folder, and the listing has
  // to keep the two apart.
  EXPECT_THAT(admin.Post(Route("dashboards/sales/users/{vera}"), Level("View")), Answered(200));
  // Writing without reading does not make up even View, so the Editor role must be absent from all
  // the lists below.
  Grant(*graph.SQLStore, {.BuiltInRole = "Editor"}, Allow({"dashboards:write"}, "dashboards:*"));  // No level.

  const testkit::Answer listing = admin.Get(Route("dashboards/sales"));
  // The direct grant and the inherited one are separate entries for the same user. Inherited
  // entries count as not managed here, because they are managed on the folder.
  EXPECT_THAT(listing, Answered(200, R"([
    {"userLogin":"vera","permission":"View","isManaged":true,"isInherited":false,"actions":["dashboards:read"],
     "userAvatarUrl":"/public/img/user_profile.png"},
    {"userLogin":"vera","permission":"Admin","isManaged":false,"isInherited":true},
    {"team":"crew","permission":"Edit","isManaged":false,"isInherited":true,
     "teamAvatarUrl":"/public/img/user_profile.png"}])"));
  // Makes sure that the field for the team's picture occurs in the team's entry and not in those
  // of the user.
  EXPECT_EQ(text::Count(listing.Body, "teamAvatarUrl"), 1U);
  // "home" is in no folder, so the grants on "shop" must not show up here.
  EXPECT_THAT(admin.Get(Route("dashboards/home")), Answered(200, "[]"));
  // The actions come in the order in which FolderLevels joins them: five for dashboards, then ten
  // for the folder.
  EXPECT_THAT(admin.Get(Route("folders/shop")), Answered(200, R"([
    {"userLogin":"vera","permission":"Admin","isManaged":true,"actions":[
      "dashboards:read","dashboards:write","dashboards:delete","dashboards.permissions:read",
      "dashboards.permissions:write","folders:read","alert.rules:read","folders:write","folders:delete",
      "dashboards:create","alert.rules:create","alert.rules:write","alert.rules:delete","folders.permissions:read",
      "folders.permissions:write"]},
    {"team":"crew","permission":"Edit","isManaged":true}])"));
}

TEST_P(PermissionRoutesTest, NoneIsLeftAtTheOldUIDOfAFolder) {
  // Returns a function that saves the folder under another uid. It takes the context as an
  // argument so that the save can run inside a transaction opened elsewhere.
  const auto move = [&](std::string_view uid) {
    return [this, uid](const Context& inside) {
      // Giving the id makes this a change to the existing folder rather than a new one.
      const json::Value model = json::Value::Object({{"id", shop}, {"uid", uid}, {"title", "shop"}});
      return graph.DashboardStore
          ->SaveDashboard(inside,
                          {.Dashboard = simplejson::NewFromAny(model), .Overwrite = true, .OrgId = 1, .IsFolder = true})
          .Status();
    };
  };
  const auto permit = [&](const Context& inside) {
    return graph.FolderPermissions->SetUserPermission(inside, 1, {.ID = vera.ID}, "shop", "View").Status();
  };
  using sqlstore::testkit::Race;
  // Here the change of uid comes first. The grant on "shop" then finds no row to lock and fails,
  // instead of staying behind at a uid that no folder has.
  EXPECT_FAILS(Race(*graph.SQLStore, move("store"), [&] { return permit(ctx); }), dashboards::ErrDashboardNotFound);
  // Restores the uid, so that the second race starts from "shop" again.
  MUST(move("shop")(ctx));
  // Now the grant comes first, and the change of uid has to take it along. The list read at
  // "store" proves that it did.
  EXPECT_OK(Race(*graph.SQLStore, permit, [&] { return move("store")(ctx); }));
  EXPECT_THAT(console.As(adam).Get(Route("folders/store")),
              Answered(200, R"([{"userLogin":"vera","permission":"View"}])"));
}

TEST_P(PermissionRoutesTest, ALevelOnATeamIsAMembership) {
  Caller admin = console.As(adam);
  const std::string grant = Route("teams/{crew}/users/{vera}");
  Grant(*graph.SQLStore, {.UserID = adam.ID}, Allow({"teams:read"}, "teams:*"));  // Not managed, so never listed.

  EXPECT_THAT(admin.Post(grant, Level("Admin")), Answered(200));
  EXPECT_THAT(MembershipsOfVera(), ElementsAre(models::PermissionType::Admin));
  // Admin on the team includes writing its permissions, so vera can lower her own level. The
  // membership stays, with None in place of Admin.
  EXPECT_THAT(console.As(vera).Post(grant, Level("Member")), Answered(200));
  EXPECT_THAT(MembershipsOfVera(), ElementsAre(models::PermissionType::None));
  EXPECT_THAT(admin.Post(grant, Level("")), Answered(200));
  EXPECT_THAT(MembershipsOfVera(), IsEmpty());
  // The grant to adam made above covers this team too, yet the list is empty because teams list
  // managed permissions only.
  EXPECT_THAT(admin.Get(Route("teams/{crew}")), Answered(200, "[]"));

  // Without a membership to end, the permission stays too.
  EXPECT_THAT(admin.Post(grant, Level("Member")), Answered(200));
  // Ending the membership through the team service leaves the permission in place, which puts the
  // two out of step.
  MUST(graph.Teams->RemoveTeamMember(ctx, {.OrgId = 1, .UserId = vera.ID, .TeamId = crew}));
  EXPECT_THAT(admin.Post(grant, Level("")), Answered(400, R"({"error":"team member not found"})"));
  EXPECT_THAT(admin.Get(Route("teams/{crew}")), Answered(200, R"([{"userLogin":"vera","permission":"Member"}])"));
}

TEST_P(PermissionRoutesTest, RefusesBadRequests) {
  Caller admin = console.As(adam);
  const std::string edit = Level("Edit");
  // Each case has a path, a body, the message expected and a text that must occur somewhere in the
  // answer. The ids of users and teams probe the edge of int64_t: 9223372036854775808 is one too
  // many and fails to parse, while 9223372036854775807 parses and fails later as an unknown user.
  // "0{crew}" and "+{bot}" parse to real ids, but are refused for their spelling.
  const std::tuple<std::string_view, std::string, std::string_view, std::string_view> cases[] = {
      {"dashboards/home/users/x", edit, "userID is invalid", "invalid syntax"},
      {"dashboards/home/teams/9223372036854775808", edit, "teamID is invalid", "out of range"},
      {"dashboards/home/users/{vera}", R"({"permission":1})", "bad request data", ""},
      {"dashboards/home", R"({"permissions":{}})", "bad request data", ""},
      {"dashboards/home/users/{vera}", Level("Member"), "failed to set user permission", "invalid permission"},
      {"dashboards/home/users/9223372036854775807", edit, "failed to set user permission", "user not found"},
      {"dashboards/home/teams/99", edit, "failed to set team permission", "team not found"},
      {"dashboards/home/builtInRoles/Owner", edit, "failed to set role permission", "built-in role is not valid"},
      {"dashboards/foreign/users/{vera}", edit, "failed to set user permission", "Dashboard not found"},
      {"dashboards/shop/users/{vera}", edit, "failed to set user permission", "not found"},
      {"folders/home", "{}", "failed to set permissions", "not found"},
      {"teams/x", "{}", "failed to set permissions", "invalid syntax"},
      {"teams/0{crew}/users/{vera}", Level("Admin"), "failed to set user permission", "invalid resource id"},
      {"serviceaccounts/+{bot}/users/{vera}", edit, "failed to set user permission", "invalid resource id"},
      {"teams/99", "{}", "failed to set permissions", "team not found"},
      {"teams/{crew}", R"({"permissions":[{"builtInRole":"Viewer"}]})", "failed to set permissions",
       "invalid assignment"},
      {"serviceaccounts/{vera}/users/{vera}", edit, "failed to set user permission", "service account not found"},
  };
  for (const auto& [path, body, message, cause] : cases) {
    const testkit::Answer answer = admin.Post(Route(path), body);
    EXPECT_THAT(answer, Answered(400, text::Format(R"({"message":"%s"})", message))) << path;
    EXPECT_THAT(answer.Body, testing::HasSubstr(std::string(cause))) << path;
  }
  // A failed lookup while reading is answered with 500, where the same dashboard gave 400 on
  // writing.
  EXPECT_THAT(admin.Get(Route("dashboards/foreign")), Answered(500, R"({"message":"failed to get permissions"})"));

  // After the refusals, one valid grant is the only entry in the list, so the refused request for
  // the same account left nothing behind. The two actions are those of Edit.
  EXPECT_THAT(admin.Post(Route("serviceaccounts/{bot}/teams/{crew}"), edit), Answered(200));
  EXPECT_THAT(admin.Get(Route("serviceaccounts/{bot}")),
              Answered(200, R"([{"team":"crew","actions":["serviceaccounts:read","serviceaccounts:write"]}])"));
}

}  // namespace
}  // namespace lumeris::ossaccesscontrol
