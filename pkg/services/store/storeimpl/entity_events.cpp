#include "pkg/services/store/storeimpl/entity_events.h"

#include "base/tasks/ticker.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::store {
namespace {

constexpr Duration CleanupInterval = 1h;
constexpr Duration Lifetime = 24h;

class EntityEventService final : public EntityEventsService {
 public:
  EntityEventService(db::DB& db, tasks::Clock& clock) : db(db), clock(clock) {}

  Result<std::vector<EntityEvent>> GetAllEventsAfter(const Context& ctx, int64_t id) override {
    return db.FromSession(
        ctx, [&](db::DBSession& session) { return session.Where("id > ?", id).Asc("id").Find<EntityEvent>(); });
  }

  Result<std::optional<EntityEvent>> GetLastEvent(const Context& ctx) override {
    return db.FromSession(ctx, [&](db::DBSession& session) { return session.Desc("id").Get<EntityEvent>(); });
  }

  Result<> Run(const Context& ctx) override {
    tasks::Ticker ticker(clock, CleanupInterval);
    while (ticker.Wait(ctx)) {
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
    logger.Info("deleting old events", "count", deleted.Or(0), "maxCreated", oldest);
    return deleted.Status();
  }

  db::DB& db;
  tasks::Clock& clock;
  const log::Logger logger = log::New("entity-events");
};

class DummyEntityEventsService final : public EntityEventsService {
 public:
  Result<std::vector<EntityEvent>> GetAllEventsAfter(const Context&, int64_t) override {
    return std::vector<EntityEvent>();
  }
  Result<std::optional<EntityEvent>> GetLastEvent(const Context&) override { return std::nullopt; }
  Result<> Run(const Context&) override { return {}; }
};

}  // namespace

std::unique_ptr<EntityEventsService> ProvideEntityEventsService(db::DB& db, const featuremgmt::FeatureToggles& features,
                                                                tasks::Clock& clock) {
  if (!features.IsEnabled(featuremgmt::FlagPanelTitleSearch)) {
    return std::make_unique<DummyEntityEventsService>();
  }
  return std::make_unique<EntityEventService>(db, clock);
}

}  // namespace lumeris::store
