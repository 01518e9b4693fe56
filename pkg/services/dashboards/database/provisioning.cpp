#include "pkg/services/dashboards/database/dashboard_store.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/batch.h"

namespace lumeris::dashboards::database {
namespace {

struct ProvisionedDashboard {
  int64_t DashboardId = 0;
  std::string Name;  ///< Of the reader.
  int64_t OrgId = 0;
};
DESCRIBE(ProvisionedDashboard, FIELD(DashboardId), FIELD(Name), FIELD(OrgId));

}  // namespace

Result<std::optional<DashboardProvisioning>> DashboardStore::GetProvisionedDataByDashboardID(const Context& ctx,
                                                                                             int64_t dashboardID) {
  return uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session.Asc("id").Get<DashboardProvisioning>("dashboard_id = ?", dashboardID);
  });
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

Result<std::vector<ProvisionedDashboardData>> DashboardStore::GetProvisionedDashboardData(const Context& ctx,
                                                                                          int64_t orgID,
                                                                                          std::string_view name) {
  auto found = TRY(uses.DB.FromSession(ctx, [&](DBSession& session) {
    return session
        .SQL(
            "SELECT p.*, d.uid, d.title, d.folder_id, d.updated_by FROM dashboard_provisioning p "
            "INNER JOIN dashboard d ON d.id = p.dashboard_id WHERE p.name = ? AND d.org_id = ? ORDER BY p.id",
            name, orgID)
        .Find<ProvisionedDashboardData>();
  }));
  std::erase_if(found, [&](const ProvisionedDashboardData& dashboard) { return dashboard.Name != name; });
  return found;
}

Result<> DashboardStore::ChangeProvisionedFiles(const Context& ctx,
                                                const std::map<int64_t, NewProvisionedFile>& files) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    std::vector<int64_t> ids;
    for (const auto& [id, file] : files) {
      TRY(session.Exec("UPDATE dashboard_provisioning SET external_id=? WHERE id=?", file.Path, id));
      ids.push_back(id);
    }
    // The folders are read once the rows are locked: until then, another server can save dashboards into other ones.
    return sqlstore::Batch(ids, [&](const std::vector<int64_t>& batch) -> Result<> {
      session.SQL(text::Format("SELECT p.id, d.uid, d.folder_id FROM dashboard_provisioning p "
                               "INNER JOIN dashboard d ON d.id = p.dashboard_id WHERE p.id IN (%s)",
                               brelko::builder::Placeholders(batch.size())),
                  batch);
      for (const auto& row : TRY(session.Find<ProvisionedDashboardData>())) {
        if (!files.at(row.Id).Fits(row)) {
          TRY(session.Exec("UPDATE dashboard_provisioning SET check_sum='' WHERE id=?", row.Id));
        }
      }
      return {};
    });
  });
}

Result<> DashboardStore::UnprovisionDashboard(const Context& ctx, int64_t dashboardID) {
  return uses.DB.WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return session.Exec("DELETE FROM dashboard_provisioning WHERE dashboard_id = ?", dashboardID).Status();
  });
}

Result<> DashboardStore::DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                                             const std::vector<DashboardReader>& readers) {
  const auto provisioned = TRY(uses.DB.FromSession(ctx, [](DBSession& session) {
    return session
        .SQL(
            "SELECT p.dashboard_id, p.name, d.org_id FROM dashboard_provisioning p "
            "INNER JOIN dashboard d ON d.id = p.dashboard_id ORDER BY p.id")
        .Find<ProvisionedDashboard>();
  }));
  for (const ProvisionedDashboard& dashboard : provisioned) {
    bool isOrphan = true;
    bool isKept = false;
    for (const DashboardReader& reader : readers) {
      if (reader.Name == dashboard.Name) {
        isOrphan = isOrphan && reader.OrgId != 0 && reader.OrgId != dashboard.OrgId;
        isKept = isKept || reader.DisableDeletion;
      }
    }
    if (!isOrphan) {
      continue;
    }
    const Result<> done = isKept ? UnprovisionDashboard(ctx, dashboard.DashboardId)
                                 : DeleteDashboard(ctx, {.Id = dashboard.DashboardId, .KeepSharing = true});
    // The dashboard may be gone already, deleted with its folder.
    if (!done && !done.Is(ErrDashboardNotFound)) {
      return done;
    }
  }
  return {};
}

}  // namespace lumeris::dashboards::database
