/*
 * Turns a legacy alert and its translated condition into a rule in memory; nothing is stored here.
 * The two state settings are translated by separate tables, and a value that either doesn't know
 * fails the whole rule. Title and group name are set together, both here and when a clash forces
 * another title.
 */
#include "pkg/services/sqlstore/migrations/ualert/rules.h"

#include <algorithm>

#include "pkg/services/sqlstore/migrations/ualert/titles.h"

namespace lumeris::ualert {
namespace {

// The title column holds 190 characters. Counting bytes is stricter, as no character takes less
// than one.
constexpr size_t MaxTitleBytes = 190;

// A tag whose value is no string, such as 3, becomes an empty label.
std::map<std::string, std::string> LabelsFrom(const json::Value& tags) {
  std::map<std::string, std::string> labels;
  for (const json::Member& tag : tags.Members()) {
    labels[std::string(tag.Key())] = tag.GetValue().AsString().value_or("");
  }
  return labels;
}

// Matches exact lower case. For "keep_state" SilencesFor adds a silence, since the rule will
// report NoData.
Result<std::string> TransNoData(std::string_view state) {
  if (state == "ok") {
    return "OK";
  }
  if (state == "alerting") {
    return "Alerting";
  }
  if (state.empty() || state == "no_data" || state == "keep_state") {
    return "NoData";
  }
  return errors::Format("unrecognized No Data setting %v", state);
}

// Here "keep_state" becomes Error, again with a silence, and "no_data" is refused.
Result<std::string> TransExecErr(std::string_view state) {
  if (state == "ok") {
    return "OK";
  }
  if (state.empty() || state == "alerting") {
    return "Alerting";
  }
  if (state == "keep_state") {
    return "Error";
  }
  return errors::Format("unrecognized Execution Error setting %v", state);
}

}  // namespace

Result<AlertRule> MakeAlertRule(Condition condition, const DashAlert& alert, std::string uid, std::string folderUID,
                                Time now) {
  // Intervals are rounded down to a multiple of this but not below it: 65 becomes 60, and -5
  // becomes 10.
  constexpr int64_t BaseInterval = 10;
  const DashAlertSettings& settings = alert.ParsedSettings;
  // Fields are initialised in order, so the title reads uid before it is moved from.
  AlertRule rule{
      .OrgID = alert.OrgId,
      .Title = alert.Name.size() > MaxTitleBytes ? TitleEndingIn(alert.Name, "_" + uid, MaxTitleBytes) : alert.Name,
      .Condition = std::move(condition.Condition),
      .Data = std::move(condition.Data),
      .IntervalSeconds = std::max(alert.Frequency - alert.Frequency % BaseInterval, BaseInterval),
      .Version = 1,
      .UID = std::move(uid),
      .NamespaceUID = std::move(folderUID),
      .RuleGroupIndex = 1,
      .For = alert.For,
      .Updated = now.UTC(),
      .Annotations = {{"__dashboardUid__", alert.DashboardUID},
                      {"__panelId__", std::to_string(alert.PanelId)},
                      {"__alertId__", std::to_string(alert.Id)},
                      {"message", alert.Message}},
      .Labels = LabelsFrom(settings.AlertRuleTags)};
  rule.RuleGroup = rule.Title;
  rule.NoDataState = TRY(TransNoData(settings.NoDataState));
  rule.ExecErrState = TRY(TransExecErr(settings.ExecutionErrorState));
  // Set after the tags, so a tag "rule_uid" can't replace it.
  rule.Labels["rule_uid"] = rule.UID;
  return rule;
}

void MakeTitleUnique(AlertRule& rule) {
  rule.Title = TitleEndingIn(rule.Title, " " + rule.UID, MaxTitleBytes);
  rule.RuleGroup = rule.Title;
}

}  // namespace lumeris::ualert
