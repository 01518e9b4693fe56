/*
 * Tests the team API through HTTP requests to a whole test console, on each of the databases. One
 * fixture runs with the default settings, and others derive from it to hide some users or to
 * switch access control off. A last one cancels requests midway. Tests create teams as a certain
 * caller and then compare status, message and the list of members, so that a refused request is
 * also shown to have changed nothing. The table of routes is shared by the tests with and without
 * access control.
 */
#include "pkg/services/team/team.h"

#include "base/tasks/group.h"
#include "base/text/strings.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/req_context.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/preference/preference.h"
#include "pkg/services/serviceaccounts/testkit/keys.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::api {
namespace {

using accesscontrol::Allow;
using accesscontrol::testkit::Grant;
using testing::HasSubstr;
using testkit::Account;
using testkit::Answer;
using testkit::Answered;
using testkit::Caller;
using testkit::Says;

const std::string Root = "/api/teams";

// Switches access control off and lets Editors administer teams, so that the guardian of teams and
// the filter by member decide.
constexpr const char* EditorsAdministerTeams = "[rbac]\nenabled = false\n[users]\neditors_can_admin = true";

// Path(7, "/members") gives "/api/teams/7/members"; without the second argument it is the path of
// the team itself.
std::string Path(int64_t id, std::string_view rest = "") {
  return text::Format("%s/%d%s", Root, id, rest);
}

// Gives each test an Admin and an Editor who can send requests, and the account of ann, who can be
// added to teams. Derived fixtures pass other settings to the constructor.
class TeamAPITest : public testkit::ConsoleTest {
 protected:
  explicit TeamAPITest(std::string settings = "") : ConsoleTest(std::move(settings)) {}

  // Goes through the API and not the team service, so the rules for who joins a new team apply to
  // the caller.
  static int64_t Create(Caller& caller, std::string_view name) {
    const Answer made = caller.Post(Root, text::Format(R"({"name":%q})", name));
    EXPECT_THAT(made, Says(200, "Team created"));
    return made.Json()["teamId"].AsInt64().value();
  }

  /// The members whom the caller sees: "ann 0, adam 4".
  static std::string Members(Caller& caller, int64_t team) {
    // Members stay in the order of the answer, so the expected texts check that order too.
    std::vector<std::string> members;
    const json::Value answer = caller.Get(Path(team, "/members")).Json();
    for (const json::Value& member : answer.Items()) {
      members.push_back(text::Concat(member["login"].String(), " ", member["permission"].String()));
    }
    return text::Join(members, ", ");
  }

  static std::string User(const Account& account) { return text::Format(R"({"userId":%d})", account.ID); }

  std::string Member(int64_t team, const Account& account) const {
    return Path(team, text::Format("/members/%d", account.ID));
  }

  wiring::Graph& graph = console.Services();
  const Account ann = console.NewUser("ann");
  // Fields are initialised from top to bottom, so this account has to stand above `editor`, which
  // signs in with it.
  const Account edna = console.NewUser("edna", "Editor");
  Caller admin = console.As(console.NewUser("adam", "Admin"));
  Caller editor = console.As(edna);
};
ON_ALL_DATABASES(TeamAPITest);

TEST_P(TeamAPITest, ATeamIsCreatedChangedFoundAndDeleted) {
  const int64_t crew = Create(admin, "devops");
  // Gives the rename below a name that is taken, and the searches a second team to count or leave
  // out.
  Create(admin, "sales");
  EXPECT_EQ(Members(admin, crew), "adam 4");

  EXPECT_THAT(admin.Post(Root, R"({"name":"devops"})"), Says(409, "Team name taken"));
  EXPECT_THAT(admin.Post(Root, R"({"name":""})"), Says(400, "bad request data"));
  EXPECT_THAT(admin.Put(Path(crew), R"({"name":"sales"})"), Says(400, "Team name taken"));
  // The id in the body must be ignored; the next request shows that the team in the path was
  // changed.
  EXPECT_THAT(admin.Put(Path(crew), R"({"name":"devops","email":"ops@example.org","id":99})"),
              Says(200, "Team updated"));
  EXPECT_THAT(admin.Get(Path(crew, "?accesscontrol=true")),
              Answered(200, R"({"name":"devops","email":"ops@example.org","orgId":1,"memberCount":1,"permission":0,
                                "avatarUrl":"/public/img/user_profile.png","accessControl":{"teams:write":true}})"));

  // `query` finds part of a name and `name` only the whole, so "ops" finds "devops" by the first
  // and nothing by the second. A page below 1 becomes 1, and without `perpage` the size is 1000.
  // With one team per page, page 2 holds "sales" while the total still counts both. Metadata stays
  // null unless it is asked for.
  const std::pair<const char*, const char*> searches[] = {
      {"", R"({"totalCount":2,"page":1,"perPage":1000,"teams":[{"name":"devops","accessControl":null},{}]})"},
      {"query=ops&page=-3", R"({"totalCount":1,"page":1,"teams":[{"name":"devops"}]})"},
      {"name=ops", R"({"totalCount":0,"teams":[]})"},
      {"perpage=1&page=2", R"({"totalCount":2,"page":2,"perPage":1,"teams":[{"name":"sales"}]})"},
      {"query=ops&accesscontrol=true", R"({"teams":[{"accessControl":{"teams:read":true}}]})"},
  };
  for (const auto& [parameters, found] : searches) {
    EXPECT_THAT(admin.Get(Root + "/search?" + parameters), Answered(200, found)) << parameters;
  }

  // The order matters from here on: the requests that follow meet a team that is gone. Deleting
  // and reading answer 404 then, but updating answers 500.
  EXPECT_THAT(admin.Delete(Path(crew)), Says(200, "Team deleted"));
  EXPECT_THAT(admin.Delete(Path(crew)), Says(404, "Failed to delete Team. ID not found"));
  EXPECT_THAT(admin.Get(Path(crew)), Says(404, "Team not found"));
  EXPECT_THAT(admin.Put(Path(crew), R"({"name":"x"})"), Says(500, "Failed to update Team"));
  EXPECT_THAT(admin.Get(Root + "/x"), Says(400, "teamId is invalid"));
}

TEST_P(TeamAPITest, MembersComeRiseAndGo) {
  const int64_t crew = Create(admin, "crew");
  // Belongs to another organisation, so neither the route for teams nor the one for access control
  // may add this user.
  const Account foreigner = console.NewUser("fred", "Viewer", console.NewOrg("Other"));
  // Each step starts from the members that the one before it left, so rows cannot be moved freely.
  // The last column is the list after the request, which for a refused one repeats the row above.
  // Permission 99 takes ann from 4 back to 0, since a permission without a name means plain
  // membership, whereas 1 is refused.
  const struct {
    const char* method;
    std::string path;
    std::string body;
    int status;
    const char* message;
    const char* members;
  } steps[] = {
      {"POST", Path(crew, "/members"), text::Format(R"({"userId":%d,"permission":4})", ann.ID), 200,
       "Member added to Team", "adam 4, ann 0"},
      {"POST", Path(crew, "/members"), User(ann), 400, "User is already added to this team", "adam 4, ann 0"},
      {"POST", Path(crew, "/members"), User(foreigner), 500, "Failed to add Member to Team", "adam 4, ann 0"},
      {"POST", text::Format("/api/access-control/teams/%d/users/%d", crew, foreigner.ID), R"({"permission":"Member"})",
       400, "failed to set user permission", "adam 4, ann 0"},
      {"POST", Path(crew, "/members"), R"({"userId":999})", 500, "Failed to add Member to Team", "adam 4, ann 0"},
      {"POST", Path(crew, "/members"), R"({"userId":0})", 400, "bad request data", "adam 4, ann 0"},
      {"PUT", Member(crew, ann), R"({"permission":4})", 200, "Team member updated", "adam 4, ann 4"},
      {"PUT", Member(crew, ann), R"({"permission":1})", 500, "Failed to update team member.", "adam 4, ann 4"},
      {"PUT", Member(crew, ann), R"({"permission":99})", 200, "Team member updated", "adam 4, ann 0"},
      {"PUT", Member(crew, edna), R"({"permission":4})", 404, "Team member not found.", "adam 4, ann 0"},
      {"PUT", Path(crew, "/members/x"), "{}", 400, "userId is invalid", "adam 4, ann 0"},
      {"DELETE", Member(crew, ann), "", 200, "Team Member removed", "adam 4"},
      {"DELETE", Member(crew, ann), "", 404, "Team member not found", "adam 4"},
      {"DELETE", Member(999, ann), "", 404, "Team not found", "adam 4"},
  };
  for (const auto& [method, path, body, status, message, members] : steps) {
    EXPECT_THAT(admin.Do(method, path, body), Says(status, message)) << method << " " << path << " " << body;
    EXPECT_EQ(Members(admin, crew), members) << method << " " << path << " " << body;
  }
}

TEST_P(TeamAPITest, AProgramThatCreatesATeamIsNoMember) {
  // The key has the role Admin but no user who could join, so the team ends up without members.
  const std::string key = testkit::NewPlainKey(console, "key", "Admin").Secret;
  Caller program = console.Stranger().WithBearer(key);
  EXPECT_EQ(Members(admin, Create(program, "crew")), "");
}

TEST_P(TeamAPITest, ATeamIsCreatedThoughItsCreatorCannotJoin) {
  // Has to exist before the team is created, or the message would not be captured.
  const testkit::LogCapture log;
  // Without this table the role cannot be given, while creating the team alone still works. That
  // leads CreateOwnTeam to its second attempt.
  MUST(graph.SQLStore->NewSession(ctx).Exec("ALTER TABLE team_role RENAME TO away"));
  const int64_t crew = Create(admin, "crew");
  // Only the creation is meant to run without the table; the members are read with it back in
  // place.
  MUST(graph.SQLStore->NewSession(ctx).Exec("ALTER TABLE away RENAME TO team_role"));
  EXPECT_EQ(log.Find("Could not add creator to team").size(), 1);
  EXPECT_EQ(Members(admin, crew), "");
}

TEST_P(TeamAPITest, SomebodyWhoIsAllowedToCreateTeamsAdministersThem) {
  const int64_t old = Create(admin, "old");
  // Grants creation alone, so whatever else she may do with her team must come from having created
  // it.
  Grant(*graph.SQLStore, {.UserID = edna.ID}, Allow({"teams:create"}));
  ASSERT_THAT(editor.Get(Path(old)), Answered(403));  // Her permissions are remembered from here on.
  // The remembered permissions know nothing of this team. The update below passes only if
  // CreateTeam clears them.
  const int64_t hers = Create(editor, "hers");
  EXPECT_THAT(editor.Put(Path(hers), R"({"name":"ours"})"), Says(200, "Team updated"));
  EXPECT_THAT(editor.Post(Path(hers, "/members"), User(ann)), Answered(200));
  EXPECT_EQ(Members(editor, hers), "ann 0, edna 4");
  // The total counts just the teams that she may read, so "old" is missing from it as well.
  EXPECT_THAT(editor.Get(Root + "/search"), Answered(200, R"({"totalCount":1,"teams":[{"name":"ours"}]})"));
  EXPECT_THAT(editor.Delete(Path(old)), Answered(403));
}

TEST_P(TeamAPITest, ATeamHasPreferencesOfItsOwn) {
  const int64_t crew = Create(admin, "crew");
  const std::string path = Path(crew, "/preferences");
  EXPECT_THAT(admin.Put(path, R"({"theme":"light","timezone":"utc"})"), Says(200, "Preferences updated"));
  // A refused theme must leave the stored values alone, which the next request checks.
  EXPECT_THAT(admin.Put(path, R"({"theme":"blue"})"), Says(400, "Invalid theme"));
  EXPECT_THAT(admin.Get(path), Answered(200, R"({"theme":"light","timezone":"utc"})"));
  // Reads past the API too, to show that the setting is kept for this team in organisation 1.
  EXPECT_EQ(MUST(graph.Preferences->Get(ctx, {.OrgID = 1, .TeamID = crew})).Theme, "light");
  // The organisation's own preferences must not take over the team's theme.
  EXPECT_THAT(admin.Get("/api/org/preferences"), Answered(200, R"({"theme":""})"));
}

/// Each route to a team, with the action that it needs, what an Admin of another organisation is answered, and what
/// somebody who may not administer the team is told without access control.
const struct {
  const char* method;
  const char* path;
  const char* body;
  // The 403 for a missing permission has to name this action in its body.
  const char* action;
  // The outsider holds the permissions in an organisation of his own, so the guards let him pass,
  // and the lookup by organisation and team decides. A 200 is therefore possible, but must carry
  // nothing of the other organisation's team.
  int statusForOutsider;
  // Reading a single team filters and does not refuse, so its text is "Team not found"; the test
  // without access control derives the status 404 from it.
  const char* refusal;
} Routes[] = {
    {"PUT", "", R"({"name":"x"})", "teams:write", 500, "Not allowed to update team"},
    {"GET", "/members", "", "teams.permissions:read", 200, "Not allowed to list team members"},
    {"POST", "/members", R"({"userId":1})", "teams.permissions:write", 500, "Not allowed to add team member"},
    {"PUT", "/members/1", "{}", "teams.permissions:write", 404, "Not allowed to update team member"},
    {"DELETE", "/members/1", "", "teams.permissions:write", 404, "Not allowed to remove team member"},
    {"GET", "/preferences", "", "teams:read", 200, "Not allowed to view team preferences."},
    {"PUT", "/preferences", R"({"theme":"dark"})", "teams:write", 200, "Not allowed to update team preferences."},
    {"GET", "", "", "teams:read", 404, "Team not found"},
    {"DELETE", "", "", "teams:delete", 404, "Not allowed to delete team"},
};

TEST_P(TeamAPITest, NeedsPermissionsOnTheTeamInItsOwnOrganisation) {
  const int64_t crew = Create(admin, "crew");
  ASSERT_THAT(admin.Put(Path(crew, "/preferences"), R"({"theme":"light"})"), Answered(200));
  Caller outsider = console.As(console.NewUser("otto", "Admin", console.NewOrg("Other")));
  // All actions in the table are granted, but on the team with the next id. If `crew` is 5, the
  // scope is "teams:id:6", so a guard that looked at the action and not at the scope would let her
  // through.
  Grant(*graph.SQLStore, {.UserID = edna.ID},
        Allow({"teams:read", "teams:write", "teams:delete", "teams.permissions:read", "teams.permissions:write"},
              text::Format("teams:id:%d", crew + 1)));
  for (const auto& [method, path, body, action, statusForOutsider, refusal] : Routes) {
    SCOPED_TRACE(text::Format("%s %s", method, path));
    const Answer denied = editor.Do(method, Path(crew, path), body);
    EXPECT_THAT(denied, Answered(403));
    EXPECT_THAT(denied.Body, HasSubstr(action));
    EXPECT_THAT(console.Stranger().Do(method, Path(crew, path), body), Answered(401));

    const Answer answer = outsider.Do(method, Path(crew, path), body);
    EXPECT_THAT(answer, Answered(statusForOutsider));
    // The status alone would not show a leak, so the body is searched for a member's name and for
    // the theme of the team.
    EXPECT_THAT(answer.Body, testing::Not(testing::AnyOf(HasSubstr("adam"), HasSubstr("light"))));
  }
  // The grant above leaves out creating teams, which therefore stays forbidden.
  EXPECT_THAT(editor.Post(Root, R"({"name":"x"})"), Answered(403));
  EXPECT_THAT(console.As(ann).Get(Root + "/search"), Answered(403));
  EXPECT_THAT(outsider.Get(Root + "/search"), Answered(200, R"({"totalCount":0})"));
  // The outsider has sent updates and a deletion by now; team, members and theme must be as they
  // were at the start.
  EXPECT_THAT(admin.Get(Path(crew)), Answered(200, R"({"name":"crew"})"));
  EXPECT_EQ(Members(admin, crew), "adam 4");
  EXPECT_THAT(admin.Get(Path(crew, "/preferences")), Answered(200, R"({"theme":"light"})"));
}

// Hides two users by login, one of whom is the Editor who sends requests, so that seeing oneself
// can be tested too.
class HiddenMembersTest : public TeamAPITest {
 protected:
  HiddenMembersTest() : TeamAPITest("[users]\nhidden_users = ann,edna") {}
};
ON_ALL_DATABASES(HiddenMembersTest);

TEST_P(HiddenMembersTest, AreSeenByThemselvesAndServerAdministrators) {
  const int64_t crew = Create(admin, "crew");
  // The label comes from the module that a user signed in with, so ann needs this row. She is then
  // added through the team service, where she can be marked as external.
  sqlstore::testkit::InsertRow(dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore), "user_auth",
                               {{"user_id", ann.ID}, {"auth_module", "ldap"}, {"created", console.Clock.Now()}});
  ASSERT_OK(graph.Teams->AddTeamMember(ann.ID, 1, crew, true, models::PermissionType::None));
  ASSERT_THAT(admin.Post(Path(crew, "/members"), User(edna)), Answered(200));
  ASSERT_THAT(admin.Put(Member(crew, edna), R"({"permission":4})"), Answered(200));
  // Lets Editors read all users, so that ann is missing from edna's list because she is hidden and
  // not for want of a permission.
  Grant(*graph.SQLStore, {.BuiltInRole = "Editor"}, Allow({"org.users:read"}, "users:*"));

  // Three members are in the team. An Admin of the organisation sees one, edna sees herself as
  // well, and the server administrator sees all three. The member count follows the same rule as
  // the list.
  EXPECT_EQ(Members(admin, crew), "adam 4");
  EXPECT_THAT(admin.Get(Path(crew)), Answered(200, R"({"memberCount":1})"));
  EXPECT_EQ(Members(editor, crew), "adam 4, edna 4");
  EXPECT_THAT(editor.Get(Path(crew)), Answered(200, R"({"memberCount":2})"));
  EXPECT_THAT(console.As(console.Admin()).Get(Path(crew, "/members")), Answered(200, R"([{"login":"adam","labels":[]},
                                {"login":"ann","labels":["LDAP"],"auth_module":"ldap"},{"login":"edna"}])"));
}

// Runs the team tests' fixture without access control, where membership decides who may do what.
class LegacyTeamsTest : public TeamAPITest {
 protected:
  LegacyTeamsTest() : TeamAPITest(EditorsAdministerTeams) {}
};
ON_ALL_DATABASES(LegacyTeamsTest);

TEST_P(LegacyTeamsTest, EditorsAdministerTheTeamsThatTheyCreate) {
  // An Admin does not join the team, so the list is empty; the Editor below does join hers, with
  // permission 4.
  const int64_t crew = Create(admin, "crew");
  EXPECT_EQ(Members(admin, crew), "");
  const int64_t hers = Create(editor, "hers");
  EXPECT_EQ(Members(editor, hers), "edna 4");

  // Edna is no member of `crew`, so each route has to turn her away with its own message. The only
  // 404 is for reading the team, which hides it instead of refusing.
  for (const auto& [method, path, body, action, statusForOutsider, refusal] : Routes) {
    EXPECT_THAT(editor.Do(method, Path(crew, path), body),
                Says(std::string_view(refusal) == "Team not found" ? 404 : 403, refusal))
        << method << " " << path;
  }
  EXPECT_THAT(editor.Put(Path(hers), R"({"name":"ours"})"), Says(200, "Team updated"));
  EXPECT_THAT(editor.Post(Path(hers, "/members"), User(ann)), Says(200, "Member added to Team"));

  // Viewers find their own teams, and change none.
  Caller viewer = console.As(ann);
  EXPECT_THAT(viewer.Get(Path(hers)), Answered(200, R"({"name":"ours","memberCount":2})"));
  EXPECT_THAT(viewer.Get(Path(crew)), Says(404, "Team not found"));
  EXPECT_THAT(viewer.Put(Path(hers), R"({"name":"x"})"), Says(403, "Permission denied"));
  EXPECT_THAT(viewer.Post(Root, R"({"name":"x"})"), Says(403, "Permission denied"));
}

// The first of them makes the role that holds her permissions.
TEST_P(LegacyTeamsTest, SeveralTeamsCreatedAtOnceAllGetTheirAdministrator) {
  tasks::Group group;
  for (const char* name : {"a", "b", "c", "d"}) {
    // Each task gets its own copy of the caller, so the concurrent requests do not share one. The
    // names are literals and outlive the loop.
    group.Start([name, caller = editor](const Context&) mutable -> Result<> {
      Create(caller, name);
      return {};
    });
  }
  MUST(group.Wait());
  // An Editor finds only teams that she belongs to, so a total of 4 shows that she joined each of
  // them.
  EXPECT_THAT(editor.Get(Root + "/search"), Answered(200, R"({"totalCount":4})"));
}

// Puts an extra handler into the route that creates teams, which cancels the context of the
// request. This stands for a caller who disconnects after the guards have passed but before the
// team is created.
class LeavingCallersTest : public testkit::ConsoleTest {
 protected:
  LeavingCallersTest() : ConsoleTest(EditorsAdministerTeams) {
    const web::Handler leave = [](models::ReqContext& c) {
      const CancelScope connection = c.Ctx().WithCancel();
      connection.Cancel();
      c.Req().Context = connection;
    };
    console.Services().RouteRegister->ForEach(
        [&](std::string_view method, std::string_view pattern, web::Handlers& chain) {
          // The pattern ends with a slash because the route is registered as "/" within its group.
          if (method == "POST" && pattern == Root + "/") {
            // The last handler of the chain creates the team, so the new one goes right before it
            // and the guards still see a live context.
            chain.insert(chain.end() - 1, leave);
          }
        });
  }
};
ON_ALL_DATABASES(LeavingCallersTest);

TEST_P(LeavingCallersTest, LeaveNoTeamThatBelongsToNobody) {
  Caller editor = console.As(console.NewUser("edna", "Editor"));
  ASSERT_THAT(editor.Post(Root, R"({"name":"crew"})"), Answered(200));
  // Finding the team with permission 4 shows that both steps were completed, the team and its
  // administrator, although the context was cancelled.
  EXPECT_THAT(editor.Get(Root + "/search"), Answered(200, R"({"teams":[{"name":"crew","permission":4}]})"));
}

TEST_P(LegacyTeamsTest, OnlyAdminsFindTeamsOfOthers) {
  Create(admin, "crew");
  Create(editor, "hers");
  // Has the role Editor but no user id. Taken as a filter, an id of 0 would mean all teams, so an
  // empty result shows that such callers get a filter that matches nobody.
  Caller key = console.Stranger().WithBearer(testkit::NewPlainKey(console, "key", "Editor").Secret);
  // The Admin finds both teams, with permission 0 as a member of neither, while the Editor finds
  // only the one that she created.
  const std::pair<Caller*, const char*> cases[] = {
      {&admin, R"({"totalCount":2,"teams":[{"name":"crew","permission":0},{"name":"hers","permission":0}]})"},
      {&editor, R"({"totalCount":1,"teams":[{"name":"hers","permission":4}]})"},
      {&key, R"({"totalCount":0,"teams":[]})"},
  };
  for (const auto& [caller, found] : cases) {
    EXPECT_THAT(caller->Get(Root + "/search"), Answered(200, found));
  }
}

}  // namespace
}  // namespace lumeris::api
