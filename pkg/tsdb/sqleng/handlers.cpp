/*
 * Routes queries to one handler per data source and removes a handler when its source is deleted.
 * `HandleDeletion` removes it at once, and `CloseLatecomers` does so again 6 seconds later,
 * because a query with the old record can have made a new one in between. `mutex` guards
 * `deletions`, which both use.
 */
#include "pkg/tsdb/sqleng/handlers.h"

#include "pkg/bus/bus.h"
#include "pkg/events/events.h"

namespace lumeris::sqleng {
namespace {

/// How long queries may still bring the record of a deleted data source: `datasources::CacheService` hands it out for 5
/// seconds, and whoever got it last has one more.
constexpr Duration OldRecordsLast = 5s + 1s;

}  // namespace

DataSourceHandlers::DataSourceHandlers(backend::datasource::InstanceFactoryFunc<DataSourceHandler> factory,
                                       bus::Bus& bus, tasks::Clock& clock)
    : instances(backend::datasource::NewInstanceManager(std::move(factory))),
      clock(clock),
      latecomers(clock, std::bind_front(&DataSourceHandlers::CloseLatecomers, this)) {
  bus.AddEventListener<events::DataSourceDeleted>(
      [this](const Context&, const events::DataSourceDeleted& event) { return HandleDeletion(event); });
}

Result<backend::QueryDataResponse> DataSourceHandlers::QueryData(const Context& ctx,
                                                                 const backend::QueryDataRequest& request) {
  // The shared pointer keeps the handler alive until this query ends, even if it is removed
  // meanwhile.
  const std::shared_ptr<const DataSourceHandler> handler = TRY(instances.Get(ctx, request.PluginContext));
  return handler->QueryData(ctx, request);
}

Result<> DataSourceHandlers::HandleDeletion(const events::DataSourceDeleted& event) {
  TRY(instances.Remove({}, event.ID));
  const std::lock_guard lock(mutex);
  // Each entry gets the same delay, so the queue is in order of time and its front is due first.
  deletions.push_back({event.ID, clock.Monotonic() + OldRecordsLast});
  // Behind an earlier entry no wake-up is needed, as `CloseLatecomers` sets the next one itself.
  if (deletions.size() == 1) {
    latecomers.WakeAt(deletions.front().Forgotten);
  }
  return {};
}

void DataSourceHandlers::CloseLatecomers(const Context& ctx) {
  std::unique_lock lock(mutex);
  while (!deletions.empty() && deletions.front().Forgotten <= clock.Monotonic()) {
    const int64_t id = deletions.front().ID;
    deletions.pop_front();
    // Deletions can be added while a handler is being removed, hence the copied ID and the fresh
    // look at the queue in each round.
    lock.unlock();
    instances.Remove(ctx, id).Ignore();
    lock.lock();
  }
  if (!deletions.empty()) {
    latecomers.WakeAt(deletions.front().Forgotten);
  }
}

}  // namespace lumeris::sqleng
