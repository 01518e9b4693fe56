#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/kvstore/kvstore.h"
#include "pkg/services/ngalert/state/stateimpl/manager.h"
#include "pkg/services/ngalert/state/stateimpl/next_state.h"
#include "pkg/services/ngalert/state/stateimpl/stored_state.h"
#include "pkg/services/ngalert/store/instances.h"
#include "pkg/services/ngalert/store/rules.h"

namespace lumeris::ngalert::state {
namespace {

using models::AlertInstance;
using models::AlertRule;

constexpr std::string_view KVNamespace = "ngalert.state";
constexpr Duration FirstForgetting = 1h;

/// Whether an older server has stored the row: labels that aren't UTF-8 had another hash. No evaluation saves it again.
bool IsOutdated(const AlertInstance* instance) {
  return instance->LabelsHash != instance->Labels.StringAndHash().Hash;
}

/// Whether its series was gone, or its rule changed or deleted.
bool HasVanished(const AlertInstance* instance) {
  return instance->CurrentReason == ReasonMissingSeries;
}

}  // namespace

std::map<int64_t, std::vector<RestoredRule>> ManagerImpl::Warm(const Context& ctx) {
  logger.Info("warming cache for startup");
  // Not now: after a long pause, people may still have to be notified that alerts are resolved.
  forgetting.WakeAfter(FirstForgetting);
  if (!dependencies.HasPeers) {
    // Otherwise the other servers have gone on evaluating, and all must find series gone at the same time.
    startedAt = dependencies.Clock.Monotonic();
  }
  cache.Reset();
  std::map<int64_t, std::vector<RestoredRule>> restored;
  const Result<std::vector<int64_t>> orgIDs = dependencies.InstanceStore.FetchOrgIds(ctx);
  if (!orgIDs.Ok()) {
    logger.Error("unable to fetch orgIds", "msg", orgIDs.Err());
    return restored;
  }
  const Time neededAt = FindPauseStart(ctx);
  for (const int64_t orgID : *orgIDs) {
    restored[orgID] = WarmOrg(ctx, orgID, neededAt);
  }
  return restored;
}

Time ManagerImpl::FindPauseStart(const Context& ctx) const {
  const int64_t now = dependencies.Clock.Now().Unix();
  const Result<Time> last = dependencies.InstanceStore.LastEvaluation(ctx, dependencies.Clock.Now());
  if (!last.Ok()) {
    logger.Error("unable to fetch previous state", "msg", last.Err());
    return {};
  }
  // The first evaluations hide the pause from a second start, which may come before all notifications were sent.
  int64_t from = last->Unix();
  const Result<> noted = dependencies.KVStore.Update(
      ctx, kvstore::AllOrganizations, KVNamespace, "last_pause", [&](const auto& value) -> Result<std::string> {
        from = last->Unix();
        if (value) {
          const text::Halves pause = text::Cut(*value, " ");
          const Duration age = SpanOf(now - text::ParseInt(pause.After).Or(0), 1s);
          if (age >= 0s && age < FirstForgetting) {
            from = std::min(from, text::ParseInt(pause.Before).Or(from));
            return *value;
          }
        }
        return text::Format("%d %d", from, now);
      });
  if (!noted) {
    logger.Error("unable to note when the server was started", "err", noted.Err());
  }
  return Time::FromUnix(from);
}

std::vector<RestoredRule> ManagerImpl::WarmOrg(const Context& ctx, int64_t orgID, const Time& neededAt) {
  // In this order, or a rule that another server has just begun to evaluate could seem deleted.
  const Result<std::vector<AlertInstance>> instances =
      dependencies.InstanceStore.ListAlertInstances(ctx, {.RuleOrgID = orgID, .NeededAt = neededAt});
  const Result<models::RulesGroup> listed = dependencies.RuleStore.ListAlertRules(ctx, {.OrgID = orgID});
  for (const Result<>& outcome : {listed.Status(), instances.Status()}) {
    if (!outcome) {
      logger.Error("unable to fetch previous state", "msg", outcome.Err());
      return {};
    }
  }
  const Time now = dependencies.Clock.Now();
  std::vector<RestoredRule> restored;
  std::map<std::string_view, std::vector<const AlertInstance*>> byRule;
  for (const AlertInstance& instance : *instances) {
    byRule[instance.RuleUID].push_back(&instance);
  }
  for (const models::AlertRulePtr& rule : *listed) {
    const auto found = byRule.extract(rule->UID);
    if (!found) {
      continue;
    }
    std::erase_if(found.mapped(), IsOutdated);
    const PreparedRule prepared(rule, {});
    Descriptions descriptions(ctx, prepared, templates, logger);
    RestoredRule& entry = restored.emplace_back(rule);
    // When a change of the rule has ended all alerts, and it was not evaluated since, they may go on.
    const bool haveEnded = !std::ranges::all_of(found.mapped(), HasVanished);
    std::ranges::partition(found.mapped(), HasVanished);  // The order of `RestoredRule`.
    for (const AlertInstance* instance : found.mapped()) {
      StatePtr state = Restore(*instance, *rule, &descriptions);
      if (!HasVanished(instance)) {
        cache.Set(state);
      } else if (haveEnded) {
        state = std::make_shared<const State>(ResolveState(*state, now));
      }
      entry.States.push_back(std::move(state));
    }
  }

  std::vector<std::string> unended;
  for (const auto& [ruleUID, left] : byRule) {
    const AlertRule deleted{.OrgID = orgID, .UID = std::string(ruleUID)};
    RestoredRule& entry = restored.emplace_back(std::make_shared<const AlertRule>(deleted));
    for (const AlertInstance* instance : left) {
      entry.States.push_back(std::make_shared<const State>(ResolveState(*Restore(*instance, deleted, nullptr), now)));
    }
    if (!std::ranges::all_of(left, HasVanished)) {
      unended.push_back(deleted.UID);  // Its folder was deleted, or another server has saved them since.
    }
  }
  if (!unended.empty()) {
    if (const Result<> ended = dependencies.InstanceStore.EndAlertInstances(ctx, orgID, unended, {}); !ended) {
      logger.Error("unable to end the states of deleted rules", "err", ended.Err());
    }
  }
  return restored;
}

}  // namespace lumeris::ngalert::state
