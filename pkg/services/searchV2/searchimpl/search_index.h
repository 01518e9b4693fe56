#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "base/tasks/mutex.h"
#include "base/tasks/signal.h"
#include "base/tasks/sleeper.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/searchV2/search.h"
#include "pkg/services/searchV2/searchimpl/applied_events.h"

// clang-format off
namespace lumeris {
namespace featuremgmt { class FeatureToggles; }
namespace setting { struct SearchSettings; }
namespace tracing { class Tracer; }
}  // namespace lumeris
// clang-format on

namespace lumeris::searchV2 {

class DashboardLoader;
class OrgIndex;
struct SearchMetrics;

/// The indexes of all organisations, and their upkeep: built from the database at the start, on demand and from time to
/// time, and kept up to date by the log of events. Safe to use from any thread.
class SearchIndex {
 public:
  struct Services {
    DashboardLoader& Loader;
    store::EntityEventsService& Events;
    tracing::Tracer& Tracer;
    const featuremgmt::FeatureToggles& Features;
    tasks::Clock& Clock;
    const setting::SearchSettings& Settings;
    const SearchMetrics& Metrics;
  };

  explicit SearchIndex(const Services& services);

  /// Has the indexes of these organisations built and looked after until the context ends, and doesn't wait for that.
  /// Whoever asks for an index before waits for it. An organisation whose index fails doesn't hold up the others.
  Result<> Start(const Context& ctx, std::vector<int64_t> orgIDs);

  /// When only this organisation's index is missing, it is built in the background.
  IsSearchReadyResponse IsInitialized(int64_t orgID);

  /// Has the organisation's index built if there is none, and waits for that.
  Result<> AwaitOrgIndex(const Context& ctx, int64_t orgID);

  /// The index with everything that was logged before the call, unless its loading fails. Null without one.
  Result<std::shared_ptr<const OrgIndex>> Sync(const Context& ctx, int64_t orgID);

  /// Has all indexes built anew.
  void TriggerReIndex();

 private:
  /// Those who wait for the same index share one.
  struct Build {
    tasks::Signal Done;
    Result<> Outcome;
  };
  struct Synchronisation {
    int64_t OrgID = 0;
    tasks::Signal Done;
    std::shared_ptr<const OrgIndex> Index;
  };

  std::shared_ptr<const OrgIndex> GetOrgIndex(int64_t orgID) const;
  std::shared_ptr<Build> RequestBuild(int64_t orgID);
  Result<> Await(const Context& ctx, const tasks::Signal& done) const;
  /// `logger` with what the context tells of its work.
  log::Logger WithCtxData(const Context& ctx) const;

  // The task that builds, one index after the other.
  void RunBuilds(const Context& ctx);
  void BuildInitialIndexes(const Context& ctx, const std::vector<int64_t>& orgIDs);
  Result<> BuildInitialIndex(const Context& ctx, int64_t orgID);
  void BuildRequested(const Context& ctx, int64_t orgID, Build& build);
  void ReIndexFromScratch(const Context& ctx);
  /// After the database was restored, its log gives out ids again that were applied before.
  Result<> FollowRestoredLog(const Context& ctx);
  /// Returns how many folders and dashboards it has.
  Result<int64_t> BuildOrgIndex(const Context& ctx, int64_t orgID);
  Result<> Replace(const Context& ctx, int64_t orgID, std::shared_ptr<const OrgIndex> index,
                   const AppliedEvents& builtFrom);

  // The task that applies events.
  void RunUpdates(const Context& ctx);
  void ApplyIndexUpdates(const Context& ctx);
  Result<> ApplyEventOnIndex(const Context& ctx, const store::EntityEvent& event);
  Result<> ApplyEvent(const Context& ctx, int64_t orgID, std::string_view kind, std::string_view uid, bool isDeletion);

  const Services services;
  const log::Logger logger = log::New("searchIndex");

  /// Held by whoever changes an index or `applied`, so that an index never lacks an event that counts as applied.
  tasks::Mutex changing;

  mutable std::mutex mutex;  ///< Guards what follows.
  std::map<int64_t, std::shared_ptr<const OrgIndex>> indexes;
  AppliedEvents applied;  ///< The events that all indexes have.
  std::optional<std::vector<int64_t>> initialOrgs;
  bool initialIndexingComplete = false;
  bool isReIndexRequested = false;
  std::map<int64_t, std::shared_ptr<Build>> requestedBuilds;
  std::vector<std::shared_ptr<Synchronisation>> synchronisations;

  Instant nextFullReIndex = Never;  ///< Only the task that builds uses it.
  tasks::Signal ended;
  tasks::Sleeper builds;
  tasks::Sleeper updates;
  Subscription ending;
};

}  // namespace lumeris::searchV2
