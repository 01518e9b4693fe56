#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/context/context.h"
#include "base/time/time.h"
#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/services/ngalert/models/alert_rule.h"
#include "plugin-sdk/data/labels.h"

namespace lumeris::ngalert::models {
struct Image;
}

/// The states of alerts: one for each rule and each set of labels that its evaluations have brought.
namespace lumeris::ngalert::state {

/// The reason of a state that has ended because its series is gone. Stored ones may also have ended with their rule.
inline constexpr std::string_view ReasonMissingSeries = "MissingSeries";

/// For how long a state whose series is gone stays stored: an hour for each minute that its alert lasted, within these
/// limits. People may still have to be notified that the alert is resolved, and after a restart only the stored state
/// knows of it. If the alert was resolved before its series was gone, nothing says how long it had lasted, and
/// `MaxVanishedLifetime` applies.
inline constexpr Duration MinVanishedLifetime = 1h;
inline constexpr Duration MaxVanishedLifetime = 24h;

/// A firing alert is sent to the alert managers again after this time at the earliest.
inline constexpr Duration ResendDelay = 30s;

/// How long an alert outlives an evaluation of its rule: the next two may be missing.
Duration LifetimeOf(const models::AlertRule& rule);

struct Evaluation {
  Time EvaluationTime;
  eval::State EvaluationState = eval::State::Normal;
  std::vector<std::pair<std::string, std::optional<double>>> Values;  ///< By their names.
  std::string Condition;                                              ///< The rule's reference id at that time.
};

/// The state of one alert at one moment. Only the evaluation of its rule makes the next one.
///
/// Its times are those for which evaluations were scheduled, whenever these ended: so all servers that share a database
/// note the same ones. Only `LastSentAt` was read from the clock, because alert managers count from the moment of
/// sending (schedule/alerts.h).
struct State {
  int64_t OrgID = 0;
  std::string AlertRuleUID;
  std::string CacheID;  ///< `InstanceLabels::StringKey` of the labels with which it began, and under which it is saved.
  eval::State State = eval::State::Normal;
  std::string StateReason;  ///< Why it differs from what the evaluation says; mostly empty.
  std::vector<std::shared_ptr<const Evaluation>> Results;  ///< The last few, the newest at the end.
  std::optional<lumeris::Error> Error;
  bool Resolved = false;  ///< The alert has just been resolved.
  std::shared_ptr<const models::Image> Image;
  models::LabelMap Annotations;
  data::Labels Labels;
  Time StartsAt;
  Time EndsAt;                       ///< Of an alert that goes on: when it ends if no evaluation comes any more.
  Time LastSentAt;                   ///< Zero if not sent since `State` or `Labels` changed.
  std::string LastEvaluationString;  ///< The numbers behind it, for people.
  Time LastEvaluationTime;           ///< When its series was last there, or could have been.
  Time SavedAt;                      ///< The evaluation after which it was saved; zero if another state is stored.
  Duration EvaluationDuration{};

  models::AlertRuleKey GetRuleKey() const { return {OrgID, AlertRuleUID}; }

  /// A copy with the options applied in their order.
  data::Labels GetLabels(const std::vector<models::LabelOption>& options) const;

  /// The numbers of the last evaluation whose names contain its condition; NaN where there was none. Nothing before the
  /// first evaluation.
  std::optional<std::map<std::string, double>> GetLastEvaluationValuesForCondition() const;

  /// Whether an alert fires: the rule's own, or one that reports missing data or an error.
  bool Fires() const { return State != eval::State::Normal && State != eval::State::Pending; }

  /// Whether the state must be sent to the alert managers at `now`, which is the clock's time.
  bool NeedsSending(const Time& now) const;
};

/// A state as everybody may read it, at any time and for as long as they like.
using StatePtr = std::shared_ptr<const State>;

struct InstanceStateAndReason {
  eval::State State = eval::State::Normal;
  std::string Reason;

  /// "Alerting", or with a reason "Alerting (NoData)".
  std::string String() const;

  bool operator==(const InstanceStateAndReason&) const = default;
};

/// Shows the present states, in no order. Never waits for an evaluation. Safe to use from any thread.
class AlertInstanceManager {
 public:
  virtual ~AlertInstanceManager() = default;

  virtual std::vector<StatePtr> GetAll(int64_t orgID) const = 0;
  virtual std::vector<StatePtr> GetStatesForRuleUID(int64_t orgID, std::string_view ruleUID) const = 0;
};

}  // namespace lumeris::ngalert::state
