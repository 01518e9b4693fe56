#include "pkg/services/accesscontrol/acimpl/service.h"

#include "base/localcache/cache.h"
#include "base/text/strings.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/acimpl/stopwatch.h"
#include "pkg/services/accesscontrol/api/api.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::accesscontrol {
namespace {

constexpr Duration CacheLifetime = 10s;

/// They count only for the same teams: a user's older live connections may still have his former ones.
struct CachedPermissions {
  std::vector<int64_t> Teams;
  user::PermissionSet Permissions;
};

/// With the basic roles, because a caller whose role has just changed must not get the permissions of the old one.
Result<std::string> PermissionCacheKey(const user::SignedInUser& user) {
  return text::Format("rbac-permissions-%s-%s", TRY(user.GetCacheKey()), text::Join(GetOrgRoles(user), "-"));
}

}  // namespace

Result<user::PermissionSet> RoleService::GetUserPermissions(const Context& ctx, const user::SignedInUser& user,
                                                            Options options) {
  const Stopwatch stopwatch(services.Clock, services.Metrics.AccessPermissionsDuration);
  if (!services.Cfg.RBACPermissionCache || !user.HasUniqueId()) {
    return Assemble(ctx, user);
  }

  const std::string key = TRY(PermissionCacheKey(user));
  const user::PermissionSet* held = options.OthersThanHeld ? user.PermissionsIn(user.OrgID) : nullptr;
  auto cached = options.ReloadCache ? std::nullopt : services.Cache.Get<CachedPermissions>(key);
  if (cached && cached->Teams == user.Teams && (held == nullptr || cached->Permissions.Number > held->Number)) {
    logger.Debug("using cached permissions", "key", key);
    cached->Permissions.Number = ++lastNumber;
    return std::move(cached->Permissions);
  }
  return held != nullptr ? ReadTogether(ctx, user, key, *held) : Read(ctx, user, key);
}

Result<user::PermissionSet> RoleService::ReadTogether(const Context& ctx, const user::SignedInUser& user,
                                                      const std::string& key, const user::PermissionSet& held) {
  // Another request's reading may wait for a lock or a connection that this transaction holds.
  if (db::CarriedTransaction(ctx) != nullptr) {
    return Read(ctx, user, key);
  }
  const std::string reading = text::Format("%s %v", key, user.Teams);
  while (true) {
    user::PermissionSet permissions = TRY(readings.DoPersistently(ctx, reading, [&] { return Read(ctx, user, key); }));
    // A reading that was already under way when `held` was handed out may lack the same permissions.
    if (permissions.Number > held.Number) {
      return permissions;
    }
  }
}

Result<user::PermissionSet> RoleService::Read(const Context& ctx, const user::SignedInUser& user,
                                              const std::string& key) {
  logger.Debug("fetch permissions from store", "key", key);
  const uint64_t clearingsBefore = clearings;
  const uint64_t number = ++lastNumber;
  user::PermissionSet permissions = TRY(Assemble(ctx, user));
  permissions.Number = number;
  // What was read before a clearing may lack the very permissions that caused it, and a transaction may be rolled back.
  const std::lock_guard lock(cacheMutex);
  if (clearings == clearingsBefore && db::CarriedTransaction(ctx) == nullptr) {
    logger.Debug("cache permissions", "key", key);
    services.Cache.Set(key, CachedPermissions{user.Teams, permissions}, CacheLifetime);
  }
  return permissions;
}

Result<user::PermissionSet> RoleService::Assemble(const Context& ctx, const user::SignedInUser& user) const {
  std::vector<std::string> roles = GetOrgRoles(user);
  // Whoever is not signed in has no role, and is not cached: that must not cost a query.
  std::erase(roles, "");

  std::vector<Permission> permissions = TRY(store.GetUserPermissions(
      ctx, {.OrgID = user.OrgID, .UserID = user.UserID, .Roles = roles, .TeamIDs = user.Teams}));
  for (const std::string& name : roles) {
    if (const auto role = basicRoles.find(name); role != basicRoles.end()) {
      permissions.insert(permissions.end(), role->second.Permissions.begin(), role->second.Permissions.end());
    }
  }
  return GroupScopesByAction(permissions);
}

void RoleService::ClearUserPermissionCache(const user::SignedInUser& user) {
  if (const Result<std::string> key = PermissionCacheKey(user)) {
    const std::lock_guard lock(cacheMutex);
    ++clearings;
    services.Cache.Delete(*key);
  }
}

Result<> RoleService::DeclareFixedRoles(std::vector<RoleRegistration> declared) {
  if (IsDisabled()) {
    return {};
  }
  for (RoleRegistration& registration : declared) {
    TRY(ValidateFixedRole(registration.Role));
    TRY(ValidateBuiltInRoles(registration.Grants));
    registrations.push_back(std::move(registration));
  }
  return {};
}

Result<> RoleService::RegisterFixedRoles(const Context& /*ctx*/) {
  for (const auto& [fixed, grants] : registrations) {
    for (const std::string& name : BuiltInRolesWithParents(grants)) {
      const auto basic = basicRoles.find(name);
      if (basic == basicRoles.end()) {
        logger.Error("Unknown builtin role", "builtInRole", name);
        continue;
      }
      std::ranges::copy(fixed.Permissions, std::back_inserter(basic->second.Permissions));
    }
  }
  return {};
}

std::map<std::string, json::Value> RoleService::GetUsageStats(const Context& /*ctx*/) {
  return {{"stats.oss.accesscontrol.enabled.count", IsDisabled() ? 0 : 1}};
}

bool RoleService::IsDisabled() const {
  return accesscontrol::IsDisabled(services.Cfg);
}

Result<std::unique_ptr<RoleService>> ProvideService(const RoleService::Services& services,
                                                    routing::RouteRegister& routes) {
  auto service = std::make_unique<RoleService>(services);
  if (!service->IsDisabled()) {
    api::RegisterRoutes(routes, *service);
    TRY(DeclareFixedRoles(*service));
  }
  return service;
}

}  // namespace lumeris::accesscontrol
