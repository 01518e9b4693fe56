#include "pkg/services/dashver/dashverimpl/dashver.h"

#include <algorithm>

#include "base/text/format.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::dashver {
namespace {

using db::DBSession;

constexpr int64_t DefaultLimit = 1000;
/// Finding expired versions takes a look at all versions, so many are found at once. Deleting them locks other writers
/// out, so that goes in small steps.
constexpr int64_t MaxFound = 10'000;
constexpr size_t MaxDeleted = 100;
constexpr int64_t LeastOfFolders = 1000;

/// Goes by version numbers. Where these have gaps, some expired versions are left for the next look to find.
constexpr std::string_view ExpiredSQL =
    "SELECT id FROM dashboard_version, ("
    "SELECT dashboard_id, count(version) as count, min(version) as min FROM dashboard_version GROUP BY dashboard_id"
    ") AS vtd "
    "WHERE dashboard_version.dashboard_id=vtd.dashboard_id AND version < vtd.min + vtd.count - ? "
    "AND (version < vtd.min + vtd.count - ? OR "
    "dashboard_version.dashboard_id NOT IN (SELECT id FROM dashboard WHERE is_folder=?)) "
    "LIMIT ?";

class VersionService final : public Service {
 public:
  VersionService(db::DB& db, const setting::Cfg& cfg) : db(db), cfg(cfg) {}

  Result<DashboardVersion> Get(const Context& ctx, const GetDashboardVersionQuery& query) override {
    std::optional<DashboardVersion> found = TRY(db.FromSession(ctx, [&](DBSession& session) {
      return InOrg(session, query.DashboardID, query.OrgID)
          .Select("dashboard_version.*")
          .Get<DashboardVersion>("dashboard_version.version=?", query.Version);
    }));
    if (!found) {
      return ErrDashboardVersionNotFound;
    }
    found->Data.Set("id", found->DashboardID);
    return std::move(*found);
  }

  Result<std::vector<DashboardVersionDTO>> List(const Context& ctx, const ListDashboardVersionsQuery& query) override {
    auto found = TRY(db.FromSession(ctx, [&](DBSession& session) {
      const std::string users = sqlstore::UserTable(session);
      return InOrg(session, query.DashboardID, query.OrgID)
          .Join("LEFT", users, text::Format("dashboard_version.created_by = %s.id", users))
          .Select(
              text::Format("dashboard_version.id, dashboard_version.dashboard_id, dashboard_version.parent_version, "
                           "dashboard_version.restored_from, dashboard_version.version, dashboard_version.created, "
                           "dashboard_version.message, %s.login as created_by",
                           users))
          .OrderBy("dashboard_version.version DESC")
          .Limit(query.Limit > 0 ? query.Limit : DefaultLimit, std::max<int64_t>(query.Start, 0))
          .Find<DashboardVersionDTO>();
    }));
    if (found.empty()) {
      return ErrNoVersionsForDashboardID;
    }
    return found;
  }

  Result<int64_t> DeleteExpired(const Context& ctx) override {
    int64_t deleted = 0;
    const Result<> outcome = DeleteExpired(ctx, deleted);
    // The next call goes on with a large backlog, so the end of the time is no failure.
    if (!outcome && !outcome.Is(ErrDeadlineExceeded)) {
      return outcome.Err();
    }
    return deleted;
  }

 private:
  Result<> DeleteExpired(const Context& ctx, int64_t& deleted) {
    const int64_t keep = std::max<int64_t>(cfg.DashboardVersionsToKeep, 1);
    while (true) {
      const auto expired = TRY(db.FromSession(ctx, [&](DBSession& session) {
        return session.SQL(ExpiredSQL, keep, std::max(keep, LeastOfFolders), true, MaxFound).Find<int64_t>();
      }));
      if (expired.empty()) {
        return {};
      }
      for (size_t start = 0; start < expired.size(); start += MaxDeleted) {
        const std::vector<int64_t> step(expired.begin() + start,
                                        expired.begin() + std::min(start + MaxDeleted, expired.size()));
        deleted += TRY(db.FromTransaction(
            ctx, [&](DBSession& session) { return session.In("id", step).Delete(DashboardVersion{}); }));
      }
    }
  }

  static brelko::Session& InOrg(DBSession& session, int64_t dashboardID, int64_t orgID) {
    return session.Table("dashboard_version")
        .Join("LEFT", "dashboard", "dashboard.id = dashboard_version.dashboard_id")
        .Where("dashboard_version.dashboard_id=? AND dashboard.org_id=?", dashboardID, orgID);
  }

  db::DB& db;
  const setting::Cfg& cfg;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const setting::Cfg& cfg) {
  return std::make_unique<VersionService>(db, cfg);
}

}  // namespace lumeris::dashver
