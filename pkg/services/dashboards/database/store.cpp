#include "pkg/services/dashboards/database/store.h"

#include "pkg/models/alert.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::dashboards::database {
namespace {

using db::DBSession;

class DashboardStore final : public Store {
 public:
  explicit DashboardStore(db::DB& db) : db(db) {}

  Result<models::Dashboard> GetDashboard(const Context& ctx, const models::GetDashboardQuery& query) override {
    if (query.Id == 0 && query.Slug.empty() && query.Uid.empty()) {
      return ErrDashboardIdentifierMissing;
    }
    // The fields that are set are the conditions.
    models::Dashboard row{.Id = query.Id, .Uid = query.Uid, .Slug = query.Slug, .OrgId = query.OrgId};
    if (!TRY(db.FromSession(ctx, [&](DBSession& session) { return session.Get(row); }))) {
      return ErrDashboardNotFound;
    }
    // The stored model may lack these, or have others.
    row.SetId(row.Id);
    row.SetUid(row.Uid);
    return row;
  }

  Result<> DeleteACLByUser(const Context& ctx, int64_t userID) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) {
      return session.Exec("DELETE FROM dashboard_acl WHERE user_id = ?", userID).Status();
    });
  }

  Result<DashboardRef> GetDashboardUIDById(const Context&, int64_t) override { errors::Fail("not built yet"); }
  Result<std::vector<models::Dashboard>> GetDashboards(const Context&, const GetDashboardsQuery&) override {
    errors::Fail("not built yet");
  }
  Result<std::vector<DashboardTagCloudItem>> GetDashboardTags(const Context&, int64_t) override {
    errors::Fail("not built yet");
  }
  Result<std::vector<models::Dashboard>> GetDashboardsByPluginID(const Context&, int64_t, std::string_view) override {
    errors::Fail("not built yet");
  }
  Result<models::Folder> GetFolderByTitle(const Context&, int64_t, std::string_view) override {
    errors::Fail("not built yet");
  }
  Result<models::Folder> GetFolderByID(const Context&, int64_t, int64_t) override { errors::Fail("not built yet"); }
  Result<models::Folder> GetFolderByUID(const Context&, int64_t, std::string_view) override {
    errors::Fail("not built yet");
  }
  Result<bool> ValidateDashboardBeforeSave(const Context&, models::Dashboard&, bool) override {
    errors::Fail("not built yet");
  }
  Result<models::Dashboard> SaveDashboard(const Context&, const models::SaveDashboardCommand&) override {
    errors::Fail("not built yet");
  }
  Result<models::Dashboard> SaveProvisionedDashboard(const Context&, const models::SaveDashboardCommand&,
                                                     const DashboardProvisioning&) override {
    errors::Fail("not built yet");
  }
  Result<> DeleteDashboard(const Context&, const DeleteDashboardCommand&) override { errors::Fail("not built yet"); }
  Result<std::optional<DashboardProvisioning>> GetProvisionedDataByDashboardID(const Context&, int64_t) override {
    errors::Fail("not built yet");
  }
  Result<DashboardProvisioning> GetProvisionedDataByDashboardUID(const Context&, int64_t, std::string_view) override {
    errors::Fail("not built yet");
  }
  Result<std::vector<DashboardProvisioning>> GetProvisionedDashboardData(const Context&, std::string_view) override {
    errors::Fail("not built yet");
  }
  Result<> UnprovisionDashboard(const Context&, int64_t) override { errors::Fail("not built yet"); }
  Result<> DeleteOrphanedProvisionedDashboards(const Context&, const std::vector<std::string>&) override {
    errors::Fail("not built yet");
  }
  Result<> SaveAlerts(const Context&, int64_t, std::vector<models::Alert>) override { errors::Fail("not built yet"); }
  Result<std::vector<models::DashboardACLInfoDTO>> GetDashboardACLInfoList(const Context&, int64_t, int64_t) override {
    errors::Fail("not built yet");
  }
  Result<bool> HasEditPermissionInFolders(const Context&, const user::SignedInUser&) override {
    errors::Fail("not built yet");
  }
  Result<bool> HasAdminPermissionInDashboardsOrFolders(const Context&, const user::SignedInUser&) override {
    errors::Fail("not built yet");
  }
  Result<> UpdateDashboardACL(const Context&, int64_t, std::vector<models::DashboardACL>) override {
    errors::Fail("not built yet");
  }
  Result<std::vector<DashboardSearchProjection>> FindDashboards(const Context&,
                                                                const FindPersistedDashboardsQuery&) override {
    errors::Fail("not built yet");
  }

 private:
  db::DB& db;
};

}  // namespace

std::unique_ptr<Store> ProvideDashboardStore(db::DB& db) {
  return std::make_unique<DashboardStore>(db);
}

}  // namespace lumeris::dashboards::database
