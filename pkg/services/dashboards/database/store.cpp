#include "pkg/services/dashboards/database/store.h"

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

 private:
  db::DB& db;
};

}  // namespace

std::unique_ptr<Store> ProvideDashboardStore(db::DB& db) {
  return std::make_unique<DashboardStore>(db);
}

}  // namespace lumeris::dashboards::database
