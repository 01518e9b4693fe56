#pragma once

#include <vector>

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class PermissionsService; }
namespace dashboards { class DashboardService; class FolderService; }
namespace dtos { struct DashboardACLUpdateItem; }
namespace guardian { class DashboardGuardian; class Guardians; }
namespace models { struct Dashboard; struct DashboardACL; struct DashboardACLInfoDTO; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// Who may do what with a dashboard or folder. Callers read and write one form of list, whether it is kept as
/// permissions of access control or, without that, as the dashboard's own entries. What they write replaces all that
/// they can see: the entries of hidden users stay.
class DashboardPermissionsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::PermissionsService& FolderPermissions;
    accesscontrol::PermissionsService& DashboardPermissions;
    guardian::Guardians& Guardians;
    dashboards::DashboardService& Dashboards;
    dashboards::FolderService& Folders;
  };

  explicit DashboardPermissionsAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetDashboardPermissionList(models::ReqContext& c) const;
  response::Response UpdateDashboardPermissions(models::ReqContext& c) const;
  response::Response GetFolderPermissionList(models::ReqContext& c) const;
  response::Response UpdateFolderPermissions(models::ReqContext& c) const;

  /// By the route's uid, or else by its id.
  response::OrAnswer<models::Dashboard> DashboardOfPath(const models::ReqContext& c) const;

  /// The entries that the caller may see, with the addresses of pictures and pages.
  std::vector<models::DashboardACLInfoDTO> Shown(const models::ReqContext& c,
                                                 std::vector<models::DashboardACLInfoDTO> entries) const;

  /// The new list: what the request asks for, and the entries of hidden users. `message` tells of a check that failed.
  response::OrAnswer<std::vector<models::DashboardACL>> NextEntries(
      const models::ReqContext& c, guardian::DashboardGuardian& guardian, int64_t dashboardID,
      const std::vector<dtos::DashboardACLUpdateItem>& items, std::string_view message) const;

  /// Grants what the new list says, and revokes the permissions of whoever is only on the current one.
  Result<> UpdateDashboardAccessControl(const Context& ctx, int64_t orgID, std::string_view uid, bool isFolder,
                                        const std::vector<models::DashboardACL>& next,
                                        const std::vector<models::DashboardACLInfoDTO>& current) const;

  const Services services;
};

}  // namespace lumeris::api
