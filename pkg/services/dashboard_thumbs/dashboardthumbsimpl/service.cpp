/*
 * Stores preview images of dashboards, one for each combination of dashboard, panel, kind and
 * theme, and finds the dashboards that need a new one. Callers name a dashboard by uid and
 * organisation, while a thumbnail row holds its numeric id, so look-ups join the two tables.
 * Saving and changing the state first find the row's id and then write by it, within one
 * transaction. A save also resets the state, which ends a lock or a stale mark.
 */
#include "pkg/services/dashboard_thumbs/dashboardthumbsimpl/service.h"

#include "base/json/json.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/services/sqlstore/migrator/dialect.h"

namespace lumeris::dashboardthumbs {
namespace {

using db::DBSession;
using models::DashboardThumbnail;
using models::DashboardThumbnailMeta;

class BrelkoStore final : public Service {
 public:
  BrelkoStore(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  Result<DashboardThumbnail> GetThumbnail(const Context& ctx, const DashboardThumbnailMeta& meta) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      // Must be chosen before the look-up, which reads whatever columns the session has. They are
      // written in full because the joined dashboard table has an id as well.
      session.Cols("dashboard_thumbnail.id", "dashboard_thumbnail.dashboard_id", "dashboard_thumbnail.panel_id",
                   "dashboard_thumbnail.image", "dashboard_thumbnail.dashboard_version", "dashboard_thumbnail.state",
                   "dashboard_thumbnail.kind", "dashboard_thumbnail.ds_uids", "dashboard_thumbnail.mime_type",
                   "dashboard_thumbnail.theme", "dashboard_thumbnail.updated");
      return FindThumbnailByMeta<DashboardThumbnail>(session, meta);
    });
  }

  Result<int64_t> SaveThumbnail(const Context& ctx, const SaveDashboardThumbnailCommand& command) override {
    // Holds just what a new image replaces. An update leaves out unset fields, so the row keeps
    // its dashboard, panel, kind and theme.
    DashboardThumbnail saved{.DashboardVersion = command.DashboardVersion,
                             .State = models::ThumbnailStateDefault,
                             .Image = command.Image,
                             .MimeType = command.MimeType,
                             .Updated = clock.Now()};
    // An absent list leaves the text empty, and an update then keeps the stored one. An empty list
    // is something else: it is stored as "[]".
    if (command.DatasourceUIDs) {
      saved.DsUIDs = TRY(json::Marshal(*command.DatasourceUIDs));
    }
    return db.FromTransaction(ctx, [&](DBSession& session) -> Result<int64_t> {
      Result<int64_t> existing = FindIdByMeta(session, command);
      // Entered for a row that was found and for any other failure, which the TRY below returns.
      // Only "not found" goes on to the insert.
      if (!existing.Is(dashboards::ErrThumbnailNotFound)) {
        const int64_t id = TRY(std::move(existing));
        TRY(session.ID(id).Update(saved));
        return id;
      }
      // A copy, so that `saved` stays without an id if the transaction runs again; the insert
      // fills in `created.Id`.
      DashboardThumbnail created = saved;
      // The look-up above finds nothing for a missing dashboard too. This one tells the cases
      // apart and fails with `ErrDashboardNotFound`.
      created.DashboardId = TRY(FindDashboardIdByThumbMeta(session, command));
      created.PanelId = command.PanelID;
      created.Kind = command.Kind;
      created.Theme = command.Theme;
      TRY(session.Insert(created));
      return created.Id;
    });
  }

  Result<> UpdateThumbnailState(const Context& ctx, const models::ThumbnailState& state,
                                const DashboardThumbnailMeta& meta) override {
    return db.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      const int64_t id = TRY(FindIdByMeta(session, meta));
      // Only the state is set, so the image, its version and its time stay.
      return session.ID(id).Update(DashboardThumbnail{.State = state}).Status();
    });
  }

  Result<int64_t> FindThumbnailCount(const Context& ctx) override {
    return db.FromSession(ctx, [](DBSession& session) { return session.Table("dashboard_thumbnail").Count(); });
  }

  Result<std::vector<DashboardWithStaleThumbnail>> FindDashboardsWithStaleThumbnails(
      const Context& ctx, const FindDashboardsWithStaleThumbnailsCommand& command) override {
    return db.FromSession(ctx, [&](DBSession& session) {
      // Theme and kind belong to the join condition. In the WHERE part they would drop the
      // dashboards without a thumbnail, whose joined columns are NULL. For the same reason each
      // condition on the thumbnail begins with or contains "id IS NULL": comparing NULL with a
      // state is never true. A locked thumbnail is left out even if its version is behind.
      session.Table("dashboard")
          .Join("LEFT", "dashboard_thumbnail",
                "dashboard.id = dashboard_thumbnail.dashboard_id AND dashboard_thumbnail.theme = ? AND "
                "dashboard_thumbnail.kind = ?",
                command.Theme, command.Kind)
          .Cols("dashboard.id", "dashboard.uid", "dashboard.org_id", "dashboard.version", "dashboard.slug")
          .Where("dashboard.is_folder = " + session.GetDialect().BooleanStr(false))
          .And(text::Concat("dashboard_thumbnail.id IS NULL OR dashboard_thumbnail.state = ? OR "
                            "dashboard.version != dashboard_thumbnail.dashboard_version",
                            command.IncludeThumbnailsWithEmptyDsUIDs
                                ? " OR dashboard_thumbnail.ds_uids = '' OR dashboard_thumbnail.ds_uids IS NULL"
                                : ""),
               models::ThumbnailStateStale)
          .And("dashboard_thumbnail.id IS NULL OR dashboard_thumbnail.state != ?", models::ThumbnailStateLocked);
      // An uploaded image has `ManuallyUploaded` as its version, which differs from that of the
      // dashboard, so the version check above would pick it each time. This takes it out again
      // unless it was marked stale.
      if (!command.IncludeManuallyUploadedThumbnails) {
        session.And(
            "dashboard_thumbnail.id IS NULL OR dashboard_thumbnail.state = ? OR "
            "dashboard_thumbnail.dashboard_version != ?",
            models::ThumbnailStateStale, ManuallyUploaded);
      }
      return session.Find<DashboardWithStaleThumbnail>();
    });
  }

 private:
  /// Reads the columns that were chosen for the session.
  template <class Row>
  static Result<Row> FindThumbnailByMeta(brelko::Session& session, const DashboardThumbnailMeta& meta) {
    std::optional<Row> found =
        TRY(session.Table("dashboard_thumbnail")
                .Join("INNER", "dashboard", "dashboard.id = dashboard_thumbnail.dashboard_id")
                .Where("dashboard.uid = ? AND dashboard.org_id = ? AND panel_id = ? AND kind = ? AND theme = ?",
                       meta.DashboardUID, meta.OrgId, meta.PanelID, meta.Kind, meta.Theme)
                .template Get<Row>());
    // Also the answer for a dashboard that doesn't exist or belongs to another organisation, since
    // the inner join yields no row then.
    if (!found) {
      return dashboards::ErrThumbnailNotFound;
    }
    return std::move(*found);
  }

  static Result<int64_t> FindIdByMeta(DBSession& session, const DashboardThumbnailMeta& meta) {
    // With a single column chosen, the row can be read as a bare number.
    return FindThumbnailByMeta<int64_t>(session.Cols("dashboard_thumbnail.id"), meta);
  }

  static Result<int64_t> FindDashboardIdByThumbMeta(DBSession& session, const DashboardThumbnailMeta& meta) {
    // Asks the dashboard table alone, as there is no thumbnail to join yet.
    const std::optional<int64_t> id =
        TRY(session.Table("dashboard")
                .Cols("id")
                .Where("dashboard.uid = ? AND dashboard.org_id = ?", meta.DashboardUID, meta.OrgId)
                .Get<int64_t>());
    if (!id) {
      return dashboards::ErrDashboardNotFound;
    }
    return *id;
  }

  // Both are borrowed and must outlive the service.
  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Service> ProvideService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<BrelkoStore>(db, clock);
}

}  // namespace lumeris::dashboardthumbs
