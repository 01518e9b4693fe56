/*
 * Two background tasks look after one read-only index per organisation: RunBuilds loads whole
 * organisations, and RunUpdates applies what the event log has gained since. Callers leave a
 * request in a field guarded by `mutex`, wake the task and, where they need the result, wait for
 * its signal. `applied` ties the tasks together: a build remembers it before loading, and Replace
 * puts it back if events were applied meanwhile, so that the new index gets them too. Neither task
 * does anything until Start has published its state. Where both locks are needed, `changing` is
 * taken before `mutex`.
 */
#include "pkg/services/searchV2/searchimpl/search_index.h"

#include <algorithm>

#include "base/os/environment.h"
#include "base/tasks/group.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/request_counters.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/searchV2/searchimpl/loader.h"
#include "pkg/services/searchV2/searchimpl/org_index.h"
#include "pkg/services/searchV2/searchimpl/resource_reports.h"
#include "pkg/services/searchV2/searchimpl/usage.h"
#include "pkg/services/store/entity_events.h"
#include "pkg/setting/services.h"

namespace lumeris::searchV2 {
namespace {

// Bounds the loading of one organisation, but not the wait for `changing` afterwards, which runs
// on the caller's context.
constexpr Duration LoadingLimit = 60s;
/// How long an event may take from its id to its commit.
constexpr Duration LongestTransaction = 10min;
/// Events of this age are committed, also by the clocks of other servers.
constexpr Duration SettledAge = 1h;
/// Whose panels the metrics count.
constexpr int64_t CountedOrgID = 1;

// A non-empty value is enough, so ZQ_SEARCH_DEBUG=0 turns it on too.
bool IsDebugging() {
  return !os::GetEnv("ZQ_SEARCH_DEBUG").empty();
}

}  // namespace

// Members are destroyed in reverse order, so the subscription and both sleepers go before the
// indexes, locks and signal that their callbacks use.
SearchIndex::SearchIndex(const Services& services)
    : services(services),
      builds(services.Clock, [this](const Context& ctx) { RunBuilds(ctx); }),
      updates(services.Clock, [this](const Context& ctx) { RunUpdates(ctx); }) {}

// Both tasks return at once while `initialOrgs` is unset, so requests made before Start stay
// queued until the wake-ups at its end. If reading the log fails, nothing has been published and
// the tasks stay idle.
Result<> SearchIndex::Start(const Context& ctx, std::vector<int64_t> orgIDs) {
  const setting::SearchSettings& settings = services.Settings;
  logger.Info("Initializing SearchV2", "dashboardLoadingBatchSize", settings.DashboardLoadingBatchSize,
              "fullReindexInterval", settings.FullReindexInterval, "indexUpdateInterval", settings.IndexUpdateInterval);
  // Read before anything is loaded: what happens meanwhile is then applied afterwards.
  const std::optional<store::EntityEvent> settled = TRY(services.Events.GetLastEvent(ctx, SettledAge));
  // Ids up to the settled event count as applied. Later ones are added singly, so that gaps
  // between them are known: with 7 settled and 8 and 10 in the log, 9 may still be committed and
  // is asked for again.
  AppliedEvents present(settled ? settled->Id : 0);
  for (const store::EntityEvent& event : TRY(services.Events.GetAllEventsAfter(ctx, present.Last(), {}))) {
    present.Add(event.Id, services.Clock.Monotonic());
  }
  {
    const std::lock_guard lock(mutex);
    applied = std::move(present);
    initialOrgs = std::move(orgIDs);
  }
  // No request is served after this, so `ended` releases those who wait in Await.
  ending = ctx.OnDone([this] {
    builds.Cancel();
    updates.Cancel();
    ended.Set();
  });
  builds.Wake();
  updates.Wake();
  return {};
}

// Until the initial pass is over the answer is the same for all organisations, even for one whose
// index exists already.
IsSearchReadyResponse SearchIndex::IsInitialized(int64_t orgID) {
  {
    const std::lock_guard lock(mutex);
    if (!initialIndexingComplete) {
      return {.IsReady = false, .Reason = "initial-indexing-ongoing"};
    }
    if (indexes.contains(orgID)) {
      return {.IsReady = true};
    }
  }
  // Outside the lock above, because RequestBuild takes the same mutex.
  RequestBuild(orgID);
  return {.IsReady = false, .Reason = "org-indexing-ongoing"};
}

// Returns at once if there is an index, even while a rebuild is about to replace it. Otherwise the
// outcome is that of the shared build, so a failed load reaches those who waited for it.
Result<> SearchIndex::AwaitOrgIndex(const Context& ctx, int64_t orgID) {
  if (GetOrgIndex(orgID) != nullptr) {
    return {};
  }
  const std::shared_ptr<Build> build = RequestBuild(orgID);
  TRY(Await(ctx, build->Done));
  return build->Outcome;
}

Result<std::shared_ptr<const OrgIndex>> SearchIndex::Sync(const Context& ctx, int64_t orgID) {
  const auto own = std::make_shared<Synchronisation>();
  own->OrgID = orgID;
  {
    const std::lock_guard lock(mutex);
    // Queued before the task is woken, and RunUpdates empties the queue before it reads the log.
    // What was logged before the call is therefore within reach of the run that answers it.
    synchronisations.push_back(own);
  }
  updates.Wake();
  TRY(Await(ctx, own->Done));
  return own->Index;
}

void SearchIndex::TriggerReIndex() {
  {
    const std::lock_guard lock(mutex);
    isReIndexRequested = true;
  }
  builds.Wake();
}

std::shared_ptr<const OrgIndex> SearchIndex::GetOrgIndex(int64_t orgID) const {
  const std::lock_guard lock(mutex);
  const auto found = indexes.find(orgID);
  return found == indexes.end() ? nullptr : found->second;
}

// Joins a build that hasn't been picked up yet, or registers a new one. RunBuilds empties the map
// when it picks builds up, so a request made during a build gets its own entry and is answered by
// a later pass.
std::shared_ptr<SearchIndex::Build> SearchIndex::RequestBuild(int64_t orgID) {
  std::shared_ptr<Build> build;
  {
    const std::lock_guard lock(mutex);
    std::shared_ptr<Build>& requested = requestedBuilds[orgID];
    if (requested == nullptr) {
      requested = std::make_shared<Build>();
    }
    build = requested;
  }
  builds.Wake();
  return build;
}

// The caller's context can fail the wait by itself. Otherwise the signal that is ready decides,
// and `ended` becomes ErrCanceled.
Result<> SearchIndex::Await(const Context& ctx, const tasks::Signal& done) const {
  const tasks::Source* ready = TRY(tasks::WaitForAny(ctx, {&done, &ended}));
  return ready == &done ? Result<>() : ErrCanceled;
}

// The call count is the one at this moment, so the logger has to be made after the work that it
// reports on.
log::Logger SearchIndex::WithCtxData(const Context& ctx) const {
  log::Logger extended = logger;
  if (const std::string traceID = tracing::TraceIDFromContext(ctx, false); !traceID.empty()) {
    extended = extended.WithSuffix("traceID", traceID);
  }
  if (services.Features.IsEnabled(featuremgmt::FlagDatabaseMetrics)) {
    extended = extended.WithSuffix("db_call_count", log::TotalDBCallCount(ctx));
  }
  return extended;
}

// One pass makes the initial indexes, then the requested ones, then all of them anew if that was
// asked for or is due. The requests are taken out under the lock first, and the slow work runs
// without it.
void SearchIndex::RunBuilds(const Context& ctx) {
  std::map<int64_t, std::shared_ptr<Build>> requested;
  std::vector<int64_t> initial;
  bool isFirst = false;
  bool isFull = false;
  {
    const std::lock_guard lock(mutex);
    if (!initialOrgs) {
      return;
    }
    // The swap empties the list but leaves the optional set, which then still tells that Start has
    // run.
    initial.swap(*initialOrgs);
    isFirst = !initialIndexingComplete;
    requested.swap(requestedBuilds);
    isFull = std::exchange(isReIndexRequested, false);
  }
  if (isFirst) {
    BuildInitialIndexes(ctx, initial);
    const std::lock_guard lock(mutex);
    // Set even if an organisation failed; IsInitialized then requests that one's build singly. It
    // comes before the requested builds, so whoever waited for one of them finds the initial pass
    // complete.
    initialIndexingComplete = true;
  }
  for (const auto& [orgID, build] : requested) {
    BuildRequested(ctx, orgID, *build);
  }
  if (isFull) {
    logger.Info("Full re-indexing due to external signal");
  }
  isFull = isFull || services.Clock.Monotonic() >= nextFullReIndex;
  if (isFull) {
    ReIndexFromScratch(ctx);
  }
  // The interval counts from the end of the work, and requested builds restart it as well: with 5
  // minutes, one that ends in minute 4 moves the next full re-indexing to minute 9.
  if (isFirst || isFull || !requested.empty()) {
    // Saturates, so that a very long interval can't overflow.
    nextFullReIndex = tasks::SaturatingAdd(services.Clock.Monotonic(), services.Settings.FullReindexInterval);
  }
  builds.WakeAt(nextFullReIndex);
}

void SearchIndex::BuildInitialIndexes(const Context& ctx, const std::vector<int64_t>& orgIDs) {
  const auto span = services.Tracer.Start(ctx, "searchV2 initialSetup");
  const Instant start = services.Clock.Monotonic();
  logger.Info("Start building in-memory indexes");
  for (const int64_t orgID : orgIDs) {
    // A failure is logged and the next organisation is tried. Once the context is done, failures
    // are expected and stay silent.
    if (const Result<> built = BuildInitialIndex(span.Context(), orgID); !built && !ctx.IsDone()) {
      logger.Error("can't build initial dashboard search index for org", "orgId", orgID, "error", built.Err());
    }
  }
  logger.Info("Finish building in-memory indexes", "elapsed", services.Clock.Since(start));
}

Result<> SearchIndex::BuildInitialIndex(const Context& ctx, int64_t orgID) {
  const Instant start = services.Clock.Monotonic();
  tasks::Group sampling(ctx);
  if (IsDebugging()) {
    sampling.Start([](const Context& limited) -> Result<> {
      DebugResourceUsage(limited, 200ms);
      return {};
    });
  }
  const int64_t count = TRY(BuildOrgIndex(ctx, orgID));
  logger.Info("Indexing for org finished", "orgIndexElapsed", services.Clock.Since(start), "orgId", orgID,
              "numDashboards", count);
  if (IsDebugging()) {
    // There is an index to dereference: the build has just stored it, and entries of the map are
    // replaced but not removed.
    logger.Warn("Size of index disk backup", "size", FormatBytes(GetOrgIndex(orgID)->MemorySize()));
  }
  return {};
}

// The index may exist by now, for instance from the initial pass; then nothing is loaded and the
// outcome stays the default success. The outcome is written before the signal is set, because
// waiters read it without a lock.
void SearchIndex::BuildRequested(const Context& ctx, int64_t orgID, Build& build) {
  if (GetOrgIndex(orgID) == nullptr) {
    const auto span = services.Tracer.Start(ctx, "searchV2 build signal");
    build.Outcome = BuildOrgIndex(span.Context(), orgID).Status();
    if (build.Outcome) {
      logger.Debug("Successfully built org index", "orgId", orgID);
    } else if (!ctx.IsDone()) {
      logger.Error("Failed to build org index", "orgId", orgID, "error", build.Outcome.Err());
    }
  }
  build.Done.Set();
}

void SearchIndex::ReIndexFromScratch(const Context& ctx) {
  const auto span = services.Tracer.Start(ctx, "searchV2 full reindex timer");
  const Context counted = log::InitCounter(span.Context());
  WithCtxData(counted).Info("Start re-indexing");
  const Instant start = services.Clock.Monotonic();
  // Comes before the builds, since each of them remembers `applied` as it is when its loading
  // starts.
  if (const Result<> followed = FollowRestoredLog(counted); !followed && !ctx.IsDone()) {
    logger.Error("can't load events", "error", followed.Err());
  }
  // The ids are copied because BuildOrgIndex locks `mutex` itself and changes the map.
  // Organisations without an index are left out, and one whose rebuild fails keeps its former
  // index.
  std::vector<int64_t> orgIDs;
  {
    const std::lock_guard lock(mutex);
    for (const auto& [orgID, index] : indexes) {
      orgIDs.push_back(orgID);
    }
  }
  for (const int64_t orgID : orgIDs) {
    if (const Result<int64_t> built = BuildOrgIndex(counted, orgID); !built && !ctx.IsDone()) {
      logger.Error("Error re-indexing dashboards for organization", "orgId", orgID, "error", built.Err());
    }
  }
  WithCtxData(counted).Info("Full re-indexing finished", "fullReIndexElapsed", services.Clock.Since(start));
}

Result<> SearchIndex::FollowRestoredLog(const Context& ctx) {
  const auto held = TRY(changing.Lock(ctx));
  // Of all events, also those from a clock that is ahead.
  const std::optional<store::EntityEvent> last = TRY(services.Events.GetLastEvent(ctx, -SettledAge));
  const int64_t id = last ? last->Id : 0;
  const std::lock_guard lock(mutex);
  // With 40 applied and a log that now ends at 25, following restarts at 25. Otherwise new events
  // with the ids 26 to 40 would pass for applied and be skipped.
  if (id < applied.Last()) {
    applied = AppliedEvents(id);
  }
  return {};
}

// Loads without holding `changing`, so that the former index goes on getting events meanwhile. An
// error leaves that index in place.
Result<int64_t> SearchIndex::BuildOrgIndex(const Context& ctx, int64_t orgID) {
  TRY(ctx.Check());
  const auto span = services.Tracer.Start(ctx, "searchV2 buildOrgIndex");
  span->SetAttributes("org_id", orgID);
  const CancelScope limited = log::InitCounter(span.Context()).WithTimeout(LoadingLimit);
  const Instant start = services.Clock.Monotonic();
  // Has to be copied before the first row is read: a later event may or may not be among the rows,
  // and Replace uses this copy to have it applied again.
  const AppliedEvents builtFrom = [&] {
    const std::lock_guard lock(mutex);
    return applied;
  }();

  logger.Info("Start building org index", "orgId", orgID);
  int64_t count = 0;
  SegmentBuilder builder;
  const auto add = [&](const DashboardRecord& record) {
    builder.Add(ToEntity(record));
    ++count;
  };
  TRY_OR(services.Loader.LoadDashboards(limited, orgID, "", add),
         errors::Format("error loading dashboards: %w, elapsed: %s", error, services.Clock.Since(start)));
  const Duration loadTime = services.Clock.Since(start);
  logger.Info("Finish loading org dashboards", "elapsed", loadTime, "orgId", orgID);

  const auto index = [&] {
    const auto building = services.Tracer.Start(limited, "searchV2 buildOrgIndex init org index");
    building->SetAttributes("org_id", orgID);
    building->SetAttributes("dashboardCount", count);
    return std::make_shared<const OrgIndex>(builder.Finish());
  }();
  const Duration totalTime = services.Clock.Since(start);
  WithCtxData(limited).Info("Re-indexed dashboards for organization", "orgId", orgID, "orgSearchIndexLoadTime",
                            loadTime, "orgSearchIndexBuildTime", totalTime - loadTime, "orgSearchIndexTotalTime",
                            totalTime, "orgSearchDashboardCount", count);
  TRY(Replace(ctx, orgID, index, builtFrom));
  if (orgID == CountedOrgID) {
    UpdateUsageStats(ctx, *index, services.Metrics, services.Tracer);
  }
  return count;
}

Result<> SearchIndex::Replace(const Context& ctx, int64_t orgID, std::shared_ptr<const OrgIndex> index,
                              const AppliedEvents& builtFrom) {
  const auto held = TRY(changing.Lock(ctx));
  const std::lock_guard lock(mutex);
  indexes[orgID] = std::move(index);
  // If the build started at event 10 and the former index got 11 meanwhile, the new one may lack
  // 11. Going back to 10 has 11 applied once more, to other organisations' indexes as well; that
  // costs a load but does no harm, as ApplyEvent takes over the present state.
  if (applied != builtFrom) {
    logger.Info("Re-apply event ID to last indexed", "currentEventID", applied.Last(), "lastIndexedEventID",
                builtFrom.Last());
    applied = builtFrom;
    updates.Wake();
  }
  return {};
}

void SearchIndex::RunUpdates(const Context& ctx) {
  // Locked before the queue is emptied, so that those who join while this run waits for the lock
  // are served by it too.
  const Result<tasks::Mutex::Guard> held = changing.Lock(ctx);
  std::vector<std::shared_ptr<Synchronisation>> served;
  {
    const std::lock_guard lock(mutex);
    if (!held || !initialOrgs) {
      return;
    }
    served.swap(synchronisations);
  }
  if (served.empty()) {
    const auto span = services.Tracer.Start(ctx, "searchV2 partial update timer");
    ApplyIndexUpdates(span.Context());
  } else {
    ApplyIndexUpdates(ctx);
  }
  // Waiters are answered even if the updates failed; they then get the index as far as it came, or
  // null if there is none.
  for (const std::shared_ptr<Synchronisation>& synchronisation : served) {
    synchronisation->Index = GetOrgIndex(synchronisation->OrgID);
    synchronisation->Done.Set();
  }
  updates.WakeAfter(services.Settings.IndexUpdateInterval);
}

// The caller must hold `changing`, so that `applied` can't change between the copy made here and
// the one written back. If the log can't be read, `applied` stays as it is and the next run asks
// for the same events.
void SearchIndex::ApplyIndexUpdates(const Context& ctx) {
  const Context counted = log::InitCounter(ctx);
  const Instant start = services.Clock.Monotonic();
  AppliedEvents present;
  {
    const std::lock_guard lock(mutex);
    present = applied;
  }
  Result<std::vector<store::EntityEvent>> events =
      services.Events.GetAllEventsAfter(counted, present.Last(), present.Missing());
  if (!events) {
    logger.Error("can't load events", "error", events.Err());
    return;
  }
  // Deletions come last: dashboards must follow a folder to its new uid before a folder with its old uid is deleted.
  std::ranges::stable_partition(
      *events, [](const store::EntityEvent& event) { return event.EventType != store::EntityEventTypeDelete; });
  // The keys are views of strings inside `events`, so the reordering has to be finished before
  // this.
  std::map<std::string_view, int64_t> latest;  // What is loaded is the present state, so once is enough.
  for (const store::EntityEvent& event : *events) {
    int64_t& id = latest[event.EntityId];
    id = std::max(id, event.Id);
  }
  Result<> outcome;
  for (const store::EntityEvent& event : *events) {
    // Of the events 11 and 14 for one entity, 14 loads it and 11 merely counts as applied.
    if (latest[event.EntityId] == event.Id) {
      outcome = ApplyEventOnIndex(counted, event);
      if (!outcome) {
        logger.Error("can't apply event", "error", outcome.Err());
        break;
      }
    }
    // Not reached by an event that failed, so this one and those behind it stay open for the next
    // run.
    present.Add(event.Id, start);
  }
  // After a failure an id can be missing although its event exists, so none is given up then.
  if (outcome) {
    present.GiveUpMissingSince(start - LongestTransaction);
  }
  {
    const std::lock_guard lock(mutex);
    applied = std::move(present);
  }
  if (outcome && !events->empty()) {
    WithCtxData(counted).Info("Index updates applied", "indexEventsAppliedElapsed", services.Clock.Since(start),
                              "numEvents", events->size());
  }
}

// Splits an id such as "database/1/dashboard/a" into organisation 1, kind and uid. An id that
// makes no sense is logged and returns success, because an error would stop the updates at the
// same event in each run.
Result<> SearchIndex::ApplyEventOnIndex(const Context& ctx, const store::EntityEvent& event) {
  logger.Debug("processing event", "event", event);
  std::string_view rest = event.EntityId;
  if (!text::ConsumePrefix(rest, "database/")) {
    logger.Warn("unknown storage", "entityId", event.EntityId);
    return {};
  }
  const std::vector<std::string> parts = text::SplitN(rest, "/", 3);
  if (parts.size() != 3 || parts[2].empty()) {
    logger.Error("can't parse entityId", "entityId", event.EntityId);
    return {};
  }
  const Result<int64_t> orgID = text::ParseInt(parts[0]);
  if (!orgID) {
    logger.Error("can't extract org ID", "entityId", event.EntityId);
    return {};
  }
  return ApplyEvent(ctx, *orgID, parts[1], parts[2], event.EventType == store::EntityEventTypeDelete);
}

Result<> SearchIndex::ApplyEvent(const Context& ctx, int64_t orgID, std::string_view kind, std::string_view uid,
                                 bool isDeletion) {
  const std::shared_ptr<const OrgIndex> index = GetOrgIndex(orgID);
  // Nothing to change here: a later build reads the rows as they are then.
  if (index == nullptr) {
    return {};
  }
  std::optional<Entity> stored;
  // The event only names the entity, and its content comes from the database. A row that is found
  // is stored even if the event is a deletion, since something with this uid exists again.
  TRY(services.Loader.LoadDashboards(ctx, orgID, uid,
                                     [&](const DashboardRecord& record) { stored = ToEntity(record); }));
  std::shared_ptr<const OrgIndex> changed = index;
  if (stored) {
    changed = std::make_shared<const OrgIndex>(index->With(*stored));
  } else if (!isDeletion) {
    return {};  // It has another uid now, or was deleted: another event tells of that.
  } else if (kind == store::EntityTypeDashboard.String()) {
    changed = std::make_shared<const OrgIndex>(index->WithoutDashboard(uid));
  } else if (kind == store::EntityTypeFolder.String()) {
    changed = std::make_shared<const OrgIndex>(index->WithoutFolder(uid));
  }
  const std::lock_guard lock(mutex);
  // Only the pointer is replaced, so readers keep the index they hold. Nothing gets in between
  // reading the index above and writing it here, because RunUpdates holds `changing` throughout.
  indexes[orgID] = std::move(changed);
  return {};
}

}  // namespace lumeris::searchV2
