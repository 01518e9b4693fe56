#include "pkg/services/annotations/annotationsimpl/cleanup.h"

#include "base/tasks/clock.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::annotations {
namespace {

// MySQL deletes from a table that it reads only through a derived one.

constexpr std::string_view DeleteExpiredSQL =
    "DELETE FROM annotation WHERE id IN (SELECT id FROM (SELECT id FROM annotation WHERE %s AND created < %d "
    "ORDER BY id DESC %s) a)";

constexpr std::string_view DeleteExcessSQL =
    "DELETE FROM annotation WHERE id IN (SELECT id FROM (SELECT id FROM annotation WHERE %s ORDER BY id DESC %s) a)";

constexpr std::string_view DeleteOrphanedTagsSQL =
    "DELETE FROM annotation_tag WHERE id IN (SELECT id FROM (SELECT id FROM annotation_tag WHERE NOT EXISTS "
    "(SELECT 1 FROM annotation a WHERE annotation_id = a.id) %s) a)";

class CleanupService final : public Cleaner {
 public:
  CleanupService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  CleanupOutcome Run(const Context& ctx, const setting::Cfg& cfg) override {
    CleanupOutcome outcome;
    if (const Result<> done = Clean(ctx, cfg, outcome); !done) {
      outcome.Failure = done.Err();
    }
    return outcome;
  }

 private:
  Result<> Clean(const Context& ctx, const setting::Cfg& cfg, CleanupOutcome& outcome) {
    const int64_t batchSize = cfg.AnnotationCleanupJobBatchSize;
    for (const auto& [kind, settings] :
         {std::pair("alert_id <> 0", &cfg.AlertingAnnotationCleanupSetting),
          {"alert_id = 0 AND dashboard_id = 0", &cfg.APIAnnotationCleanupSettings},
          {"dashboard_id <> 0 AND alert_id = 0", &cfg.DashboardAnnotationCleanupSettings}}) {
      if (settings->MaxAge > Duration::zero()) {
        const int64_t cutoff = (clock.Now() - settings->MaxAge).UnixMilli();
        TRY(ExecuteUntilDone(ctx, text::Format(DeleteExpiredSQL, kind, cutoff, db.GetDialect().Limit(batchSize)),
                             outcome.Annotations));
      }
      if (settings->MaxCount > 0) {
        const std::string beyond = db.GetDialect().LimitOffset(batchSize, settings->MaxCount);
        TRY(ExecuteUntilDone(ctx, text::Format(DeleteExcessSQL, kind, beyond), outcome.Annotations));
      }
    }
    if (outcome.Annotations == 0) {
      return {};
    }
    return ExecuteUntilDone(ctx, text::Format(DeleteOrphanedTagsSQL, db.GetDialect().Limit(batchSize)), outcome.Tags);
  }

  /// Adds the deleted rows to `total`. Each batch commits on its own, so that other writers get their turn.
  Result<> ExecuteUntilDone(const Context& ctx, const std::string& statement, int64_t& total) {
    for (int64_t deleted = 1; deleted > 0; total += deleted) {
      TRY(ctx.Check());
      deleted = TRY(db.FromSession(
          ctx, [&](db::DBSession& session) -> Result<int64_t> { return TRY(session.Exec(statement)).RowsAffected; }));
    }
    return {};
  }

  db::DB& db;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Cleaner> ProvideCleanupService(db::DB& db, const tasks::Clock& clock) {
  return std::make_unique<CleanupService>(db, clock);
}

}  // namespace lumeris::annotations
