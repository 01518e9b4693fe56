#pragma once

#include "pkg/models/dashboard_acl.h"
#include "pkg/services/dashboards/dashboard_service.h"

namespace lumeris::dashboards::testkit {

/// The base of a test double that implements only the calls that its test needs.
class IdleDashboards : public DashboardService {
 public:
  Result<models::SaveDashboardCommand> BuildSaveDashboardCommand(const Context&, SaveDashboardDTO&, bool,
                                                                 bool) override {
    errors::Fail("not asked for");
  }
  Result<models::Dashboard> SaveDashboard(const Context&, SaveDashboardDTO&, bool) override {
    errors::Fail("not asked for");
  }
  Result<models::Dashboard> ImportDashboard(const Context&, SaveDashboardDTO&) override {
    errors::Fail("not asked for");
  }
  Result<> DeleteDashboard(const Context&, int64_t, int64_t) override { errors::Fail("not asked for"); }
  Result<> MakeUserAdmin(const Context&, int64_t, int64_t, int64_t, bool) override { errors::Fail("not asked for"); }
  Result<models::HitList> SearchDashboards(const Context&, const FindPersistedDashboardsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context&,
                                                                const FindPersistedDashboardsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<models::Dashboard> GetDashboard(const Context&, const models::GetDashboardQuery&) override {
    errors::Fail("not asked for");
  }
  Result<DashboardRef> GetDashboardUIDById(const Context&, int64_t) override { errors::Fail("not asked for"); }
  Result<std::vector<models::Dashboard>> GetDashboards(const Context&, const GetDashboardsQuery&) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context&, int64_t) override {
    errors::Fail("not asked for");
  }
  Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context&, int64_t, int64_t) override {
    errors::Fail("not asked for");
  }
  Result<> UpdateDashboardACL(const Context&, int64_t, std::vector<models::DashboardACL>) override {
    errors::Fail("not asked for");
  }
  Result<bool> HasEditPermissionInFolders(const Context&, const user::SignedInUser&) override {
    errors::Fail("not asked for");
  }
  Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context&, const user::SignedInUser&) override {
    errors::Fail("not asked for");
  }
};

}  // namespace lumeris::dashboards::testkit
