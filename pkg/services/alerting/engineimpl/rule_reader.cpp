/*
 * Loads the stored alerts and has `NewRuleFromDBAlert` turn them into rules one by one, in the
 * order in which the store returned them.
 */
#include "pkg/services/alerting/engineimpl/rule_reader.h"

#include "pkg/infra/log/log.h"
#include "pkg/services/alerting/alert_store.h"
#include "pkg/services/alerting/engineimpl/rule_model.h"

namespace lumeris::alerting {
namespace {

constexpr Duration ReadTimeout = 30s;

}  // namespace

Result<std::vector<Rule>> FetchRules(const Context& ctx, AlertStore& alerts, const ConditionFactories& conditions) {
  static const log::Logger logger = log::New("alerting.ruleReader");
  // Limits the query alone; building the rules takes no context.
  const CancelScope limited = ctx.WithTimeout(ReadTimeout);
  const Result<std::vector<models::Alert>> stored = alerts.GetAllAlertQueryHandler(limited);
  if (!stored) {
    logger.Error("Could not load alerts", "error", stored.Err());
    return stored.Err();
  }
  std::vector<Rule> rules;
  rules.reserve(stored->size());
  for (const models::Alert& alert : *stored) {
    // The error ends here, so that one broken alert doesn't keep the others from being evaluated.
    // The result may thus be shorter than what is stored, or even empty.
    if (Result<Rule> rule = NewRuleFromDBAlert(alert, conditions)) {
      rules.push_back(std::move(*rule));
    } else {
      logger.Error("Could not build alert model for rule", "ruleId", alert.Id, "error", rule.Err());
    }
  }
  return rules;
}

}  // namespace lumeris::alerting
