#include "pkg/services/store/storeimpl/entity_events.h"

#include <algorithm>

#include "base/tasks/ticker.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::store {
namespace {

using brelko::builder::Cond;
using brelko::builder::Expr;

constexpr Duration CleanupInterval = 1h;
constexpr Duration Lifetime = 24h;
/// The most ranges that are asked for one by one; it costs less to read what is between them.
constexpr size_t MaxRanges = 20;

// Needs ranges that ascend and don't overlap. The search finds the first range that ends at or
// after the id, the only one that can hold it. For {2,3} and {7,7}, id 3 finds {2,3} and is
// inside; id 5 finds {7,7}, which begins too late.
bool Contains(const std::vector<EventRange>& ranges, int64_t id) {
  const auto found = std::ranges::lower_bound(ranges, id, {}, &EventRange::Last);
  return found != ranges.end() && found->First <= id;
}

class EntityEventService final : public EntityEventsService {
 public:
  EntityEventService(db::DB& db, tasks::Clock& clock) : db(db), clock(clock) {}

  Result<std::vector<EntityEvent>> GetAllEventsAfter(const Context& ctx, int64_t id,
                                                     const std::vector<EventRange>& below) override {
    std::vector<EntityEvent> events = TRY(db.FromSession(ctx, [&](db::DBSession& session) {
      // Without this bound, SQLite reads the whole log for an "or".
      session.Where("id >= ?", below.empty() ? id + 1 : below.front().First);
      // With id 128 and the ranges {2,3} and {7,7}, the query asks for ids from 2 on that are
      // above 128, within 2 to 3, or equal to 7. With more than MaxRanges ranges only the lower
      // bound is sent.
      if (below.size() <= MaxRanges) {
        Cond wanted = Expr("id > ?", id);
        for (const EventRange& range : below) {
          wanted.OrWith(Expr("id BETWEEN ? AND ?", range.First, range.Last));
        }
        session.And(wanted);
      }
      return session.Asc("id").Find<EntityEvent>();
    }));
    // Removes what lies between the ranges when the query has read it too. After a query that
    // named each range there is nothing to remove.
    std::erase_if(events, [&](const EntityEvent& event) { return event.Id <= id && !Contains(below, event.Id); });
    return events;
  }

  Result<std::optional<EntityEvent>> GetLastEvent(const Context& ctx, Duration age) override {
    const Time before = clock.Now() - age;
    return db.FromSession(ctx, [&](db::DBSession& session) {
      // Age selects the events, but the id decides which of them is last.
      return session.Where("created < ?", before.Unix()).Desc("id").Get<EntityEvent>();
    });
  }

  Result<> Run(const Context& ctx) override {
    tasks::Ticker ticker(clock, CleanupInterval);
    // The wait comes first, so nothing is deleted until an hour after the start.
    while (ticker.Wait(ctx)) {
      // A failed clean-up doesn't end the loop; the next tick tries again.
      if (const Result<> deleted = DeleteEventsOlderThan(ctx, Lifetime); !deleted) {
        logger.Info("failed to delete old entity events", "error", deleted.Err());
      }
    }
    logger.Debug("Lumeris is shutting down - stopping entity events service");
    return {};
  }

 private:
  Result<> DeleteEventsOlderThan(const Context& ctx, Duration age) {
    const Time oldest = clock.Now() - age;
    const Result<int64_t> deleted = db.FromSession(
        ctx, [&](db::DBSession& session) { return session.Where("created < ?", oldest.Unix()).Delete(EntityEvent{}); });
    // Written after the statement has run, also when it failed; the count is then 0 and Run logs
    // the error.
    logger.Info("deleting old events", "count", deleted.Or(0), "maxCreated", oldest);
    return deleted.Status();
  }

  db::DB& db;
  tasks::Clock& clock;
  const log::Logger logger = log::New("entity-events");
};

class DummyEntityEventsService final : public EntityEventsService {
 public:
  Result<std::vector<EntityEvent>> GetAllEventsAfter(const Context&, int64_t, const std::vector<EventRange>&) override {
    return std::vector<EntityEvent>();
  }
  Result<std::optional<EntityEvent>> GetLastEvent(const Context&, Duration) override { return std::nullopt; }
  Result<> Run(const Context&) override { return {}; }
};

}  // namespace

std::unique_ptr<EntityEventsService> ProvideEntityEventsService(db::DB& db, const featuremgmt::FeatureToggles& features,
                                                                tasks::Clock& clock) {
  // Checked once, when the service is built, so a later change of the toggle has no effect on it.
  if (!features.IsEnabled(featuremgmt::FlagPanelTitleSearch)) {
    return std::make_unique<DummyEntityEventsService>();
  }
  return std::make_unique<EntityEventService>(db, clock);
}

}  // namespace lumeris::store
