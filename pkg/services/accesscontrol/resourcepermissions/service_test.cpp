/*
 * Runs the permission service together with the SQL store beneath it, on a kind of resource called
 * "books" whose hooks write down their calls. A test sets levels for users, teams and basic roles,
 * then reads the list back as short lines such as "ann Read managed", so one expectation covers
 * the write, the stored rows and the listing. The fixture holds one console, one service and one
 * log of hook calls for the length of a test. That log only grows, so a test clears it before it
 * looks at later calls alone.
 */
#include "pkg/services/accesscontrol/resourcepermissions/service.h"

#include "base/text/strings.h"
#include "brelko/engine.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/models/errors.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/access.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/managed_roles.h"
#include "pkg/services/accesscontrol/resourcepermissions/store.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/brelko_logger.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/testkit/store.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/model.h"

namespace lumeris::resourcepermissions {
namespace {

using accesscontrol::Allow;
using accesscontrol::PermissionsService;
using accesscontrol::ResourcePermission;
using accesscontrol::testkit::Grant;
using testing::ElementsAre;
using testing::IsEmpty;
using Lines = std::vector<std::string>;

// Comes from the validator for the book "lost". Where another error wins over it, that other check
// ran first.
constexpr errors::Named ErrNoBook{"no such book"};
// Stands for a failure late in a write. Hooks run after the rows are stored, so this error shows
// whether they are taken back.
constexpr errors::Named ErrHook{"the hook refuses"};

class ResourcePermissionsTest : public testkit::ConsoleTest {
 protected:
  /// Every book but "lost" exists and stands on the shelf "top". The hooks refuse to make Editors "Own" a book.
  Options Books() {
    // One generic lambda serves as all three hooks. The holder arrives as a user struct, a team's
    // number or the name of a basic role.
    const auto hook = [this](sqlstore::DBSession&, int64_t, auto holder, std::string_view id,
                             std::string_view level) -> Result<> {
      std::string name;
      // Only the user struct has an `ID` member, so this picks the branch at compile time. The
      // other two kinds are printed as they are.
      if constexpr (requires { holder.ID; }) {
        name = holder.IsExternal ? "external" : "user";
      } else {
        name = text::Format("%v", holder);
      }
      // The call is logged before it may be refused, and no rollback of the database takes the
      // line out again.
      hooked.push_back(text::Format("%s %s %s", name, id, level));
      return name == "Editor" && level == "Own" ? Result<>(ErrHook) : Result<>();
    };
    // Each level includes the actions of the one before it. Going from "Own" to "Read" therefore
    // removes "write" and "burn" and keeps the row of "read".
    return {
        .Resource = "books",
        .ResourceAttribute = "uid",
        .ResourceValidator = [](const Context&, int64_t,
                                std::string_view id) { return id == "lost" ? Result<>(ErrNoBook) : Result<>(); },
        .Assignments = {.Users = true, .Teams = true, .BuiltInRoles = true},
        .PermissionsToActions = {{"Read", {"read"}}, {"Write", {"read", "write"}}, {"Own", {"read", "write", "burn"}}},
        .OnSetUser = hook,
        .OnSetTeam = hook,
        .OnSetBuiltInRole = hook,
        .InheritedScopesSolver = [](const Context&, int64_t, std::string_view) { return Lines{"shelves:uid:top"}; }};
  }

  std::unique_ptr<PermissionsService> Make(Options options) const {
    return MUST(New(std::move(options), wiring::ResourcePermissionServices(console.Services())));
  }

  /// Each entry as its holder, its level, and whether it is managed or inherited.
  static Lines Described(const PermissionsService& service, const std::vector<ResourcePermission>& entries) {
    Lines lines;
    for (const ResourcePermission& entry : entries) {
      // An entry has one holder, so two of the three names are empty and the text starts with the
      // right one. Where the actions fit no level, nothing follows the blank, as in "Viewer ".
      lines.push_back(text::Concat(entry.UserLogin, entry.Team, entry.BuiltInRole, " ", service.MapActions(entry),
                                   entry.IsManaged ? " managed" : "", entry.IsInherited ? " inherited" : ""));
    }
    return lines;
  }

  Lines Listed(std::string_view id) { return Described(*books, MUST(books->GetPermissions(ctx, seesAll, id))); }

  // Counts the rows of the table across all organisations.
  int64_t Count(std::string_view table) { return MUST(store.NewSession(ctx).Table(table).Count()); }

  sqlstore::Store& store = *console.Services().SQLStore;
  const int64_t ann = console.NewUser("ann").ID;
  const int64_t crew = MUST(console.Services().Teams->CreateTeam(ctx, "crew", "crew@example.org", 1)).Id;
  // May read every user and team of organisation 1, so that a list read as this user lacks nobody
  // and no address.
  const user::SignedInUser seesAll{.OrgID = 1,
                                   .Permissions = {{1, {{"org.users:read", {"users:*"}}, {"teams:read", {"*"}}}}}};
  Lines hooked;
  // Declared after `hooked`, to which its hooks append through `this`, so the log outlives the
  // service.
  const std::unique_ptr<PermissionsService> books = Make(Books());
};
ON_ALL_DATABASES(ResourcePermissionsTest);

TEST_P(ResourcePermissionsTest, ALevelReplacesTheOneBeforeOnThatResourceAlone) {
  const auto set = [&](std::string_view id, std::string_view level) {
    return MUST(books->SetUserPermission(ctx, 1, {.ID = ann, .IsExternal = true}, id, level));
  };
  set("b", "Write");
  // "Own" comes on a second book, so ann's one managed role now has rows on two scopes.
  const ResourcePermission owned = set("a", "Own");
  EXPECT_THAT(owned.Actions, ElementsAre("read", "write", "burn"));
  EXPECT_EQ(owned.RoleName, text::Format("managed:users:%d:permissions", ann));
  EXPECT_EQ(std::tie(owned.Scope, owned.UserId, owned.UserEmail), std::tuple("books:uid:a", ann, "ann@example.org"));

  // Time passes between the two writes, so that a row that stayed can be told from one that was
  // deleted and made again.
  console.Clock.Advance(1min);
  const ResourcePermission lowered = set("a", "Read");
  EXPECT_THAT(lowered.Actions, ElementsAre("read"));
  // The row of "read" was wanted before and after, so it keeps its ID. Only "write" and "burn" are
  // deleted.
  EXPECT_EQ(lowered.ID, owned.ID);
  const std::vector<ResourcePermission> listed = MUST(books->GetPermissions(ctx, seesAll, "a"));
  EXPECT_THAT(Described(*books, listed), ElementsAre("ann Read managed"));
  // Sixty seconds is the minute by which the clock was advanced, so the row still has the time of
  // the first write.
  EXPECT_EQ(listed.at(0).Created.Unix(), console.Clock.Now().Unix() - 60);

  // The empty level grants no actions. All rows on the scope go, and an entry made from no rows
  // has the ID 0.
  EXPECT_EQ(set("a", "").ID, 0);
  EXPECT_THAT(Listed("a"), IsEmpty());
  EXPECT_THAT(Listed("b"), ElementsAre("ann Write managed"));
  // A removal reaches the hook as well, with an empty level, which is why the last line ends in a
  // blank.
  EXPECT_THAT(hooked, ElementsAre("external b Write", "external a Own", "external a Read", "external a "));
  // Four writes on two books made one managed role and linked it to ann once. Taking a grant away
  // leaves the link in place.
  EXPECT_EQ(Count("user_role"), 1);
}

TEST_P(ResourcePermissionsTest, TheFirstGrantsToOneHolderMayComeAtOnce) {
  const auto grant = [&](const Context& inside, std::string_view id) {
    return books->SetPermissions(inside, 1, id, {{.UserID = ann, .Permission = "Own"}}).Status();
  };
  // Both grants need ann's managed role, and neither is sure to find it. The one that comes second
  // must end up adding its rows to the role that the other made, and not fail on the duplicate.
  EXPECT_OK(sqlstore::testkit::Race(
      store, [&](const Context& inside) { return grant(inside, "a"); }, [&] { return grant(ctx, "b"); }));
  EXPECT_THAT(Listed("a"), ElementsAre("ann Own managed"));
  EXPECT_THAT(Listed("b"), ElementsAre("ann Own managed"));
}

TEST_P(ResourcePermissionsTest, SetsManyOrNone) {
  // Taken before the refused writes, to show that the roles made for their holders disappear too.
  const int64_t roles = Count("role");
  // The grant to ann would succeed alone. The hook of the Editor refuses in the same transaction,
  // so hers is undone with it.
  EXPECT_FAILS(books->SetPermissions(
                   ctx, 1, "a", {{.UserID = ann, .Permission = "Own"}, {.BuiltinRole = "Editor", .Permission = "Own"}}),
               ErrHook);
  EXPECT_FAILS(books->SetBuiltInRolePermission(ctx, 1, "Editor", "a", "Own"), ErrHook);
  EXPECT_THAT(Listed("a"), IsEmpty());
  EXPECT_EQ(Count("role"), roles);

  // The refused writes have left their calls in the log.
  hooked.clear();
  // The second and third commands name two holders each. The team goes before the basic role and
  // the user before the team, so Viewer gets nothing, and crew gets only the "Write" of the second
  // command.
  const auto written = MUST(books->SetPermissions(ctx, 1, "a",
                                                  {{.BuiltinRole = "Lumeris Admin", .Permission = "Own"},
                                                   {.TeamID = crew, .BuiltinRole = "Viewer", .Permission = "Write"},
                                                   {.UserID = ann, .TeamID = crew, .Permission = "Read"}}));
  // The result follows the order of the commands, whereas the list read back below has users
  // first, then teams, then basic roles.
  EXPECT_THAT(Described(*books, written),
              ElementsAre("Lumeris Admin Own managed", "crew Write managed", "ann Read managed"));
  EXPECT_EQ(written.at(0).RoleName, "managed:builtins:lumeris admin:permissions");
  EXPECT_THAT(hooked, ElementsAre("Lumeris Admin a Own", text::Format("%d a Write", crew), "user a Read"));
  EXPECT_THAT(Listed("a"), ElementsAre("ann Read managed", "crew Write managed", "Lumeris Admin Own managed"));

  // Goes to the store directly. "Owner" is no basic role, so the command is dropped and leaves no
  // entry.
  EXPECT_THAT(MUST(Store(store, console.Clock).SetResourcePermissions(ctx, 1, {{.BuiltinRole = "Owner"}}, {})),
              IsEmpty());
}

TEST_P(ResourcePermissionsTest, ManyTakeAsFewStatementsAsOne) {
  std::vector<accesscontrol::SetResourcePermissionCommand> commands;
  for (int user = 0; user < 20; ++user) {
    commands.push_back({.UserID = console.NewUser(text::Format("user%d", user)).ID, .Permission = "Read"});
  }
  commands.push_back({.TeamID = crew, .Permission = "Read"});
  // The first user comes a second time. One step takes a holder only once, so this command needs a
  // step of its own after the others.
  commands.push_back({.UserID = commands[0].UserID, .Permission = "Write"});

  brelko::Engine& engine = dynamic_cast<sqlstore::SQLStore&>(store).Engine();
  engine.SetLogger(std::make_shared<sqlstore::BrelkoLogger>(log::New("sql"), brelko::LogLevel::Info));
  engine.ShowSQL();
  for (const char* level : {"Read", "Write", ""}) {
    // Made anew in each round, so that the statements of one call are counted by themselves.
    const lumeris::testkit::LogCapture log;
    // Only the fourth user changes: the first round makes all the roles, the second adds an action
    // to one of them, and the third takes that user's actions away.
    commands[3].Permission = level;
    hooked.clear();
    const auto written = MUST(books->SetPermissions(ctx, 1, "a", commands));
    // There are 22 commands, so just two statements for each would already make 44.
    EXPECT_LT(log.CountLinesWith("[SQL]"), 40) << text::Join(log.Lines(), "\n");
    EXPECT_EQ(hooked.size(), commands.size());
    EXPECT_EQ(written.size(), commands.size());
    // user0 has two results. The first was read back before the later command was carried out, and
    // so still says "Read".
    EXPECT_THAT(Described(*books, {written[0], written[1], written.back()}),
                ElementsAre("user0 Read managed", "user1 Read managed", "user0 Write managed"));
  }
  // Twenty users less the one who lost his level in the last round, and the team.
  EXPECT_EQ(Listed("a").size(), 20U);
}

TEST_P(ResourcePermissionsTest, RefusesWhatDoesNotExist) {
  // Most of these calls are wrong in more than one way, so the error tells the order of the
  // checks. Here the level, which is case-sensitive, goes before the book and the user.
  EXPECT_FAILS(books->SetUserPermission(ctx, 1, {99}, "lost", "read"), ErrInvalidPermission);
  EXPECT_FAILS(books->SetUserPermission(ctx, 1, {99}, "lost", "Read"), ErrNoBook);
  EXPECT_FAILS(books->SetUserPermission(ctx, 1, {99}, "a", "Read"), user::ErrUserNotFound);
  // The team belongs to organisation 1. In another one it is unknown, and that is found out before
  // the book is looked for.
  EXPECT_FAILS(books->SetTeamPermission(ctx, 2, crew, "lost", "Read"), models::ErrTeamNotFound);
  EXPECT_FAILS(books->SetTeamPermission(ctx, 1, crew, "lost", "Read"), ErrNoBook);
  EXPECT_FAILS(books->SetBuiltInRolePermission(ctx, 1, "viewer", "lost", "Read"), accesscontrol::ErrInvalidBuiltinRole);
  EXPECT_FAILS(books->SetBuiltInRolePermission(ctx, 1, "Viewer", "lost", "Read"), ErrNoBook);
  // The service lets this name through, and the store refuses it for a single grant. In a list of
  // commands it is accepted, as SetsManyOrNone shows.
  EXPECT_FAILS(books->SetBuiltInRolePermission(ctx, 1, "Lumeris Admin", "a", "Read"), "invalid role: Lumeris Admin");
  // The resource is validated even when there is nothing to set.
  EXPECT_FAILS(books->SetPermissions(ctx, 1, "lost", {}), ErrNoBook);
  EXPECT_FAILS(books->SetPermissions(ctx, 1, "a", {{.UserID = ann, .Permission = "Read"}, {.Permission = "x"}}),
               "'' built-in role is not valid");

  // A kind with no assignments allowed, no levels, no validator and no hooks. Even the empty
  // level, which would only take something away, is refused for each kind of holder.
  const auto maps = Make({.Resource = "maps", .ResourceAttribute = "id"});
  EXPECT_FAILS(maps->SetUserPermission(ctx, 1, {ann}, "1", ""), ErrInvalidAssignment);
  EXPECT_FAILS(maps->SetTeamPermission(ctx, 1, crew, "1", ""), ErrInvalidAssignment);
  EXPECT_FAILS(maps->SetPermissions(ctx, 1, "1", {{.BuiltinRole = "Viewer"}}), ErrInvalidAssignment);
  EXPECT_THAT(MUST(maps->GetPermissions(ctx, seesAll, "1")), IsEmpty());
  // No refused call got as far as a hook, not even for ann, whose command in the mixed list was
  // valid by itself.
  EXPECT_THAT(hooked, IsEmpty());
}

TEST_P(ResourcePermissionsTest, OnlyMembersGetOntoAList) {
  const int64_t other = console.NewOrg("Other");
  const int64_t stranger = console.NewUser("stranger", "Viewer", other).ID;
  EXPECT_FAILS(books->SetUserPermission(ctx, 1, {stranger}, "a", "Read"), user::ErrUserNotFound);
  EXPECT_FAILS(books->SetPermissions(ctx, 1, "a", {{.UserID = stranger, .Permission = "Read"}}), user::ErrUserNotFound);
  // In his own organisation he is a member. What he gets there is in a role of that organisation
  // and doesn't put him on the list of organisation 1.
  EXPECT_OK(books->SetUserPermission(ctx, other, {stranger}, "a", "Read"));

  // Somebody who was on the list before may stay, until he is taken off.
  Grant(store, {.UserID = stranger}, Allow({"read"}, "books:uid:a"), accesscontrol::ManagedUserRoleName(stranger));
  EXPECT_OK(books->SetUserPermission(ctx, 1, {stranger}, "a", "Write"));
  EXPECT_THAT(Listed("a"), ElementsAre("stranger Write managed"));
  // A command without a level takes him off the list. His managed role stays, but has no row on
  // this scope any more, so the next grant is refused again.
  EXPECT_OK(books->SetPermissions(ctx, 1, "a", {{.UserID = stranger}}));
  EXPECT_THAT(Listed("a"), IsEmpty());
  EXPECT_FAILS(books->SetUserPermission(ctx, 1, {stranger}, "a", "Read"), user::ErrUserNotFound);
}

TEST_P(ResourcePermissionsTest, ListsEveryRoleThatReachesTheResource) {
  const int64_t bob = console.NewUser("bob").ID;
  // "lend" belongs to no level of books, so the listing leaves it out and the entry reads "Write".
  Grant(store, {.UserID = ann}, Allow({"read", "write", "lend"}, "books:uid:*"));
  MUST(books->SetUserPermission(ctx, 1, {ann}, "a", "Read"));
  // A role of organisation 0 counts in each organisation.
  Grant(store, {.OrgID = 0, .UserID = bob}, Allow({"read"}, "*"));
  Grant(store, {.OrgID = 2, .UserID = bob}, Allow({"write"}, "books:*"));
  // The name looks managed, but the scope is that of the shelf, so the entry is listed as
  // inherited.
  Grant(store, {.TeamID = crew}, Allow({"read"}, "shelves:uid:top"), "managed:teams:shelf");
  Grant(store, {.TeamID = crew}, Allow({"write"}, "shelves:uid:low"));
  // "write" without "read" is no level, so Viewer is listed with an empty one.
  Grant(store, {.BuiltInRole = "Viewer"}, Allow({"write"}, "books:*"));
  MUST(books->SetBuiltInRolePermission(ctx, 1, "Editor", "a", "Write"));
  // The scope has to match as a whole: a grant on "ab" says nothing about "a". The next grant is
  // on the right book but in the wrong organisation.
  MUST(books->SetBuiltInRolePermission(ctx, 1, "Admin", "ab", "Own"));
  MUST(books->SetBuiltInRolePermission(ctx, 2, "Admin", "a", "Own"));

  // ann has two entries, since her managed rows are never folded together with those of her other
  // roles.
  EXPECT_THAT(Listed("a"), ElementsAre("ann Read managed", "ann Write", "bob Read inherited", "crew Read inherited",
                                       "Editor Write managed", "Viewer "));

  // The holders with their addresses.
  const auto seenBy = [&](int64_t userID, user::PermissionSet permissions) {
    const user::SignedInUser reader{.UserID = userID, .OrgID = 1, .Permissions = {{1, permissions}}};
    Lines lines;
    for (const ResourcePermission& entry : MUST(books->GetPermissions(ctx, reader, "a"))) {
      lines.push_back(
          text::Concat(entry.UserLogin, entry.Team, entry.BuiltInRole, " ", entry.UserEmail, entry.TeamEmail));
    }
    return lines;
  };
  const user::PermissionSet bobAndCrew{{"org.users:read", {text::Format("users:id:%d", bob), "users:id:99"}},
                                       {"teams:read", {text::Format("teams:id:%d", crew)}}};
  // A reader with an empty set of permissions still sees each holder's name, only without
  // addresses.
  EXPECT_THAT(seenBy(0, {}), ElementsAre("ann ", "ann ", "bob ", "crew ", "Editor ", "Viewer "));
  // ann may not read herself here, so both of her entries are missing.
  EXPECT_THAT(seenBy(ann, bobAndCrew),
              ElementsAre("bob bob@example.org", "crew crew@example.org", "Editor ", "Viewer "));
  // bob may read himself and stays. ann is unreadable to him but is not the reader, so she is
  // listed without her address.
  EXPECT_THAT(seenBy(bob, bobAndCrew),
              ElementsAre("ann ", "ann ", "bob bob@example.org", "crew crew@example.org", "Editor ", "Viewer "));
  // No permissions at all for the organisation is an error, unlike the empty set above.
  EXPECT_FAILS(books->GetPermissions(ctx, {.OrgID = 1}, "a"), "missing permissions");
}

}  // namespace
}  // namespace lumeris::resourcepermissions
