#include "pkg/services/accesscontrol/acimpl/service.h"

#include "base/localcache/cache.h"
#include "base/testkit/expect.h"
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

class RoleServiceTest : public sqlstore::testkit::StoreTest {
 protected:
  Lines Held(const user::SignedInUser& user, Options options = {}) {
    return testkit::Listed(MUST(service.GetUserPermissions(ctx, user, options)));
  }

  const std::unique_ptr<localcache::CacheService> cache = localcache::ProvideService(around.Clock);
  prom::Registry registry;
  metrics::Catalogue metrics{registry};
  RoleService service{{around.Cfg, store, *cache, around.Clock, metrics}};
};
ON_ALL_DATABASES(RoleServiceTest);

RoleRegistration Fixed(std::string_view action, std::vector<std::string> grants) {
  return {{.Name = "fixed:" + std::string(action), .Permissions = Allow({action})}, std::move(grants)};
}

TEST_P(RoleServiceTest, FixedRolesReachTheirBasicRolesAndThoseAbove) {
  MUST(service.DeclareFixedRoles({Fixed("view", {"Viewer"}), Fixed("edit", {"Editor"}), Fixed("own", {"Admin"}),
                                  Fixed("run", {"Lumeris Admin"})}));
  EXPECT_FAILS(service.DeclareFixedRoles({{.Role = {.Name = "basic:x"}}}), ErrFixedRolePrefixMissing);
  EXPECT_FAILS(service.DeclareFixedRoles({Fixed("never", {"Viewer", "Owner"})}), "'Owner' built-in role is not valid");
  MUST(service.RegisterFixedRoles(ctx));

  EXPECT_THAT(Held({.OrgRole = RoleViewer}), ElementsAre("view"));
  EXPECT_THAT(Held({.OrgRole = RoleEditor}), ElementsAre("edit", "view"));
  EXPECT_THAT(Held({.OrgRole = RoleAdmin}), ElementsAre("edit", "own", "view"));
  EXPECT_THAT(Held({.IsZephrinAdmin = true}), ElementsAre("run"));
  EXPECT_THAT(Held({.OrgRole = RoleViewer, .IsZephrinAdmin = true}), ElementsAre("run", "view"));
  EXPECT_THAT(Held({}), IsEmpty());
}

TEST_P(RoleServiceTest, DeclaresNothingWhileDisabled) {
  EXPECT_EQ(service.GetUsageStats(ctx).at("stats.oss.accesscontrol.enabled.count"), json::Value(1));
  around.Cfg.RBACEnabled = false;
  EXPECT_EQ(service.GetUsageStats(ctx).at("stats.oss.accesscontrol.enabled.count"), json::Value(0));
  EXPECT_OK(service.DeclareFixedRoles({Fixed("view", {"Viewer"}), Fixed("never", {"Owner"})}));
  MUST(service.RegisterFixedRoles(ctx));
  EXPECT_THAT(Held({.OrgRole = RoleViewer}), IsEmpty());
}

TEST_P(RoleServiceTest, CollectsTheStoredRolesOfTheOrganisation) {
  for (const int64_t orgID : {0, 1, 2}) {
    const std::string scope = std::to_string(orgID);
    Grant(store, {.OrgID = orgID, .UserID = 7}, Allow({"user"}, scope), "mine:role");
    Grant(store, {.OrgID = orgID, .TeamID = 4}, Allow({"team"}, scope));
    Grant(store, {.OrgID = orgID, .BuiltInRole = "Viewer"}, Allow({"viewer"}, scope));
  }
  Grant(store, {.BuiltInRole = "Lumeris Admin"}, Allow({"server"}));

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

  const auto prefixed = MUST(AccessControlStore(store).GetUserPermissions(
      ctx, {.OrgID = 2, .UserID = 7, .Roles = {"Viewer"}, .RolePrefix = "mine:"}));
  EXPECT_THAT(testkit::Listed(GroupScopesByAction(prefixed)), ElementsAre("user 0", "user 2"));
}

TEST_P(RoleServiceTest, KeepsPermissionsForTenSeconds) {
  const user::SignedInUser user{.UserID = 7, .OrgID = 1, .OrgRole = RoleViewer};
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
    EXPECT_EQ(Held(user).size(), granted++) << name;
    EXPECT_EQ(Held({.OrgID = 1, .OrgRole = RoleViewer, .IsAnonymous = true}).size(), granted) << name;
    refresh();
    EXPECT_EQ(Held(user).size(), granted) << name;
  }
  EXPECT_GT(metrics.AccessPermissionsDuration.Read().Count, 0U);
}

}  // namespace
}  // namespace lumeris::accesscontrol
