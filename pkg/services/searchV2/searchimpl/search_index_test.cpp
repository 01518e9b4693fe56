/*
 * Runs the index against a scripted store that is both the database and its event log, with a
 * clock set by hand. The interleavings that matter are forced by a step that runs inside a full
 * load, after the rows were read and before they are handed on. Names goes through Sync and so
 * brings the index up to date before looking at it. Waiting for organisation 9, which has no
 * index, serves as a barrier: one task does all building, so what it had begun before is finished
 * by then.
 */
#include "pkg/services/searchV2/searchimpl/search_index.h"

#include "base/testkit/expect.h"
#include "base/testkit/manual_clock.h"
#include "pkg/infra/tracing/testkit/recording_tracer.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/searchV2/searchimpl/loader.h"
#include "pkg/services/searchV2/searchimpl/org_index.h"
#include "pkg/services/searchV2/searchimpl/usage.h"
#include "pkg/services/store/entity_events.h"
#include "pkg/setting/services.h"

namespace lumeris::searchV2 {
namespace {

constexpr errors::Named ErrBroken{"broken"};

class NoToggles final : public featuremgmt::FeatureToggles {
 public:
  bool IsEnabled(std::string_view) const override { return false; }
};

/// The titles of the dashboards by organisation and uid, with the log of their changes.
class ScriptedStore final : public DashboardLoader, public store::EntityEventsService {
 public:
  /// Gives out an event's id, as a transaction that isn't committed yet takes it.
  int64_t TakeID() {
    const std::lock_guard lock(mutex);
    return nextID++;
  }

  void Save(int64_t orgID, const std::string& uid, const std::string& title) { Save(orgID, uid, title, TakeID()); }
  // The row and its event change under one lock, as in one transaction. An id taken earlier
  // imitates a late commit: take 1, save with 2, then save with 1.
  void Save(int64_t orgID, const std::string& uid, const std::string& title, int64_t id) {
    const std::lock_guard lock(mutex);
    titles[orgID][uid] = title;
    Log(id, text::Format("database/%d/dashboard/%s", orgID, uid));
  }

  /// As a copy of the database from before the first event.
  void Restore() {
    const std::lock_guard lock(mutex);
    titles.clear();
    events.clear();
    nextID = 1;
  }

  /// `step` runs once, when the next full load has read the rows.
  void DuringNextFullLoad(std::function<void()> step) {
    const std::lock_guard lock(mutex);
    duringFullLoad = std::move(step);
  }

  // The caller holds `mutex`, which can't be locked twice by one thread.
  void Log(int64_t id, const std::string& entityID) {
    events[id] = {.Id = id, .EventType = store::EntityEventTypeUpdate, .EntityId = entityID};
  }

  Result<> LoadDashboards(const Context&, int64_t orgID, std::string_view uid, const Visitor& visit) override {
    std::map<std::string, std::string> found;
    std::function<void()> step;
    {
      const std::lock_guard lock(mutex);
      ++loads;
      if (broken == orgID) {
        return ErrBroken;
      }
      // Copied before the step runs, so this load misses what the step saves.
      found = titles[orgID];
      if (uid.empty()) {
        // The swap leaves the member empty, which is why the step runs once. Loads of a single uid
        // don't trigger it.
        step.swap(duringFullLoad);
      }
    }
    // Runs without the lock, because steps call Save and Names, which need the store themselves.
    if (step) {
      step();
    }
    for (const auto& [own, title] : found) {
      if (uid.empty() || own == uid) {
        // The row id comes from the first letter of the uid, so a, b and c differ. The single
        // panel per dashboard is what the panel count below relies on.
        visit({.ID = static_cast<int64_t>(own[0]),
               .UID = own,
               .FolderUID = "general",
               .Info = {.Title = title, .Panels = {{.ID = 1, .Type = "graph"}}}});
      }
    }
    return {};
  }

  Result<std::vector<store::EntityEvent>> GetAllEventsAfter(const Context&, int64_t id,
                                                            const std::vector<store::EventRange>& below) override {
    const std::lock_guard lock(mutex);
    isWaiting = !below.empty();
    std::vector<store::EntityEvent> found;
    for (const auto& [own, event] : events) {
      // Both ends belong to the range: from 3 to 4 covers the ids 3 and 4.
      const auto isIn = [own = own](const store::EventRange& range) { return range.First <= own && own <= range.Last; };
      if (own > id || std::ranges::any_of(below, isIn)) {
        found.push_back(event);
      }
    }
    return found;
  }
  Result<std::optional<store::EntityEvent>> GetLastEvent(const Context&, Duration age) override {
    const std::lock_guard lock(mutex);
    // Events here are regarded as new, so a positive age finds none and Start follows the log from
    // 0. A negative age, as used after a restore, finds the last event.
    return age > 0s || events.empty() ? std::nullopt : std::optional(events.rbegin()->second);
  }
  Result<> Run(const Context&) override { return {}; }

  std::mutex mutex;
  int64_t broken = 0;  ///< The organisation that can't be loaded.
  int loads = 0;
  std::atomic<bool> isWaiting = false;  ///< Whether ids that are missing were asked for last.

 private:
  std::map<int64_t, std::map<std::string, std::string>> titles;
  int64_t nextID = 1;
  std::map<int64_t, store::EntityEvent> events;
  std::function<void()> duringFullLoad;
};

class SearchIndexTest : public testing::Test {
 protected:
  /// The names in the organisation's index.
  std::string Names(int64_t orgID) {
    // Sync applies what was saved before the call. The result has one place for each of a, b and
    // c: "2--" means that a has the title 2 and the others are absent.
    const std::shared_ptr<const OrgIndex> current = MUST(index.Sync(ctx, orgID));
    std::string names;
    for (const char* uid : {"a", "b", "c"}) {
      const std::optional<OrgIndex::Place> place = current->Find(uid);
      names +=
          place ? place->Segment->Name(place->Segment->NameNumber(place->Segment->FirstDocument(place->Entity))) : "-";
    }
    return names;
  }

  const Context ctx;
  ScriptedStore store;
  testkit::ManualClock clock;
  tracing::testkit::RecordingTracer tracer;
  const NoToggles toggles;
  const setting::SearchSettings settings{.FullReindexInterval = 5min, .IndexUpdateInterval = 10s};
  prom::Registry registry;
  const SearchMetrics metrics{registry};
  // Declared last, so it is destroyed before the store, clock and settings that it refers to.
  SearchIndex index{{.Loader = store,
                     .Events = store,
                     .Tracer = tracer,
                     .Features = toggles,
                     .Clock = clock,
                     .Settings = settings,
                     .Metrics = metrics}};
};

TEST_F(SearchIndexTest, ARebuildLosesNothingThatWasSavedMeanwhile) {
  store.Save(1, "a", "1");
  EXPECT_EQ(index.IsInitialized(1).Reason, "initial-indexing-ongoing");
  // The initial load has read title 1 when title 2 is saved, so only the event can bring 2 into
  // the index.
  store.DuringNextFullLoad([&] { store.Save(1, "a", "2"); });
  MUST(index.Start(ctx, {1}));
  MUST(index.AwaitOrgIndex(ctx, 1));
  EXPECT_EQ(Names(1), "2--");

  // The former index gets the event, and the new one then lacks it.
  tasks::Signal loaded;
  // Names waits for the updating task while the building task is inside this load. That works only
  // because a build doesn't hold `changing` while it loads.
  store.DuringNextFullLoad([&] {
    store.Save(1, "b", "3");
    EXPECT_EQ(Names(1), "23-");
    loaded.Set();
  });
  index.TriggerReIndex();
  MUST(loaded.Wait(ctx));
  MUST(index.AwaitOrgIndex(ctx, 9));  // Is built after that.
  EXPECT_EQ(Names(1), "23-");
  EXPECT_TRUE(index.IsInitialized(1).IsReady);
}

TEST_F(SearchIndexTest, AppliesWhatIsCommittedAfterLaterEventsAndLoadsNothingAgain) {
  // Id 1 is taken but not committed when Start reads the log, which shows only id 2. The index has
  // to remember 1 as missing, or the save below would be overlooked.
  const int64_t first = store.TakeID();
  store.Save(1, "a", "1");
  MUST(index.Start(ctx, {1}));
  MUST(index.AwaitOrgIndex(ctx, 1));
  store.Save(1, "b", "2", first);
  EXPECT_EQ(Names(1), "12-");
  // One full load and one for the late event; event 2 isn't loaded again.
  EXPECT_EQ(store.loads, 2);

  // The former index gets the event, and the new one then lacks it.
  const int64_t second = store.TakeID();
  store.TakeID();  // Is rolled back.
  store.Save(1, "a", "3");
  EXPECT_EQ(Names(1), "32-");
  tasks::Signal loaded;
  store.DuringNextFullLoad([&] {
    // Commits id 3 after 5 was applied. The new index was read without it, so 3 must become
    // missing again when the build is put in place.
    store.Save(1, "c", "4", second);
    EXPECT_EQ(Names(1), "324");
    loaded.Set();
  });
  index.TriggerReIndex();
  MUST(loaded.Wait(ctx));
  MUST(index.AwaitOrgIndex(ctx, 9));
  EXPECT_EQ(Names(1), "324");
  const int loads = store.loads;
  EXPECT_EQ(Names(1), "324");
  EXPECT_EQ(store.loads, loads);

  // What was rolled back is given up.
  EXPECT_TRUE(store.isWaiting);
  clock.Advance(10min);
  // Ids are given up after the log was read, so the first query after the clock has moved may
  // still ask for 4. Each attempt runs an update and then looks at its query.
  EXPECT_SOON((Names(1), store.isWaiting.load()), false);
}

TEST_F(SearchIndexTest, KeepsUpWithARestoredDatabase) {
  store.Save(1, "a", "1");
  store.Save(1, "b", "2");
  MUST(index.Start(ctx, {1}));
  MUST(index.AwaitOrgIndex(ctx, 1));
  // Ids start at 1 again although 2 was applied. Without going back to the end of the log, the
  // save of c as event 1 would pass for applied.
  store.Restore();
  tasks::Signal loaded;
  store.DuringNextFullLoad([&] { loaded.Set(); });
  index.TriggerReIndex();
  MUST(loaded.Wait(ctx));
  MUST(index.AwaitOrgIndex(ctx, 9));
  store.Save(1, "c", "3");
  EXPECT_EQ(Names(1), "--3");
}

TEST_F(SearchIndexTest, OneOrganisationsFailureIsItsOwn) {
  store.Save(1, "a", "1");
  store.Save(2, "a", "2");
  store.broken = 1;
  MUST(index.Start(ctx, {1, 2}));
  EXPECT_FAILS(index.AwaitOrgIndex(ctx, 1), ErrBroken);
  // Ready without further waiting, because the failed request for 1 was answered after the whole
  // initial pass.
  EXPECT_TRUE(index.IsInitialized(2).IsReady);
  EXPECT_EQ(Names(2), "2--");
  {
    const std::lock_guard lock(store.mutex);
    store.broken = 0;
  }
  // This question itself requests the build that the next line waits for.
  EXPECT_EQ(index.IsInitialized(1).Reason, "org-indexing-ongoing");
  EXPECT_OK(index.AwaitOrgIndex(ctx, 1));
  EXPECT_TRUE(index.IsInitialized(1).IsReady);
}

TEST_F(SearchIndexTest, AFailedEventIsTriedAgainAndAMalformedOneIsNot) {
  MUST(index.Start(ctx, {1}));
  MUST(index.AwaitOrgIndex(ctx, 1));
  // The last id is well formed, but organisation 7 has no index. All five must count as done, or
  // they would block the event behind them.
  for (const char* malformed : {"file/1/dashboard/a", "database/1/dashboard", "database/x/dashboard/a",
                                "database/1/dashboard/", "database/7/dashboard/a"}) {
    const int64_t id = store.TakeID();
    const std::lock_guard lock(store.mutex);
    store.Log(id, malformed);
  }
  store.Save(1, "a", "1");
  {
    const std::lock_guard lock(store.mutex);
    store.broken = 1;
  }
  // The load for a fails, yet Sync answers with the index as it is, and the event stays open for
  // the next run.
  EXPECT_EQ(Names(1), "---");
  {
    const std::lock_guard lock(store.mutex);
    store.broken = 0;
  }
  EXPECT_EQ(Names(1), "1--");
  const int loads = store.loads;
  EXPECT_EQ(Names(1), "1--");
  EXPECT_EQ(store.loads, loads);
}

TEST_F(SearchIndexTest, CountsThePanelsOfTheFirstOrganisation) {
  for (const char* uid : {"a", "b"}) {
    store.Save(1, uid, uid);
    store.Save(2, uid, uid);
  }
  MUST(index.Start(ctx, {1, 2}));
  // Waiting for organisation 1 could end too early, since its index is in place before its panels
  // are counted.
  MUST(index.AwaitOrgIndex(ctx, 9));
  // Two dashboards with one panel each; the two of organisation 2 would make it 4.
  EXPECT_EQ(metrics.PanelTypes.With({"graph"}).Value(), 2);
}

TEST_F(SearchIndexTest, WaitersLeaveWithTheServer) {
  CancelScope server = ctx.WithCancel();
  MUST(index.Start(server, {}));
  server.Cancel();
  // The caller's own context is still alive, so it is the end of the server's that releases both
  // waits.
  EXPECT_FAILS(index.AwaitOrgIndex(ctx, 1), ErrCanceled);
  EXPECT_FAILS(index.Sync(ctx, 1), ErrCanceled);
}

}  // namespace
}  // namespace lumeris::searchV2
