/*
 * Tests the user service against real databases, from deletion through sign-in to the shared
 * cache. The deletion tests give a user one row in every listed table and then check that either
 * all rows are gone or all are still there. The sign-in tests work through HTTP requests. The
 * cache tests plant or break entries, move the clock and run a second server beside the first to
 * see where an answer came from.
 */
#include "pkg/services/user/userimpl/user.h"

#include <barrier>

#include "base/tasks/group.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/both_stores.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::user {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using testkit::Answered;
using testkit::MainOrgID;

// These tables refer to the user by user_id. The table "user" itself has the column id instead and
// is counted separately.
constexpr const char* TablesByUser[] = {"star",          "org_user",          "preferences", "team_member",
                                        "user_auth",     "user_auth_token",   "quota",       "user_role",
                                        "dashboard_acl", "query_history_star"};

class UserDeletionTest : public testkit::BothStoresTest {
 protected:
  /// With a row in each of `TablesByUser`.
  int64_t NewBusyUser(const std::string& login, CreateUserCommand command = {}) {
    command.Login = login;
    command.SkipOrgSetup = true;
    const int64_t id = MUST(users.Create(ctx, command)).ID;
    for (const char* table : TablesByUser) {
      InsertRow(store, table, {{"user_id", id}});
    }
    return id;
  }

  // Gives "user" first and then the others in the order of TablesByUser. An empty result means
  // that the user is gone completely.
  std::vector<std::string> TablesWith(int64_t userID) {
    std::vector<std::string> tables;
    if (CountRows(store, "user", "id = ?", {userID}) > 0) {
      tables.emplace_back("user");
    }
    for (const char* table : TablesByUser) {
      if (CountRows(store, table, "user_id = ?", {userID}) > 0) {
        tables.emplace_back(table);
      }
    }
    return tables;
  }

  // The ten tables of the list and the table "user" make eleven.
  bool IsWhole(int64_t userID) { return TablesWith(userID).size() == std::size(TablesByUser) + 1; }

  // Renaming a table makes statements that name it fail, while its rows are kept for the way back.
  void Rename(std::string_view table, std::string_view name) {
    MUST(store.NewSession(ctx).Exec(text::Format("ALTER TABLE %s RENAME TO %s", table, name)));
  }

  Service& users = *console.Services().Users;
};
ON_BOTH_STORES(UserDeletionTest);

TEST_P(UserDeletionTest, LeavesNoneOfTheUsersRows) {
  const int64_t ann = NewBusyUser("ann");
  const int64_t bob = NewBusyUser("bob");
  const int64_t robot = NewBusyUser("robot", {.IsServiceAccount = true});
  MUST(users.Delete(ctx, {ann}));
  EXPECT_THAT(TablesWith(ann), ElementsAre());
  // One account already deleted, one service account and an id that no row has: they must be
  // indistinguishable to the caller.
  for (const int64_t nobody : {ann, robot, int64_t{0}}) {
    EXPECT_FAILS(users.Delete(ctx, {nobody}), ErrUserNotFound);
  }
  EXPECT_TRUE(IsWhole(bob));
  EXPECT_TRUE(IsWhole(robot));
}

TEST_P(UserDeletionTest, LeavesTheWholeUserWhenAnyPartOfItFails) {
  const int64_t ann = NewBusyUser("ann");
  // Each round makes another step of the deletion fail. The same user serves for all rounds,
  // because each must leave every row in place.
  for (const std::string_view table : TablesByUser) {
    Rename(table, "away");
    EXPECT_FALSE(users.Delete(ctx, {ann}).Ok()) << table;
    // The table has to be back before IsWhole counts its rows.
    Rename("away", table);
    EXPECT_TRUE(IsWhole(ann)) << table;
  }
  // With all tables in place the same call succeeds, so the failures above came from the renaming.
  MUST(users.Delete(ctx, {ann}));
}

TEST_P(UserDeletionTest, JoinsItsCallersTransaction) {
  const int64_t ann = NewBusyUser("ann");
  // The deletion itself succeeds here; only the step after it fails. The rows can come back only
  // if the deletion ran in the caller's transaction.
  const auto deleteAndFail = [&](const Context& inside) -> Result<> {
    TRY(users.Delete(inside, {ann}));
    return errors::New("changed my mind");
  };
  EXPECT_FAILS(store.InTransaction(ctx, deleteAndFail), "changed my mind");
  EXPECT_TRUE(IsWhole(ann));
  MUST(store.InTransaction(ctx, [&](const Context& inside) { return users.Delete(inside, {ann}); }));
  EXPECT_THAT(TablesWith(ann), ElementsAre());
}

TEST_P(UserDeletionTest, NeedsNoServerAdministratorForAnybodyElse) {
  const int64_t ann = NewBusyUser("ann");
  // An empty User has IsAdmin false, and Cols limits the update to that column. The server now has
  // no administrator, which must not hinder the deletion of somebody who never was one.
  MUST(store.NewSession(ctx).Cols("is_admin").Where("id = ?", console.Admin().ID).Update(User{}));
  EXPECT_OK(users.Delete(ctx, {ann}));
}

TEST_P(UserDeletionTest, OfTwoAdministratorsAtOnceOneStays) {
  int64_t survivor = NewBusyUser("first", {.IsAdmin = true});
  // Without the built-in administrator, each round starts with exactly two: the survivor of the
  // last round and a new one.
  MUST(users.Delete(ctx, {console.Admin().ID}));
  for (int round = 0; round < 8; round++) {
    const int64_t admins[] = {survivor, NewBusyUser(text::Format("admin%d", round), {.IsAdmin = true})};
    Result<> outcomes[2];
    // Holds both tasks until the other has arrived, so that the deletions overlap as far as
    // possible.
    std::barrier start(2);
    tasks::Group group(ctx);
    for (const int side : {0, 1}) {
      group.Start([&, side](const Context& taskCtx) -> Result<> {
        start.arrive_and_wait();
        // Each task writes only its own element, which needs no lock. The outcome is kept there
        // and the task reports success, since one refusal is expected and must not count as a
        // failure of the group.
        outcomes[side] = users.Delete(taskCtx, {admins[side]});
        return {};
      });
    }
    MUST(group.Wait());
    // If the first deletion succeeded, the second must have been refused, and the other way round.
    // Two successes fail at the check for ErrLastServerAdmin, and two refusals at the check before
    // it.
    const int refused = outcomes[0].Ok() ? 1 : 0;
    ASSERT_OK(outcomes[1 - refused]);
    ASSERT_FAILS(outcomes[refused], ErrLastServerAdmin);
    survivor = admins[refused];
    ASSERT_TRUE(IsWhole(survivor));
  }
}

class UsersTest : public testkit::ConsoleTest {
 protected:
  explicit UsersTest(std::string settings = "[users]\ncase_insensitive_login = true")
      : ConsoleTest(std::move(settings)) {}

  // Declared before users, which is initialised from it.
  wiring::Graph& graph = console.Services();
  Service& users = *graph.Users;
};
ON_ALL_DATABASES(UsersTest);

TEST_P(UsersTest, ALoginInOtherCaseLocksNobodyOut) {
  const int64_t bob = MUST(users.Create(ctx, {.Login = "bob"})).ID;
  // The address differs from that of the first account, so the login alone causes the conflict.
  EXPECT_FAILS(users.Create(ctx, {.Email = "other@example.org", .Login = "BOB"}), ErrUserAlreadyExists);
  EXPECT_EQ(MUST(users.GetByLogin(ctx, {"BOB"})).ID, bob);
  // An account created without an address has its login in that place.
  EXPECT_EQ(MUST(users.GetByID(ctx, {bob})).Email, "bob");
}

class SignUpTest : public UsersTest {
 protected:
  SignUpTest() : UsersTest("[users]\nallow_sign_up = true") {}
};
ON_ALL_DATABASES(SignUpTest);

// Goes through four ways to get a usable account: creation by an administrator, enabling, an
// invitation and signing up. Failed attempts from before must not count against the account
// afterwards.
TEST_P(SignUpTest, WhoGetsAnAccountSignsInHoweverOftenHeHasTriedBefore) {
  testkit::Caller admin = console.As(console.Admin());
  const int64_t gone = MUST(users.Create(ctx, {.Login = "gone", .Password = "sesame"})).ID;
  // This account exists but is disabled, so its sign-ins are refused like those of logins that do
  // not exist yet.
  MUST(users.Disable(ctx, {.UserId = gone, .IsDisabled = true}));
  ASSERT_THAT(admin.Post("/api/org/invites", R"({"loginOrEmail":"cy@example.org","role":"Viewer"})"), Answered(200));
  const std::string code = admin.Get("/api/org/invites").Json().At(0)["code"].String();

  const struct {
    const char* login;
    testkit::Caller caller;
    std::string target;
    std::string form;
  } ways[] = {
      {"nia", admin, "/api/admin/users", R"({"login":"nia","password":"sesame"})"},
      {"gone", admin, text::Format("/api/admin/users/%d/enable", gone), ""},
      {"cy@example.org", console.Stranger(), "/api/user/invite/complete",
       text::Format(R"({"inviteCode":"%s","email":"cy@example.org","password":"sesame"})", code)},
      {"dee", console.Stranger(), "/api/user/signup/step2",
       R"({"email":"dee@example.org","username":"dee","password":"sesame"})"},
  };
  for (auto [login, caller, target, form] : ways) {
    for (int failures = 0; failures < 5; ++failures) {
      EXPECT_THAT(console.Stranger().LogIn(login, "sesame"), Answered(401)) << login;
    }
    EXPECT_THAT(caller.Post(target, form), Answered(200));
    EXPECT_THAT(console.Stranger().LogIn(login, "sesame"), Answered(200)) << login;
  }
}

TEST_P(UsersTest, WithoutItsToggleTheRemoteCacheIsLeftAlone) {
  // The planted login differs from the stored one, so the answer shows its source. Finding it
  // unchanged afterwards proves that nothing was written either.
  MUST(graph.RemoteCache->Set(ctx, "signed-in-user-1-1", SignedInUser{.Login = "planted"}, 1h));
  EXPECT_EQ(MUST(users.GetSignedInUserWithCacheCtx(ctx, {.UserId = 1, .OrgId = 1})).Login, "admin");
  EXPECT_EQ(MUST(graph.RemoteCache->Get<SignedInUser>(ctx, "signed-in-user-1-1")).Login, "planted");
}

class RemotelyCachedUsersTest : public UsersTest {
 protected:
  static constexpr const char* Settings = "[feature_toggles]\nenable = userRemoteCache";

  RemotelyCachedUsersTest() : UsersTest(Settings) {}

  std::string NameIn(Service& service, const models::GetSignedInUserQuery& query) {
    return MUST(service.GetSignedInUserWithCacheCtx(ctx, query)).Name;
  }

  // Must come before byID, which takes the id from it.
  const int64_t ann = MUST(users.Create(ctx, {.Login = "ann", .Name = "Ann"})).ID;
  const models::GetSignedInUserQuery byID{.UserId = ann, .OrgId = MainOrgID};
};
ON_ALL_DATABASES(RemotelyCachedUsersTest);

TEST_P(RemotelyCachedUsersTest, ServersShareAnIdentityForFiveSeconds) {
  const testkit::Console second({.Driver = GetParam(), .Settings = Settings, .Beside = &console});
  Service& theirs = *second.Services().Users;
  // The first query fills the entry that the other server will read. The next two have a user id
  // or an organisation id of 0 in their keys.
  EXPECT_EQ(NameIn(users, byID), "Ann");
  EXPECT_EQ(NameIn(users, {.UserId = ann}), "Ann");
  EXPECT_EQ(NameIn(users, {.Login = "ann", .OrgId = MainOrgID}), "Ann");
  MUST(users.Update(ctx, {.Name = "Anne", .UserId = ann}));

  console.Clock.Advance(4s);
  // The update leaves the shared entry as it was, and after four of its five seconds it still
  // gives the old name.
  EXPECT_EQ(NameIn(theirs, byID), "Ann");
  // The key of a query without both ids does not say who was meant, or where.
  EXPECT_EQ(MUST(theirs.GetSignedInUserWithCacheCtx(ctx, {.Login = "admin", .OrgId = MainOrgID})).Login, "admin");
  // The organisation id is missing, so the remote cache is passed over and the new name is read.
  EXPECT_EQ(NameIn(theirs, {.UserId = ann}), "Anne");

  // Four and two seconds make six, which is past the lifetime of five.
  console.Clock.Advance(2s);
  EXPECT_EQ(NameIn(users, byID), "Anne");
}

TEST_P(RemotelyCachedUsersTest, AFailingCacheIsOnlyLogged) {
  const testkit::LogCapture capture;
  // Nobody has this id, so the cache misses and the store fails. The miss is logged once.
  EXPECT_FAILS(users.GetSignedInUserWithCacheCtx(ctx, {.UserId = 99, .OrgId = MainOrgID}), ErrUserNotFound);
  EXPECT_EQ(capture.Find("user not found in cache").size(), 1);

  // A text under the user's key cannot be read as a SignedInUser. This gives the first warning
  // about reading, and the store's answer then replaces the entry.
  MUST(graph.RemoteCache->Set(ctx, text::Format("signed-in-user-%d-1", ann), std::string("no user"), 1h));
  EXPECT_EQ(NameIn(users, byID), "Ann");
  // Without its table the cache fails in both directions: a second warning about reading and the
  // only one about writing.
  MUST(graph.SQLStore->NewSession(ctx).DropTable("cache_data"));
  EXPECT_EQ(NameIn(users, byID), "Ann");
  EXPECT_EQ(capture.Find("failed to get user from cache").size(), 2);
  EXPECT_EQ(capture.Find("could not cache user in remote cache").size(), 1);
}

}  // namespace
}  // namespace lumeris::user
