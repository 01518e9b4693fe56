/*
 * Tests the role service against a database, with a cache that runs on a manual clock. The service
 * reads through a wrapper that can run a callback when a reading has ended but its caller does not
 * have the result yet. That lets a test place a grant, another request or a transaction at exactly
 * this point, without relying on timing. Tests grant through the plain store, so only the
 * service's own readings are counted.
 */
#include "pkg/services/accesscontrol/acimpl/service.h"

#include <latch>

#include "base/localcache/cache.h"
#include "base/tasks/group.h"
#include "base/testkit/expect.h"
#include "base/testkit/on_wait.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/testkit/roles.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris::accesscontrol {
namespace {

using roletype::RoleAdmin;
using roletype::RoleEditor;
using roletype::RoleViewer;
using testing::ElementsAre;
using testing::IsEmpty;
using testkit::Grant;
using Lines = std::vector<std::string>;

/// The store, with something that happens after the next reading and before its caller has the result.
class EventfulStore final : public db::DB {
 public:
  explicit EventfulStore(db::DB& db) : db(db) {}

  // The count rises before the reading begins. The event is taken out before it runs, so readings
  // that it causes itself do not set it off again. A failed reading returns early and leaves the
  // event in place.
  Result<> WithDbSession(const Context& ctx, const db::DBTransactionFunc& work) override {
    ++Readings;
    TRY(db.WithDbSession(ctx, work));
    if (const auto event = std::exchange(AfterReading, nullptr)) {
      event();
    }
    return {};
  }

  // From here on calls pass straight through, uncounted and without an event.
  const migrator::Dialect& GetDialect() const override { return db.GetDialect(); }
  sqlstore::session::SessionDB& GetPlainSession() override { return db.GetPlainSession(); }
  db::DBSession NewSession(const Context& ctx) override { return db.NewSession(ctx); }
  Result<> WithTransactionalDbSession(const Context& ctx, const db::DBTransactionFunc& work) override {
    return db.WithTransactionalDbSession(ctx, work);
  }
  Result<> InTransaction(const Context& ctx, const std::function<Result<>(const Context&)>& work) override {
    return db.InTransaction(ctx, work);
  }
  Result<> WithReadTransaction(const Context& ctx, const db::DBTransactionFunc& work) override {
    return db.WithReadTransaction(ctx, work);
  }

  std::function<void()> AfterReading;
  // Atomic, because requests in several tasks may read at once.
  std::atomic<int> Readings = 0;

 private:
  db::DB& db;
};

class RoleServiceTest : public sqlstore::testkit::StoreTest {
 protected:
  // Permissions as lines of action and scope, such as "team 1". The user's own set stays as it is,
  // so the same question can be repeated.
  Lines Held(const user::SignedInUser& user, Options options = {}) {
    return testkit::Listed(MUST(service.GetUserPermissions(ctx, user, options)));
  }

  // Shares the fixture's clock, so advancing that clock lets entries expire.
  const std::unique_ptr<localcache::CacheService> cache = localcache::ProvideService(around.Clock);
  prom::Registry registry;
  metrics::Catalogue metrics{registry};
  EventfulStore db{store};
  // Keeps references to the members above and must therefore be declared after them.
  RoleService service{{around.Cfg, db, *cache, around.Clock, metrics}};
};
ON_ALL_DATABASES(RoleServiceTest);

// Fixed("view", {"Viewer"}) makes the role "fixed:view", which allows "view" and is granted to
// Viewer. Without the prefix the declaration would be refused.
RoleRegistration Fixed(std::string_view action, std::vector<std::string> grants) {
  return {{.Name = "fixed:" + std::string(action), .Permissions = Allow({action})}, std::move(grants)};
}

TEST_P(RoleServiceTest, FixedRolesReachTheirBasicRolesAndThoseAbove) {
  MUST(service.DeclareFixedRoles({Fixed("view", {"Viewer"}), Fixed("edit", {"Editor"}), Fixed("own", {"Admin"}),
                                  Fixed("run", {"Lumeris Admin"})}));
  // Both refused declarations come before the registration, so the lists below also show that they
  // left nothing behind. "never" names the valid Viewer too, yet a Viewer does not get it: the
  // grants are checked before the role is stored.
  EXPECT_FAILS(service.DeclareFixedRoles({{.Role = {.Name = "basic:x"}}}), ErrFixedRolePrefixMissing);
  EXPECT_FAILS(service.DeclareFixedRoles({Fixed("never", {"Viewer", "Owner"})}), "'Owner' built-in role is not valid");
  // Until this call the declared roles are merely collected. It copies their permissions into the
  // basic roles.
  MUST(service.RegisterFixedRoles(ctx));

  EXPECT_THAT(Held({.OrgRole = RoleViewer}), ElementsAre("view"));
  EXPECT_THAT(Held({.OrgRole = RoleEditor}), ElementsAre("edit", "view"));
  EXPECT_THAT(Held({.OrgRole = RoleAdmin}), ElementsAre("edit", "own", "view"));
  // The server administrator stands outside the ladder of organisation roles: alone he gets "run",
  // but not "view".
  EXPECT_THAT(Held({.IsZephrinAdmin = true}), ElementsAre("run"));
  EXPECT_THAT(Held({.OrgRole = RoleViewer, .IsZephrinAdmin = true}), ElementsAre("run", "view"));
  EXPECT_THAT(Held({}), IsEmpty());
}

TEST_P(RoleServiceTest, DeclaresNothingWhileDisabled) {
  EXPECT_EQ(service.GetUsageStats(ctx).at("stats.oss.accesscontrol.enabled.count"), json::Value(1));
  around.Cfg.RBACEnabled = false;
  EXPECT_EQ(service.GetUsageStats(ctx).at("stats.oss.accesscontrol.enabled.count"), json::Value(0));
  // Returns before any validation, so even the unknown role Owner raises no error.
  EXPECT_OK(service.DeclareFixedRoles({Fixed("view", {"Viewer"}), Fixed("never", {"Owner"})}));
  MUST(service.RegisterFixedRoles(ctx));
  EXPECT_THAT(Held({.OrgRole = RoleViewer}), IsEmpty());
}

TEST_P(RoleServiceTest, CollectsTheStoredRolesOfTheOrganisation) {
  // The scope is the number of the organisation, so each line in the results tells which
  // assignment it came from.
  for (const int64_t orgID : {0, 1, 2}) {
    const std::string scope = std::to_string(orgID);
    Grant(store, {.OrgID = orgID, .UserID = 7}, Allow({"user"}, scope), "mine:role");
    Grant(store, {.OrgID = orgID, .TeamID = 4}, Allow({"team"}, scope));
    Grant(store, {.OrgID = orgID, .BuiltInRole = "Viewer"}, Allow({"viewer"}, scope));
  }
  Grant(store, {.BuiltInRole = "Lumeris Admin"}, Allow({"server"}));

  // "team 0" is absent because team assignments count only in their own organisation. The Editor
  // lacks the Viewer's stored permissions: stored basic roles are not inherited, unlike the grants
  // of fixed roles. The API key 7 does not receive what user 7 holds.
  const std::pair<user::SignedInUser, Lines> cases[] = {
      {{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer, .Teams = {3, 4}},
       {"team 1", "user 0", "user 1", "viewer 0", "viewer 1"}},
      {{.UserID = 7, .OrgID = 1, .OrgRole = RoleEditor, .Teams = {3, 4}}, {"team 1", "user 0", "user 1"}},
      {{.UserID = 7, .OrgID = 3, .OrgRole = RoleEditor, .Teams = {4}}, {"user 0"}},
      {{.UserID = 8, .OrgID = 1, .OrgRole = RoleAdmin, .IsZephrinAdmin = true}, {"server"}},
      {{.OrgID = 1, .OrgRole = RoleViewer, .ApiKeyID = 7}, {"viewer 0", "viewer 1"}},
  };
  for (const auto& [user, expected] : cases) {
    EXPECT_EQ(Held(user), expected) << MUST(user.GetCacheKey());
  }

  // The Viewer's role is asked for as well, but its name lacks the prefix, so only the user's own
  // assignments remain.
  const auto prefixed = MUST(AccessControlStore(store).GetUserPermissions(
      ctx, {.OrgID = 2, .UserID = 7, .Roles = {"Viewer"}, .RolePrefix = "mine:"}));
  EXPECT_THAT(testkit::Listed(GroupScopesByAction(prefixed)), ElementsAre("user 0", "user 2"));
}

TEST_P(RoleServiceTest, KeepsPermissionsForTenSeconds) {
  const user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
  // Each entry makes a new grant visible in its own way. The setting must come last, since it
  // turns the cache off for good.
  const std::pair<const char*, std::function<void()>> refreshers[] = {
      {"time", [&] { around.Clock.Advance(2s); }},
      {"clearing", [&] { service.ClearUserPermissionCache(user); }},
      {"reloading", [&] { Held(user, {.ReloadCache = true}); }},
      {"the setting", [&] { around.Cfg.RBACPermissionCache = false; }},
  };
  size_t granted = 0;
  EXPECT_THAT(Held(user), IsEmpty());
  for (const auto& [name, refresh] : refreshers) {
    Grant(store, {.BuiltInRole = "Viewer"}, Allow({name}));
    around.Clock.Advance(9s);
    // Nine seconds after the last caching the old count still holds; then `granted` rises to
    // include the new grant. In the first round this expects 0 and the next lines expect 1. Two
    // more seconds make 11, past the lifetime of 10.
    EXPECT_EQ(Held(user).size(), granted++) << name;
    // An anonymous user is not cached and sees the grant at once.
    EXPECT_EQ(Held({.OrgID = 1, .OrgRole = RoleViewer, .IsAnonymous = true}).size(), granted) << name;
    refresh();
    EXPECT_EQ(Held(user).size(), granted) << name;
  }
  EXPECT_GT(metrics.AccessPermissionsDuration.Read().Count, 0U);
}

TEST_P(RoleServiceTest, WhoLacksAPermissionGetsWhatWasReadAfterHisOwn) {
  user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
  // Stores the answer as what the user holds, with its Number, against which later readings are
  // compared.
  const auto take = [&](Options options = {}) {
    user.Permissions[1] = MUST(service.GetUserPermissions(ctx, user, options));
    return testkit::Listed(user.Permissions[1]);
  };
  EXPECT_THAT(take(), IsEmpty());
  Grant(store, {.UserID = 7}, Allow({"a"}));
  EXPECT_THAT(take(), IsEmpty());
  // Several questions of one request share a reading.
  EXPECT_THAT(Held(user, {.OthersThanHeld = true}), ElementsAre("a"));
  EXPECT_THAT(Held(user, {.OthersThanHeld = true}), ElementsAre("a"));
  // The first reading got number 1, and the repeated `take` was numbered 2. The cached 1 is not
  // above 2, so a second reading got 3, and that one, once cached, also answered the next
  // question.
  EXPECT_EQ(db.Readings, 2);

  // Another request has begun to read before the permission was given, and ends afterwards.
  db.AfterReading = [&] {
    Grant(store, {.UserID = 7}, Allow({"b"}));
    EXPECT_THAT(take(), ElementsAre("a"));
  };
  EXPECT_THAT(Held(user, {.ReloadCache = true}), ElementsAre("a"));
  // The reloading was numbered 5 when it began, and the `take` during it 6. Although cached later,
  // 5 is not above 6, so a new reading finds "b". Numbering at the end of a reading would hide the
  // grant.
  EXPECT_THAT(take({.OthersThanHeld = true}), ElementsAre("a", "b"));
}

TEST_P(RoleServiceTest, SimultaneousRefusalsShareAReadingUnlessItBeganTooEarly) {
  user::SignedInUser early{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
  early.Permissions[1] = MUST(service.GetUserPermissions(ctx, early));
  user::SignedInUser late = early;
  // One count for each of the four requests started below.
  std::latch allWaitOrEnd(4);
  tasks::Group others;
  const auto ask = [&](const user::SignedInUser& user, const Lines& expected) {
    // `expected` is copied because the caller's temporary is gone before the task ends. The users
    // are captured by reference and outlive the tasks, which are awaited below.
    others.Start([&, expected](const Context& asking) -> Result<> {
      // `late` waits twice, but may count only once.
      std::once_flag once;
      const auto count = [&] { std::call_once(once, [&] { allWaitOrEnd.count_down(); }); };
      const lumeris::testkit::OnWait onWait(count);
      const auto read = service.GetUserPermissions(asking, user, {.OthersThanHeld = true});
      // Also counts a request that ended without waiting, so that a wrong result fails the test
      // instead of blocking it.
      count();
      EXPECT_EQ(testkit::Listed(TRY(read)), expected);
      return {};
    });
  };
  db.AfterReading = [&] {
    Grant(store, {.UserID = 7}, Allow({"a"}));
    // Comes from the cache, still empty, but is numbered after the reading in progress. That
    // reading therefore satisfies `early` and not `late`.
    late.Permissions[1] = MUST(service.GetUserPermissions(ctx, late));
    ask(early, {});
    ask(early, {});
    ask(early, {});
    ask(late, {"a"});
    allWaitOrEnd.wait();
  };
  EXPECT_THAT(Held(early, {.OthersThanHeld = true}), IsEmpty());
  EXPECT_OK(others.Wait());
  // The first one, the one shared by all who hold `early`, and the one that `late` needs after it.
  EXPECT_EQ(db.Readings, 3);
}

TEST_P(RoleServiceTest, ATransactionDoesNotWaitForTheReadingOfAnotherRequest) {
  user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
  user.Permissions[1] = MUST(service.GetUserPermissions(ctx, user));
  const auto ask = [&](const Context& asking) {
    return service.GetUserPermissions(asking, user, {.OthersThanHeld = true}).Status();
  };
  // The outer reading cannot end before this event does. If the transaction joined it, both would
  // wait for ever.
  db.AfterReading = [&] {
    EXPECT_OK(store.InTransaction(ctx, [&](const Context& transaction) -> Result<> {
      const CancelScope patience = transaction.WithCancel();
      // Turns such a wait into a cancelled request, so the test fails instead of hanging. Waits
      // after its own reading has begun, for instance for the database, are allowed.
      const lumeris::testkit::OnWait giveUp([&] {
        if (db.Readings == 2) {  // Its own reading has not begun.
          patience.Cancel();
        }
      });
      return ask(patience);
    }));
  };
  EXPECT_OK(ask(ctx));
}

TEST_P(RoleServiceTest, NobodyElseSeesWhatATransactionMayTakeBack) {
  Grant(store, {.UserID = 7}, Allow({"a"}));
  user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
  user.Permissions[1] = MUST(service.GetUserPermissions(ctx, user));
  const auto changeAndFail = [&](const Context& transaction) -> Result<> {
    TRY(db::CarriedTransaction(transaction)->Exec("UPDATE permission SET action = 'b'"));
    // The option passes over the cached "a", so the transaction sees its own change.
    const auto seen = TRY(service.GetUserPermissions(transaction, user, {.OthersThanHeld = true}));
    EXPECT_THAT(testkit::Listed(seen), ElementsAre("b"));
    return ErrCanceled;
  };
  EXPECT_FAILS(store.InTransaction(ctx, changeAndFail), ErrCanceled);
  // Answered from the cache. Had the reading inside the transaction been cached, "b" would appear
  // here although it was rolled back.
  EXPECT_THAT(Held(user), ElementsAre("a"));
}

}  // namespace
}  // namespace lumeris::accesscontrol
