#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"

namespace lumeris::dashboards::database {

Result<std::optional<DashboardProvisioning>> DashboardStore::GetProvisionedDataByDashboardID(const Context& ctx,
                                                                                             int64_t dashboardID) {
  return uses.DB.FromSession(
      ctx, [&](DBSession& session) { return session.Get<DashboardProvisioning>("dashboard_id = ?", dashboardID); });
}

Result<DashboardProvisioning> DashboardStore::GetProvisionedDataByDashboardUID(const Context& ctx, int64_t orgID,
                                                                               std::string_view uid) {
  return uses.DB.FromReadTransaction(ctx, [&](DBSession& session) -> Result<DashboardProvisioning> {
    const auto dashboard = TRY(session.Get<DashboardRow>("org_id = ? AND uid = ?", orgID, uid));
    if (!dashboard) {
      return ErrDashboardNotFound;
    }
    auto provisioning = TRY(session.Get<DashboardProvisioning>("dashboard_id = ?", dashboard->Id));
    if (!provisioning) {
      return ErrDashboardNotProvisioned;
    }
    return std::move(*provisioning);
  });
}

Result<std::vector<DashboardProvisioning>> DashboardStore::GetProvisionedDashboardData(const Context& ctx,
                                                                                       int64_t orgID,
                                                                                       std::string_view name) {
  auto found = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session.Where("name = ? AND dashboard_id IN (SELECT id FROM dashboard WHERE org_id = ?)", name, orgID)
        .Asc("id")
        .Find<DashboardProvisioning>();
  }));
  std::erase_if(found, [&](const DashboardProvisioning& file) { return file.Name != name; });
  return found;
}

Result<> DashboardStore::UnprovisionDashboard(const Context& ctx, int64_t dashboardID) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return session.Exec("DELETE FROM dashboard_provisioning WHERE dashboard_id = ?", dashboardID).Status();
  });
}

Result<> DashboardStore::DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                                             const std::vector<std::string>& readerNames) {
  const auto orphans = TRY(uses.DB.FromSession(
      ctx, [&](DBSession& session) { return session.NotIn("name", readerNames).Find<DashboardProvisioning>(); }));
  for (const DashboardProvisioning& orphan : orphans) {
    const Result<> deleted = DeleteDashboard(ctx, {.Id = orphan.DashboardId});
    // The folder that it was in may have taken it along.
    if (!deleted && !deleted.Err().Is(ErrDashboardNotFound)) {
      return deleted;
    }
  }
  return {};
}

}  // namespace lumeris::dashboards::database
