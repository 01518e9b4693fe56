#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "base/tasks/once.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/acimpl/store.h"
#include "pkg/services/accesscontrol/fixed_roles.h"
#include "pkg/services/accesscontrol/role_registry.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris {
namespace localcache {
class CacheService;
}
namespace metrics {
class Catalogue;
}
namespace routing {
class RouteRegister;
}
namespace tasks {
class Clock;
}
}  // namespace lumeris

namespace lumeris::accesscontrol {

/// Keeps the basic roles in memory, and reads all others from the database.
class RoleService final : public Service, public RoleRegistry {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    db::DB& DB;
    localcache::CacheService& Cache;
    const tasks::Clock& Clock;
    metrics::Catalogue& Metrics;
  };

  /// Without any fixed role.
  explicit RoleService(const Services& services) : services(services), store(services.DB) {}

  Result<user::PermissionSet> GetUserPermissions(const Context& ctx, const user::SignedInUser& user,
                                                 Options options = {}) override;
  void ClearUserPermissionCache(const user::SignedInUser& user) override;
  Result<> DeclareFixedRoles(std::vector<RoleRegistration> declared) override;
  Result<> RegisterFixedRoles(const Context& ctx) override;
  std::map<std::string, json::Value> GetUsageStats(const Context& ctx) override;
  bool IsDisabled() const override;

 private:
  /// Reads the permissions and keeps them in memory under `key`.
  Result<user::PermissionSet> Read(const Context& ctx, const user::SignedInUser& user, const std::string& key);
  /// `Read` for who lacks something in `held`: shared with those who ask at the same time.
  Result<user::PermissionSet> ReadTogether(const Context& ctx, const user::SignedInUser& user, const std::string& key,
                                           const user::PermissionSet& held);
  Result<user::PermissionSet> Assemble(const Context& ctx, const user::SignedInUser& user) const;

  const Services services;
  const AccessControlStore store;
  const log::Logger logger = log::New("accesscontrol.service");

  tasks::SingleFlight<user::PermissionSet> readings;  ///< By cache key and teams.
  std::atomic<uint64_t> lastNumber = 0;               ///< See `PermissionSet::Number`.
  std::mutex cacheMutex;
  std::atomic<uint64_t> clearings = 0;  ///< How often anybody's cached permissions were dropped.

  // Only the start-up, which is one task, changes these.
  std::vector<RoleRegistration> registrations;
  std::map<std::string, RoleDTO> basicRoles = BuildBasicRoleDefinitions();
};

/// Unless access control is disabled, also adds its route and declares its own fixed roles.
Result<std::unique_ptr<RoleService>> ProvideService(const RoleService::Services& services,
                                                    routing::RouteRegister& routes);

}  // namespace lumeris::accesscontrol
