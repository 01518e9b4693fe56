/*
 * Tells the records library how rules and their keys are laid out, and holds the steps that turn a
 * rule someone sent into one that can be stored. Gaps are filled from the stored rule, a panel
 * link is taken from annotations, the queries are put in their saved form and the time is stamped.
 * These steps change the rule in place, while the label getter works on a copy. Bad input comes
 * back as a failed `Result`.
 */
#include "pkg/services/ngalert/models/alert_rule.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/text/numbers.h"
#include "base/time/duration_text.h"

namespace lumeris::ngalert::models {
namespace {

// `kind` serves only the message: the text "NoData" given for an execution error state fails with
// "unknown Error state option NoData".
template <class Option>
Result<Option> OptionFrom(std::string_view text, std::initializer_list<Option> known, std::string_view kind) {
  const Option option(text);
  if (std::ranges::find(known, option) == known.end()) {
    return errors::Format("unknown %s state option %s", kind, text);
  }
  return option;
}

}  // namespace

DESCRIBE_AS(NoDataState, std::string);
DESCRIBE_AS(ExecutionErrorState, std::string);

DESCRIBE(AlertRuleKey, FIELD(OrgID, .orm = "'org_id'"), FIELD(UID, .orm = "'uid'"));
DESCRIBE(AlertRuleKeyWithVersion, EMBEDDED(AlertRuleKey), FIELD(Version), FIELD(ID, .orm = "'id'"));

// The index has its column spelled out because `rule_group_idx` can't be derived from the field's
// name.
DESCRIBE(AlertRule, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "'org_id'"), FIELD(Title),
         FIELD(Condition), FIELD(Data), FIELD(Updated), FIELD(IntervalSeconds),
         FIELD(Version, .orm = "version 'version'"), FIELD(Regroupings), FIELD(UID, .orm = "'uid'"),
         FIELD(NamespaceUID, .orm = "'namespace_uid'"), FIELD(DashboardUID, .orm = "'dashboard_uid'"),
         FIELD(PanelID, .orm = "'panel_id'"), FIELD(RuleGroup), FIELD(RuleGroupIndex, .orm = "'rule_group_idx'"),
         FIELD(NoDataState), FIELD(ExecErrState), FIELD(For), FIELD(Annotations), FIELD(Labels));

Result<NoDataState> NoDataStateFromString(std::string_view text) {
  return OptionFrom(text, {NoDataStateNoData, NoDataStateAlerting, NoDataStateOK}, "NoData");
}

Result<ExecutionErrorState> ErrStateFromString(std::string_view text) {
  return OptionFrom(text, {ExecutionErrorStateError, ExecutionErrorStateAlerting, ExecutionErrorStateOK}, "Error");
}

std::string AlertRuleKey::String() const {
  return text::Format("{orgID: %d, UID: %s}", OrgID, UID);
}

std::string AlertRuleGroupKey::String() const {
  return text::Format("{orgID: %d, namespaceUID: %s, groupName: %s}", OrgID, NamespaceUID, RuleGroup);
}

LabelMap AlertRule::GetLabels(const std::vector<LabelOption>& options) const {
  LabelMap labels = Labels;
  // A later option sees what earlier ones changed, so their order can matter.
  for (const LabelOption& option : options) {
    option(labels);
  }
  return labels;
}

Result<> AlertRule::SetDashboardAndPanelFromAnnotations() {
  // A missing annotation and an empty one both give "", so the checks below treat them alike.
  const auto annotation = [&](std::string_view name) {
    const auto found = Annotations.find(name);
    return found != Annotations.end() ? found->second : std::string();
  };
  const std::string dashboard = annotation(DashboardUIDAnnotation);
  const std::string panel = annotation(PanelIDAnnotation);
  // A rule without these annotations keeps the link it has, which may have been set in another
  // way.
  if (dashboard.empty() && panel.empty()) {
    return {};
  }
  if (dashboard.empty() || panel.empty()) {
    return errors::Format("both annotations %s and %s must be specified", DashboardUIDAnnotation, PanelIDAnnotation);
  }
  // The number is parsed before either field is written, so a panel like "x" leaves the old link
  // whole.
  PanelID = TRY_OR(text::ParseInt(panel),
                   errors::Format("annotation %s must be a valid integer Panel ID", PanelIDAnnotation));
  DashboardUID = dashboard;
  return {};
}

Result<> AlertRule::PreSave(const tasks::Clock& clock) {
  for (AlertQuery& query : Data) {
    TRY_OR(query.PreSave(), errors::Format("invalid alert query %s: %w", query.RefID, error));
  }
  // Reached only when every query has passed; a failed rule keeps its old time, though queries
  // before the faulty one are already changed.
  Updated = clock.Now();
  return {};
}

void RulesGroup::SortByGroupIndex() {
  // The sort isn't stable, so the id settles ties: (index 2, id 5), (1, 9), (1, 3) become ids 3,
  // 9, 5.
  std::ranges::sort(*this, {}, [](const AlertRulePtr& rule) { return std::pair(rule->RuleGroupIndex, rule->ID); });
}

void PatchPartialAlertRule(const AlertRule& existing, AlertRule& partial) {
  // A value equal to `missing` counts as not given, so a patch can't set a title to "".
  const auto fill = [&](auto AlertRule::* field, const auto& missing) {
    if (partial.*field == missing) {
      partial.*field = existing.*field;
    }
  };
  fill(&AlertRule::Title, "");
  // The condition names a query by its reference id, so both are taken together. A partial rule
  // with condition "C" but no queries gets the stored condition too, or "C" might name nothing.
  if (partial.Condition.empty() || partial.Data.empty()) {
    partial.Condition = existing.Condition;
    partial.Data = existing.Data;
  }
  fill(&AlertRule::IntervalSeconds, 0);
  fill(&AlertRule::NamespaceUID, "");
  fill(&AlertRule::RuleGroup, "");
  fill(&AlertRule::ExecErrState, ExecutionErrorState());
  fill(&AlertRule::NoDataState, models::NoDataState());
  // Zero is a real choice here, to fire without waiting, so another value has to mark a gap.
  fill(&AlertRule::For, -1ns);
  // Dashboard and panel move as a pair. If the stored link came from annotations and the sender
  // dropped them, the link goes as well.
  if (!partial.DashboardUID && !existing.Annotations.contains(DashboardUIDAnnotation)) {
    partial.DashboardUID = existing.DashboardUID;
    partial.PanelID = existing.PanelID;
  }
}

Result<> ValidateRuleGroupInterval(int64_t interval, int64_t baseInterval) {
  // The sign needs its own test, as 0 and -10 also leave no remainder with 10. `baseInterval` is
  // the divisor and must not be zero.
  if (interval <= 0 || interval % baseInterval != 0) {
    return errors::Format("%w: interval (%v) should be non-zero and divided exactly by scheduler interval: %v",
                          ErrAlertRuleInvalid, SpanOf(interval, 1s), baseInterval);
  }
  return {};
}

}  // namespace lumeris::ngalert::models
