#pragma once

#include <memory>

#include "pkg/services/accesscontrol/resourcepermissions/service.h"

namespace lumeris::dashboards {
class Store;
}

namespace lumeris::serviceaccounts {
class Store;
}

/// The kinds of resource on which permissions can be granted. Each service can be made once for a route register.
namespace lumeris::ossaccesscontrol {

/// "Member" and "Admin", for users only.
Result<std::unique_ptr<accesscontrol::TeamPermissionsService>> ProvideTeamPermissions(
    const resourcepermissions::Services& services);

/// "View", "Edit" and "Admin". A dashboard inherits what is granted on its folder.
Result<std::unique_ptr<accesscontrol::DashboardPermissionsService>> ProvideDashboardPermissions(
    const resourcepermissions::Services& services, dashboards::Store& dashboards);

/// "View", "Edit" and "Admin", each also for the dashboards and alert rules in the folder.
Result<std::unique_ptr<accesscontrol::FolderPermissionsService>> ProvideFolderPermissions(
    const resourcepermissions::Services& services, dashboards::Store& dashboards);

/// "Edit" and "Admin", for users and teams.
Result<std::unique_ptr<accesscontrol::ServiceAccountPermissionsService>> ProvideServiceAccountPermissions(
    const resourcepermissions::Services& services, serviceaccounts::Store& serviceAccounts);

/// Single data sources have no permissions: every operation succeeds, and does nothing.
class DatasourcePermissionsService final : public accesscontrol::DatasourcePermissionsService {
 public:
  using ResourcePermission = accesscontrol::ResourcePermission;

  Result<std::vector<ResourcePermission>> GetPermissions(const Context&, const user::SignedInUser&,
                                                         std::string_view) override {
    return {};
  }
  Result<ResourcePermission> SetUserPermission(const Context&, int64_t, accesscontrol::User, std::string_view,
                                               std::string_view) override {
    return {};
  }
  Result<ResourcePermission> SetTeamPermission(const Context&, int64_t, int64_t, std::string_view,
                                               std::string_view) override {
    return {};
  }
  Result<ResourcePermission> SetBuiltInRolePermission(const Context&, int64_t, std::string_view, std::string_view,
                                                      std::string_view) override {
    return {};
  }
  Result<std::vector<ResourcePermission>> SetPermissions(
      const Context&, int64_t, std::string_view,
      const std::vector<accesscontrol::SetResourcePermissionCommand>&) override {
    return {};
  }
  std::string MapActions(const ResourcePermission&) const override { return ""; }
};

}  // namespace lumeris::ossaccesscontrol
