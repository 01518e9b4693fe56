#pragma once

#include "base/tasks/sleeper.h"
#include "base/url/url.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/ngalert/state/manager.h"
#include "pkg/services/ngalert/state/stateimpl/cache.h"
#include "pkg/services/ngalert/state/stateimpl/change_log.h"
#include "pkg/services/ngalert/state/stateimpl/descriptions.h"
#include "pkg/services/ngalert/state/stateimpl/others.h"

// clang-format off
namespace lumeris {
namespace image { class ImageService; }
namespace ngalert::metrics { struct NGAlert; }
namespace ngalert::models { struct SaveAlertInstanceCommand; }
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
    dashboards::DashboardService& DashboardService;
    image::ImageService& ImageService;
    tasks::Clock& Clock;
    annotations::Repository& AnnotationsRepo;
    bool HasPeers = false;  ///< Other servers evaluate the rules too, and store the states in the same place.
  };

  explicit ManagerImpl(Dependencies dependencies);

  std::vector<StatePtr> GetAll(int64_t orgID) const override { return cache.GetAll(orgID); }
  std::vector<StatePtr> GetStatesForRuleUID(int64_t orgID, std::string_view ruleUID) const override {
    return cache.GetStatesForRuleUID({orgID, std::string(ruleUID)});
  }

  std::map<int64_t, std::vector<RestoredRule>> Warm(const Context& ctx) override;
  bool ProcessEvalResults(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule,
                          const eval::Results& results, const Tell& tell) override;
  bool FollowOthers(const Context& ctx, const Time& evaluatedAt, const PreparedRule& rule, const Tell& tell) override;
  std::vector<StatePtr> ResetStateByRuleUID(const Context& ctx, const models::AlertRuleKey& key) override;
  void Put(const std::vector<StatePtr>& states) override;

 private:
  std::vector<RestoredRule> WarmOrg(const Context& ctx, int64_t orgID);
  void Save(const std::vector<models::SaveAlertInstanceCommand>& commands, const log::Logger& own);
  /// An alert that tells of an error may be known by the query that failed, which its stored state doesn't say. When
  /// the rule has changed, that can't be found out any more.
  void SaveEndedErrors(const models::AlertRuleKey& key, const Cache::States& states, const log::Logger& own);
  void Forget(const Context& ctx, const models::AlertRuleKey& key, const Cache::States& states, const log::Logger& own);
  StatesByID StatesOf(const models::AlertRuleKey& key) const;
  Others AskOthers(const Time& evaluatedAt, const models::AlertRulePtr& rule, bool fails, const Time& lastSight,
                   const log::Logger& own);
  void ForgetVanished(const Context& ctx);

  const Dependencies dependencies;
  const log::Logger logger = log::New("ngalert");
  const TemplateEnvironment templates;
  Cache cache;
  Time lookingSince;  ///< Set by the start, unless there are other servers.
  LastSights lastSights;
  ChangeLog changes;
  tasks::Sleeper metricsTask;
  tasks::Sleeper forgetting{dependencies.Clock, [this](const Context& ctx) { ForgetVanished(ctx); }};
};

}  // namespace lumeris::ngalert::state
