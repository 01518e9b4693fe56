#include "pkg/services/user/userimpl/user.h"

#include <barrier>

#include "base/sql/sqlite/sqlite.h"
#include "base/tasks/group.h"
#include "pkg/infra/log/testkit/capture.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/dashboards/testkit/idle.h"
#include "pkg/services/sqlstore/testkit/rows.h"

namespace lumeris::user {
namespace {

using sqlstore::testkit::CountRows;
using sqlstore::testkit::InsertRow;
using testing::ElementsAre;
using testkit::MainOrgID;

constexpr const char* TablesByUser[] = {"star",          "org_user",          "preferences", "team_member",
                                        "user_auth",     "user_auth_token",   "quota",       "user_role",
                                        "dashboard_acl", "query_history_star"};

class Dashboards : public dashboards::testkit::IdleDashboards {
 public:
  MOCK_METHOD(Result<>, DeleteACLByUser, (const Context&, int64_t), (override));
};

class UsersTest : public testkit::ConsoleTest {
 protected:
  explicit UsersTest(std::string settings = "[users]\ncase_insensitive_login = true")
      : ConsoleTest(std::move(settings)) {}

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

  bool IsWhole(int64_t userID) { return TablesWith(userID).size() == std::size(TablesByUser) + 1; }

  std::unique_ptr<Service> With(Dashboards& dashboards) {
    return ProvideService({store, *graph.RemoteCache, *graph.Toggles, *graph.Stars, *graph.Orgs, dashboards,
                           *graph.Preferences, *graph.TeamGuardian, *graph.UserAuth, *graph.Quotas,
                           *graph.AccessService});
  }

  wiring::Graph& graph = console.Services();
  sqlstore::SQLStore& store = dynamic_cast<sqlstore::SQLStore&>(*graph.SQLStore);
  Service& users = *graph.Users;
};
ON_ALL_DATABASES(UsersTest);

TEST_P(UsersTest, ALoginInOtherCaseLocksNobodyOut) {
  const int64_t bob = MUST(users.Create(ctx, {.Login = "bob"})).ID;
  EXPECT_FAILS(users.Create(ctx, {.Email = "other@example.org", .Login = "BOB"}), ErrUserAlreadyExists);
  EXPECT_EQ(MUST(users.GetByLogin(ctx, {"BOB"})).ID, bob);
  EXPECT_EQ(MUST(users.GetByID(ctx, {bob})).Email, "bob");
}

TEST_P(UsersTest, DeletingAUserLeavesNoneOfTheUsersRows) {
  const int64_t ann = NewBusyUser("ann");
  const int64_t bob = NewBusyUser("bob");
  const int64_t robot = NewBusyUser("robot", {.IsServiceAccount = true});
  MUST(users.Delete(ctx, {ann}));
  EXPECT_THAT(TablesWith(ann), ElementsAre());
  for (const int64_t nobody : {ann, robot, int64_t{0}}) {
    EXPECT_FAILS(users.Delete(ctx, {nobody}), ErrUserNotFound);
  }
  EXPECT_TRUE(IsWhole(bob));
  EXPECT_TRUE(IsWhole(robot));
}

TEST_P(UsersTest, AFailedCleanUpStopsNoOther) {
  const int64_t ann = NewBusyUser("ann");
  Dashboards dashboards;
  EXPECT_CALL(dashboards, DeleteACLByUser(testing::_, ann)).WillOnce(testing::Return(errors::New("disk is full")));
  EXPECT_FAILS(With(dashboards)->Delete(ctx, {ann}), "disk is full");
  EXPECT_THAT(TablesWith(ann), ElementsAre("dashboard_acl"));
}

TEST_P(UsersTest, ACallerWhoHangsUpStopsNoCleanUp) {
  const int64_t ann = NewBusyUser("ann");
  const CancelScope request = ctx.WithCancel();
  Dashboards dashboards;
  EXPECT_CALL(dashboards, DeleteACLByUser(testing::_, ann)).WillOnce([&](const Context& taskCtx, int64_t userID) {
    request.Cancel();
    return graph.Dashboards->DeleteACLByUser(taskCtx, userID);
  });
  EXPECT_OK(With(dashboards)->Delete(request, {ann}));
  EXPECT_THAT(TablesWith(ann), ElementsAre());
}

TEST_P(UsersTest, ACleanUpThatFindsSQLiteBusyRunsAgain) {
  const Result<> busy =
      errors::Of(sql::sqlite::EngineError{.Code = sql::sqlite::Busy, .Message = "database is locked"});
  const int64_t ann = NewBusyUser("ann");
  const int64_t bob = NewBusyUser("bob");
  Dashboards dashboards;
  EXPECT_CALL(dashboards, DeleteACLByUser(testing::_, ann))
      .WillOnce(testing::Return(busy))
      .WillOnce(testing::Return(Result<>()));
  EXPECT_CALL(dashboards, DeleteACLByUser(testing::_, bob)).Times(6).WillRepeatedly(testing::Return(busy));
  EXPECT_OK(With(dashboards)->Delete(ctx, {ann}));
  EXPECT_FAILS(With(dashboards)->Delete(ctx, {bob}), "database is locked");
}

TEST_P(UsersTest, ADeletionJoinsItsCallersTransaction) {
  const int64_t ann = NewBusyUser("ann");
  const auto deleteAndFail = [&](const Context& inside) -> Result<> {
    TRY(users.Delete(inside, {ann}));
    return errors::New("changed my mind");
  };
  EXPECT_FAILS(store.InTransaction(ctx, deleteAndFail), "changed my mind");
  EXPECT_TRUE(IsWhole(ann));
  MUST(store.InTransaction(ctx, [&](const Context& inside) { return users.Delete(inside, {ann}); }));
  EXPECT_THAT(TablesWith(ann), ElementsAre());
}

TEST_P(UsersTest, OfTwoAdministratorsWhoAreDeletedAtOnceOneStays) {
  int64_t survivor = NewBusyUser("first", {.IsAdmin = true});
  MUST(users.Delete(ctx, {console.Admin().ID}));
  for (int round = 0; round < 8; round++) {
    const int64_t admins[] = {survivor, NewBusyUser(text::Format("admin%d", round), {.IsAdmin = true})};
    Result<> outcomes[2];
    std::barrier start(2);
    tasks::Group group(ctx);
    for (const int side : {0, 1}) {
      group.Start([&, side](const Context& taskCtx) -> Result<> {
        start.arrive_and_wait();
        outcomes[side] = users.Delete(taskCtx, {admins[side]});
        return {};
      });
    }
    MUST(group.Wait());
    const int refused = outcomes[0].Ok() ? 1 : 0;
    ASSERT_OK(outcomes[1 - refused]);
    ASSERT_FAILS(outcomes[refused], ErrLastServerAdmin);
    survivor = admins[refused];
    ASSERT_TRUE(IsWhole(survivor));
  }
}

TEST_P(UsersTest, WithoutItsToggleTheRemoteCacheIsLeftAlone) {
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

  const int64_t ann = MUST(users.Create(ctx, {.Login = "ann", .Name = "Ann"})).ID;
  const models::GetSignedInUserQuery byID{.UserId = ann, .OrgId = MainOrgID};
};
ON_ALL_DATABASES(RemotelyCachedUsersTest);

TEST_P(RemotelyCachedUsersTest, ServersShareAnIdentityForFiveSeconds) {
  const testkit::Console second({.Driver = GetParam(), .Settings = Settings, .Beside = &console});
  Service& theirs = *second.Services().Users;
  EXPECT_EQ(NameIn(users, byID), "Ann");
  EXPECT_EQ(NameIn(users, {.UserId = ann}), "Ann");
  EXPECT_EQ(NameIn(users, {.Login = "ann", .OrgId = MainOrgID}), "Ann");
  MUST(users.Update(ctx, {.Name = "Anne", .UserId = ann}));

  console.Clock.Advance(4s);
  EXPECT_EQ(NameIn(theirs, byID), "Ann");
  // The key of a query without both ids does not say who was meant, or where.
  EXPECT_EQ(MUST(theirs.GetSignedInUserWithCacheCtx(ctx, {.Login = "admin", .OrgId = MainOrgID})).Login, "admin");
  EXPECT_EQ(NameIn(theirs, {.UserId = ann}), "Anne");

  console.Clock.Advance(2s);
  EXPECT_EQ(NameIn(users, byID), "Anne");
}

TEST_P(RemotelyCachedUsersTest, AFailingCacheIsOnlyLogged) {
  const testkit::LogCapture capture;
  EXPECT_FAILS(users.GetSignedInUserWithCacheCtx(ctx, {.UserId = 99, .OrgId = MainOrgID}), ErrUserNotFound);
  EXPECT_EQ(capture.Find("user not found in cache").size(), 1);

  MUST(graph.RemoteCache->Set(ctx, text::Format("signed-in-user-%d-1", ann), std::string("no user"), 1h));
  EXPECT_EQ(NameIn(users, byID), "Ann");
  MUST(store.NewSession(ctx).DropTable("cache_data"));
  EXPECT_EQ(NameIn(users, byID), "Ann");
  EXPECT_EQ(capture.Find("failed to get user from cache").size(), 2);
  EXPECT_EQ(capture.Find("could not cache user in remote cache").size(), 1);
}

}  // namespace
}  // namespace lumeris::user
