#include "pkg/services/dashboardsnapshots/dashboardsnapshotsimpl/service.h"

#include "base/tasks/clock.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/secrets/secrets.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dashboardsnapshots {
namespace {

using db::DBSession;

constexpr int64_t DefaultLifetime = int64_t{50} * 365 * 24 * 60 * 60;

/// The first year that some column can't hold.
constexpr int YearWithoutColumn = 9999;

Time ExpiryOf(const Time& now, int64_t seconds) {
  const Time end = Time::FromCivil({.Year = YearWithoutColumn}, Zone::UTC());
  const bool isUsable = seconds > 0 && seconds < end.Unix() - now.Unix();
  return Time::FromUnix(now.Unix() + (isUsable ? seconds : DefaultLifetime));
}

class ServiceImpl final : public Service {
 public:
  ServiceImpl(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock, secrets::Service& secrets)
      : db(db), cfg(cfg), clock(clock), secrets(secrets) {}

  Result<DashboardSnapshot> CreateDashboardSnapshot(const Context& ctx,
                                                    const CreateDashboardSnapshotCommand& command) override {
    const std::string encrypted = TRY(secrets.Encrypt(ctx, TRY(command.Dashboard.Encode()), secrets::RootScope));
    const Time now = clock.Now();
    DashboardSnapshot snapshot{.Name = command.Name,
                               .Key = command.Key,
                               .DeleteKey = command.DeleteKey,
                               .OrgId = command.OrgId,
                               .UserId = command.UserId,
                               .External = command.External,
                               .ExternalUrl = command.ExternalUrl,
                               .ExternalDeleteUrl = command.ExternalDeleteUrl,
                               .Expires = ExpiryOf(now, command.Expires),
                               .Created = now,
                               .Updated = now,
                               .Dashboard = simplejson::New(),
                               .DashboardEncrypted = ToBytes(encrypted)};
    TRY(db.WithDbSession(ctx, [&](DBSession& session) { return session.Insert(snapshot).Status(); }));
    snapshot.Dashboard = command.Dashboard;
    return snapshot;
  }

  Result<DashboardSnapshot> GetDashboardSnapshot(const Context& ctx, const GetDashboardSnapshotQuery& query) override {
    DashboardSnapshot snapshot{.Key = query.Key, .DeleteKey = query.DeleteKey};
    const bool hasKey = !query.Key.empty() || !query.DeleteKey.empty();
    if (!hasKey || !TRY(db.FromSession(ctx, [&](DBSession& session) { return session.Get(snapshot); }))) {
      return ErrSnapshotNotFound.Errorf("dashboard snapshot not found");
    }
    if (!snapshot.DashboardEncrypted.empty()) {
      const std::string document = TRY(secrets.Decrypt(ctx, AsText(snapshot.DashboardEncrypted)));
      snapshot.Dashboard = TRY(simplejson::NewJson(document));
    }
    return snapshot;
  }

  Result<> DeleteDashboardSnapshot(const Context& ctx, std::string_view deleteKey) override {
    return db.WithDbSession(ctx, [&](DBSession& session) {
      return session.Exec("DELETE FROM dashboard_snapshot WHERE delete_key=?", deleteKey).Status();
    });
  }

  Result<std::vector<DashboardSnapshotDTO>> SearchDashboardSnapshots(const Context& ctx,
                                                                     const GetDashboardSnapshotsQuery& query) override {
    const user::SignedInUser& user = *query.SignedInUser;
    const bool seesAll = user.OrgRole == roletype::RoleAdmin;
    // Strangers have the user id of API keys. So has the browser of their pictures, which doesn't count as anonymous.
    if (!seesAll && !user.HasUniqueId()) {
      return std::vector<DashboardSnapshotDTO>();
    }
    return db.FromSession(ctx, [&](DBSession& session) {
      session.Table("dashboard_snapshot").Where("org_id = ?", user.OrgID);
      if (!seesAll) {
        session.And("user_id = ?", user.UserID);
      }
      if (!query.Name.empty()) {
        session.And("name LIKE ?", session.GetDialect().SearchPattern(query.Name));
      }
      if (query.Limit > 0) {
        session.Limit(query.Limit);
      }
      return session.Find<DashboardSnapshotDTO>();
    });
  }

  Result<int64_t> DeleteExpiredSnapshots(const Context& ctx) override {
    if (!cfg.SnapshotRemoveExpired) {
      logger.Warn("[Deprecated] The snapshot_remove_expired setting is outdated. Please remove from your config.");
      return 0;
    }
    return db.FromSession(
        ctx, [&](DBSession& session) { return session.Where("expires < ?", clock.Now()).Delete(DashboardSnapshot{}); });
  }

 private:
  db::DB& db;
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  secrets::Service& secrets;
  const log::Logger logger = log::New("dashboardsnapshot.store");
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg, const tasks::Clock& clock,
                                        secrets::Service& secrets) {
  return std::make_unique<ServiceImpl>(db, cfg, clock, secrets);
}

}  // namespace lumeris::dashboardsnapshots
