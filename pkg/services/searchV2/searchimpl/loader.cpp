/*
 * Reads folders and dashboards from the database and hands them to a visitor one by one. It first
 * loads the lookup of the organisation's data sources, which reading the dashboards' models needs,
 * and then fetches rows in batches by ascending id. Each model is read just before its record is
 * visited, so the raw data of only one batch is held at a time.
 */
#include "pkg/services/searchV2/searchimpl/loader.h"

#include "base/tasks/clock.h"
#include "pkg/infra/log/log.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/dashboards/models.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::searchV2 {
namespace {

struct DashboardQueryResult {
  int64_t Id = 0;
  std::string Uid;
  bool IsFolder = false;
  int64_t FolderId = 0;
  std::string FolderUid;
  std::string Slug;
  std::string Title;
  std::string Data;
  Time Created;
  Time Updated;
};
DESCRIBE(DashboardQueryResult, FIELD(Id), FIELD(Uid), FIELD(IsFolder), FIELD(FolderId), FIELD(FolderUid), FIELD(Slug),
         FIELD(Title), FIELD(Data), FIELD(Created), FIELD(Updated));

class SQLDashboardLoader final : public DashboardLoader {
 public:
  SQLDashboardLoader(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock, int64_t batchSize)
      : db(db), tracer(tracer), clock(clock), batchSize(batchSize) {}

  Result<> LoadDashboards(const Context& ctx, int64_t orgID, std::string_view uid, const Visitor& visit) override {
    const auto span = tracer.Start(ctx, "sqlDashboardLoader LoadDashboards");
    span->SetAttributes("orgID", orgID);
    // Loaded once for all rows. If this fails, nothing has been visited yet.
    const dslookup::DatasourceLookup lookup = TRY(LoadLookup(span.Context(), orgID));
    if (uid.empty()) {
      const Time now = clock.Now();
      // Its record keeps row ID 0 and an empty uid, for which `ToEntity` puts the folder's fixed
      // one.
      visit({.IsFolder = true, .Created = now, .Updated = now, .Info = {.Title = "General"}});
    }
    const int64_t limit = uid.empty() ? batchSize : 1;
    // Each batch begins behind the last id read, so rows that are added or deleted meanwhile don't
    // shift the next one. With batches of 200 and 450 rows, the queries give 200, 200 and 50, and
    // the short one ends the loop. With exactly 400 rows a third, empty one does.
    for (int64_t lastID = 0;;) {
      const std::vector<DashboardQueryResult> rows = TRY(Query(span.Context(), orgID, uid, lastID, limit));
      const auto reading = tracer.Start(span.Context(), "sqlDashboardLoader readDashboard");
      reading->SetAttributes("orgID", orgID);
      reading->SetAttributes("dashboardCount", static_cast<int64_t>(rows.size()));
      for (const DashboardQueryResult& row : rows) {
        // Asked before each row, since reading the models of a whole batch can take long. A
        // cancelled load leaves with an error after part of the records were visited.
        TRY(ctx.Check());
        lastID = row.Id;
        if (uid.empty() || row.Uid == uid) {  // MySQL also finds it in another case.
          visit(Read(row, lookup));
        }
      }
      if (!uid.empty() || std::ssize(rows) < limit) {
        return {};
      }
    }
  }

 private:
  Result<dslookup::DatasourceLookup> LoadLookup(const Context& ctx, int64_t orgID) const {
    const auto span = tracer.Start(ctx, "sqlDashboardLoader LoadDatasourceLookup");
    span->SetAttributes("orgID", orgID);
    return dslookup::LoadDatasourceLookup(span.Context(), orgID, db);
  }

  Result<std::vector<DashboardQueryResult>> Query(const Context& ctx, int64_t orgID, std::string_view uid,
                                                  int64_t lastID, int64_t limit) const {
    const auto span = tracer.Start(ctx, "sqlDashboardLoader dashboardQuery");
    span->SetAttributes("orgID", orgID);
    span->SetAttributes("dashboardUID", std::string(uid));
    span->SetAttributes("lastID", lastID);
    return db.FromSession(span.Context(), [&](db::DBSession& session) {
      // The left join keeps dashboards that have no folder, or whose folder is gone. It compares
      // the organisation too, so that a folder of another one never lends its uid.
      session.Table("dashboard")
          .Select(
              "dashboard.id, dashboard.uid, dashboard.is_folder, dashboard.folder_id, folder.uid AS folder_uid, "
              "dashboard.slug, dashboard.title, dashboard.data, dashboard.created, dashboard.updated")
          .Join("LEFT", {"dashboard", "folder"}, "folder.id = dashboard.folder_id AND folder.org_id = dashboard.org_id")
          .Where("dashboard.org_id = ? AND dashboard.id > ?", orgID, lastID);
      if (!uid.empty()) {
        session.And("dashboard.uid = ?", uid);
      }
      // The order makes `lastID` a valid mark: without it, a batch could end with a high id and
      // the next would miss lower ones.
      return session.OrderBy("dashboard.id ASC").Limit(limit).Find<DashboardQueryResult>();
    });
  }

  DashboardRecord Read(const DashboardQueryResult& row, const dslookup::DatasourceLookup& lookup) const {
    extract::ReadDashboardResult summary = extract::ReadDashboard(row.Data, lookup);
    // A faulty model doesn't stop the load. The dashboard is still visited with what could be
    // read, and its title comes from the column.
    if (!summary.Outcome) {
      logger.Warn("Error indexing dashboard data", "error", summary.Outcome.Err(), "dashboardId", row.Id,
                  "dashboardSlug", row.Slug);
      summary.Info.Title = row.Title;  // In the model it stands behind the panels, where most mistakes are.
    }
    return {.ID = row.Id,
            .UID = row.Uid,
            .IsFolder = row.IsFolder,
            .FolderID = row.FolderId,
            .FolderUID = row.FolderId == 0 ? std::string(dashboards::GeneralFolderUID) : row.FolderUid,
            .Slug = row.Slug,
            .Created = row.Created,
            .Updated = row.Updated,
            .Info = std::move(summary.Info)};
  }

  db::DB& db;
  tracing::Tracer& tracer;
  const tasks::Clock& clock;
  const int64_t batchSize;
  const log::Logger logger = log::New("sqlDashboardLoader");
};

}  // namespace

std::unique_ptr<DashboardLoader> NewSQLDashboardLoader(db::DB& db, tracing::Tracer& tracer, const tasks::Clock& clock,
                                                       int64_t batchSize) {
  // With a limit of 0 even an empty batch wouldn't be shorter than the limit, and the loop would
  // never end.
  return std::make_unique<SQLDashboardLoader>(db, tracer, clock, batchSize < 1 ? 200 : batchSize);
}

}  // namespace lumeris::searchV2
