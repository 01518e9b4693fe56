#pragma once

#include "base/logging/throttle.h"
#include "base/tasks/sleeper.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/state/stateimpl/cache.h"
#include "pkg/services/ngalert/state/stateimpl/change_log.h"
#include "pkg/services/ngalert/state/stateimpl/descriptions.h"
#include "pkg/services/ngalert/state/stateimpl/peer_states.h"
#include "pkg/services/ngalert/state/stateimpl/unsaved.h"

// clang-format off
namespace lumeris {
namespace image { class ImageService; }
namespace kvstore { class KVStore; }
namespace ngalert::metrics { struct NGAlert; }
namespace ngalert::store { class InstanceStore; class RuleReader; }
}  // namespace lumeris
// clang-format on

namespace lumeris::ngalert::state {

class ManagerImpl final : public Manager {
 public:
  struct Dependencies {
    metrics::NGAlert& Metrics;
    url::URL ExternalURL;
    store::RuleReader& RuleStore;
    store::InstanceStore& InstanceStore;
    kvstore::KVStore& KVStore;
    dashboards::DashboardService& DashboardService;
    image::ImageService& ImageService;
    tasks::Clock& Clock;
    annotations::Repository& AnnotationsRepo;
    bool HasPeers = false;  ///< Other servers evaluate the rules too, and store the states in the same place.
    std::function<int()> Position = [] { return 0; };  ///< See `ChangeLog::Dependencies`.
  };

  explicit ManagerImpl(Dependencies dependencies);

  std::vector<StatePtr> GetAll(int64_t orgID) const override { return cache.GetAll(orgID); }
  std::vector<StatePtr> GetStatesForRuleUID(int64_t orgID, std::string_view ruleUID) const override {
    return cache.GetStatesForRuleUID({orgID, std::string(ruleUID)});
  }

  std::map<int64_t, std::vector<RestoredRule>> Warm(const Context& ctx) override;
  bool ProcessEvalResults(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                          const eval::Results& results, const SendStates& sendStates) override;
  bool FollowOthers(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                    const SendStates& sendStates) override;
  std::vector<StatePtr> ResetStateByRuleUID(const Context& ctx, const models::AlertRuleKey& key) override;
  void SaveUnsaved(const Context& ctx) override;
  void Put(const std::vector<StatePtr>& states) override;

 private:
  /// The start restores the states of vanished series that were still needed at this time. It lies before the pause
  /// without a server, during which nobody could be notified that alerts are resolved.
  Time FindPauseStart(const Context& ctx) const;
  std::vector<RestoredRule> WarmOrg(const Context& ctx, int64_t orgID, const Time& neededAt);
  /// Returns those that couldn't be saved.
  Unsaved::States Save(Unsaved::States states, const log::Logger& ruleLogger, const Context& limit = {});
  /// Saves the states of an evaluation, and the rule's unsaved ones. `forgotten` are those that the evaluation deleted.
  void SaveWithUnsaved(const models::AlertRuleKey& key, Unsaved::States states, const Cache::States& forgotten,
                       const log::Logger& ruleLogger);
  /// Called before the rule's stored states are ended.
  void SaveUnsavedOf(const Context& ctx, const models::AlertRuleKey& key, const log::Logger& ruleLogger);
  /// The alert of an error may have been sent with labels that name the failed query, which its stored state lacks.
  /// Stores its end with these labels, because they can't be found out any more once the rule has changed.
  void SaveResolvedErrors(const Context& ctx, const models::AlertRuleKey& key, const Cache::States& states,
                          const log::Logger& ruleLogger);
  void Forget(const Context& ctx, const models::AlertRuleKey& key, const Cache::States& states,
              const log::Logger& ruleLogger);
  StatesByID StatesOf(const models::AlertRuleKey& key) const;
  PeerStates AskPeers(const Time& evaluatedAt, const models::AlertRulePtr& rule, bool fails, const Time& lastSuccess,
                      const log::Logger& ruleLogger);
  void ForgetVanished(const Context& ctx);

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
  const TemplateEnvironment templates;
  Cache cache;
  std::optional<Instant> startedAt;  ///< Set by the start, unless there are other servers.
  LastSuccesses lastSuccesses;
  Unsaved unsaved;
  // For what a database that is away does to each rule.
  logging::Throttle savingTroubles;
  logging::Throttle askingTroubles;
  ChangeLog changes;
  tasks::Sleeper metricsTask;
  tasks::Sleeper forgetting{dependencies.Clock, [this](const Context& ctx) { ForgetVanished(ctx); }};
};

}  // namespace lumeris::ngalert::state
