#include "pkg/services/annotations/annotationsimpl/cleanup.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "pkg/services/sqlstore/batch.h"
#include "pkg/services/sqlstore/db/db.h"
#include "pkg/setting/cfg.h"

namespace lumeris::annotations {
namespace {

using brelko::builder::Fragment;

/// The most ids that are looked for at a time. Each look passes all old annotations of other kinds again.
constexpr int64_t MaxFound = 100'000;

/// The most rows that one statement deletes: servers limit the number of its arguments.
constexpr int64_t MaxBatchSize = 10'000;

class CleanupService final : public Cleaner {
 public:
  CleanupService(db::DB& db, const tasks::Clock& clock) : db(db), clock(clock) {}

  CleanupOutcome Run(const Context& ctx, const setting::Cfg& cfg) override {
    CleanupOutcome outcome;
    // Zero switches the clean-up off.
    if (cfg.AnnotationCleanupJobBatchSize == 0) {
      return outcome;
    }
    if (const Result<> done = Clean(ctx, cfg, outcome); !done) {
      outcome.Failure = done.Err();
    }
    return outcome;
  }

 private:
  Result<> Clean(const Context& ctx, const setting::Cfg& cfg, CleanupOutcome& outcome) {
    const int64_t wanted = cfg.AnnotationCleanupJobBatchSize;
    const int64_t batchSize = wanted < 0 ? MaxBatchSize : std::min(wanted, MaxBatchSize);
    for (const auto& [kind, settings] :
         {std::pair("alert_id <> 0", &cfg.AlertingAnnotationCleanupSetting),
          {"alert_id = 0 AND dashboard_id = 0", &cfg.APIAnnotationCleanupSettings},
          {"dashboard_id <> 0 AND alert_id = 0", &cfg.DashboardAnnotationCleanupSettings}}) {
      if (settings->MaxAge > Duration::zero()) {
        const int64_t cutoff = (clock.Now() - settings->MaxAge).UnixMilli();
        // The index on "created" begins with the organisation.
        for (const int64_t orgID : TRY(Find(ctx, {"SELECT DISTINCT org_id FROM annotation"}))) {
          const std::string expired = text::Concat("SELECT id FROM annotation WHERE org_id = ? AND created < ? AND ",
                                                   kind, db.GetDialect().Limit(MaxFound));
          TRY(DeleteAll(ctx, "annotation", {expired, {orgID, cutoff}}, batchSize, outcome.Annotations));
        }
      }
      if (settings->MaxCount > 0) {
        const std::string excess = text::Concat("SELECT id FROM annotation WHERE ", kind, " ORDER BY id DESC",
                                                db.GetDialect().LimitOffset(MaxFound, settings->MaxCount));
        TRY(DeleteAll(ctx, "annotation", {excess}, batchSize, outcome.Annotations));
      }
    }
    if (outcome.Annotations == 0) {
      return {};
    }
    // With NOT EXISTS, MariaDB would copy the ids of all annotations first.
    const std::string orphaned =
        "SELECT t.id FROM annotation_tag t LEFT JOIN annotation a ON a.id = t.annotation_id WHERE a.id IS NULL" +
        db.GetDialect().Limit(MaxFound);
    return DeleteAll(ctx, "annotation_tag", {orphaned}, batchSize, outcome.Tags);
  }

  Result<std::vector<int64_t>> Find(const Context& ctx, const Fragment& query) {
    return db.FromSession(ctx,
                          [&](db::DBSession& session) { return session.SQL(query.Text, query.Args).Find<int64_t>(); });
  }

  /// Deletes the rows of `table` whose ids `query` finds, at most `MaxFound` at a time, and adds their number to
  /// `total`. MySQL locks all that a deletion reads, so the deletion doesn't search. Each batch commits on its own.
  Result<> DeleteAll(const Context& ctx, std::string_view table, const Fragment& query, int64_t batchSize,
                     int64_t& total) {
    const auto deleteBatch = [&](const std::vector<int64_t>& batch) -> Result<> {
      const std::string statement =
          text::Concat("DELETE FROM ", table, " WHERE id IN (", brelko::builder::Placeholders(batch.size()), ")");
      total +=
          TRY(db.FromSession(ctx, [&](db::DBSession& session) { return session.Exec(statement, batch); })).RowsAffected;
      return {};
    };
    std::vector<int64_t> ids;
    do {
      ids = TRY(Find(ctx, query));
      TRY(sqlstore::Batch(ids, deleteBatch, batchSize));
    } while (std::ssize(ids) == MaxFound);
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
