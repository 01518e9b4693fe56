#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/value.h"
#include "base/records/records.h"
#include "base/text/text_type.h"
#include "base/time/time.h"
#include "pkg/services/ngalert/models/provenance.h"

namespace lumeris::cmputil {
struct DiffReport;
}
namespace lumeris::tasks {
class Clock;
}

/// The records of unified alerting.
namespace lumeris::ngalert::models {

inline constexpr errors::Named ErrAlertRuleMissing{"could not find alert rule"};
inline constexpr errors::Named ErrAlertRuleUIDGeneration{"failed to generate alert rule UID"};
inline constexpr errors::Named ErrNamespaceEditDenied{"user does not have permissions to edit the namespace"};
inline constexpr errors::Named ErrNamespaceRuleGroupMissing{"rule group not found under this namespace"};
inline constexpr errors::Named ErrAlertRuleInvalid{"invalid alert rule"};
inline constexpr errors::Named ErrAlertRuleTitleConflict{
    "a conflicting alert rule is found: rule title under the same organisation and folder should be unique"};
inline constexpr errors::Named ErrQuotaExceeded{"quota has been exceeded"};
inline constexpr errors::Named ErrQueryExprMissing{"no `expr` property in the query model"};

using LabelMap = std::map<std::string, std::string, std::less<>>;

/// Changes labels, a copy of the rule's or state's, before they are shown.
using LabelOption = std::function<void(LabelMap&)>;

inline constexpr std::string_view RuleUIDLabel = "__alert_rule_uid__";
inline constexpr std::string_view NamespaceUIDLabel = "__alert_rule_namespace_uid__";
inline constexpr std::string_view DashboardUIDAnnotation = "__dashboardUid__";
inline constexpr std::string_view PanelIDAnnotation = "__panelId__";
inline constexpr std::string_view ImageTokenAnnotation = "__alertImageToken__";
inline constexpr std::string_view ValuesAnnotation = "__value_string__";  ///< The numbers behind the alert, for people.
inline constexpr std::string_view FolderTitleLabel = "zephrin_folder";

/// Labels that every alert carries and that lists of alerts and rules don't show.
inline const std::set<std::string_view> InternalLabelNames{RuleUIDLabel, NamespaceUIDLabel};
/// Annotations that a state keeps when a new evaluation doesn't bring them.
inline const std::set<std::string_view> InternalAnnotationNames{DashboardUIDAnnotation, PanelIDAnnotation,
                                                                ImageTokenAnnotation};

/// What a rule becomes when its queries find nothing. A stored one may hold any text.
struct NoDataState : text::TextType<NoDataState> {
  using TextType::TextType;
};
RECORD(NoDataState);

inline const NoDataState NoDataStateNoData{"NoData"};
inline const NoDataState NoDataStateAlerting{"Alerting"};
inline const NoDataState NoDataStateOK{"OK"};

/// Refuses every other text than "NoData", "Alerting" and "OK".
Result<NoDataState> NoDataStateFromString(std::string_view text);

/// What a rule becomes when its evaluation fails. A stored one may hold any text.
struct ExecutionErrorState : text::TextType<ExecutionErrorState> {
  using TextType::TextType;
};
RECORD(ExecutionErrorState);

inline const ExecutionErrorState ExecutionErrorStateError{"Error"};
inline const ExecutionErrorState ExecutionErrorStateAlerting{"Alerting"};
inline const ExecutionErrorState ExecutionErrorStateOK{"OK"};

/// Refuses every other text than "Error", "Alerting" and "OK".
Result<ExecutionErrorState> ErrStateFromString(std::string_view text);

/// Counts back from the time of an evaluation. JSON and YAML have both ends in seconds.
struct RelativeTimeRange {
  Duration From{};
  Duration To{};

  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);
  Result<> WriteYAML(yaml::Writer& writer) const;
  Result<> ReadYAML(const yaml::Node& node);
};
RECORD(RelativeTimeRange);

/// A query of a data source, or an expression.
struct AlertQuery {
  std::string RefID;
  std::string QueryType;
  models::RelativeTimeRange RelativeTimeRange;
  std::string DatasourceUID;
  json::Raw Model;  ///< As the data source or the expression reads it.

  bool IsExpression() const;

  /// The model's property "expr". `ErrQueryExprMissing` when it has none.
  Result<std::string> GetQuery() const;

  /// The model as it is sent and saved: with its keys in order, and with "maxDataPoints" and "intervalMs" even where
  /// it says nothing of them. Fails when it is no object.
  Result<std::string> GetModel() const;

  /// Brings the query into the form in which it is saved, and refuses a time range that ends before it starts.
  Result<> PreSave();
};
RECORD(AlertQuery);

/// What decides a rule's state.
struct Condition {
  std::string Condition;  ///< The reference id of the query or expression.
  std::vector<AlertQuery> Data;
};
RECORD(Condition);

struct AlertRuleKey {
  int64_t OrgID = 0;
  std::string UID;

  std::string String() const;
  auto operator<=>(const AlertRuleKey&) const = default;
};
RECORD(AlertRuleKey);

struct AlertRuleKeyWithVersion : AlertRuleKey {
  int64_t Version = 0;
  int64_t ID = 0;  ///< The rule's. One that is deleted and made anew can have the same uid and version.

  auto operator<=>(const AlertRuleKeyWithVersion&) const = default;
};
RECORD(AlertRuleKeyWithVersion);

struct AlertRuleGroupKey {
  int64_t OrgID = 0;
  std::string NamespaceUID;
  std::string RuleGroup;

  std::string String() const;
  auto operator<=>(const AlertRuleGroupKey&) const = default;
};

/// A row of the table "alert_rule".
struct AlertRule {
  int64_t ID = 0;
  int64_t OrgID = 0;
  std::string Title;
  std::string Condition;         ///< The reference id of the query or expression that decides.
  std::vector<AlertQuery> Data;  ///< In the author's order.
  Time Updated;
  int64_t IntervalSeconds = 0;  ///< Its group's.
  int64_t Version = 0;          ///< Each save raises it.
  int64_t Regroupings = 0;      ///< How many of its versions have changed nothing but its group and its place there.
  std::string UID;
  std::string NamespaceUID;  ///< The uid of its folder.
  std::optional<std::string> DashboardUID;
  std::optional<int64_t> PanelID;
  std::string RuleGroup;
  int64_t RuleGroupIndex = 0;
  models::NoDataState NoDataState;
  ExecutionErrorState ExecErrState;
  Duration For{};  ///< How long the condition must hold. -1 ns in a partial rule that doesn't say.
  LabelMap Annotations;
  LabelMap Labels;

  static std::string_view ResourceType() { return "alertRule"; }
  const std::string& ResourceID() const { return UID; }

  AlertRuleKey GetKey() const { return {OrgID, UID}; }
  AlertRuleGroupKey GetGroupKey() const { return {OrgID, NamespaceUID, RuleGroup}; }
  models::Condition GetEvalCondition() const { return {Condition, Data}; }

  /// Whether this is `earlier`, or a later version that differs only by regroupings. Then its alerts go on.
  bool Continues(const AlertRule& earlier) const {
    return ID == earlier.ID && Version - Regroupings == earlier.Version - earlier.Regroupings;
  }

  /// Empty for none.
  std::string GetDashboardUID() const { return DashboardUID.value_or(""); }
  /// -1 for none.
  int64_t GetPanelID() const { return PanelID.value_or(-1); }

  /// A copy with the options applied in their order.
  LabelMap GetLabels(const std::vector<LabelOption>& options) const;

  /// Links the rule to the dashboard panel that its annotations name. Fails when they name only half of one.
  Result<> SetDashboardAndPanelFromAnnotations();

  /// Brings all queries into the form in which they are saved, and stamps `Updated`.
  Result<> PreSave(const tasks::Clock& clock);

  /// What `other` has different, but for the fields of these names. Queries are compared as they would be saved: people
  /// send them back without what saving adds, and with their keys in any order. The dashboard "" and the panel 0, which
  /// files give to rules that have none, are none.
  cmputil::DiffReport Diff(const AlertRule& other, const std::vector<std::string_view>& ignored = {}) const;
};
RECORD(AlertRule);

/// A rule as it is stored. Whoever holds it shares it with others, also other tasks, and changes a copy.
using AlertRulePtr = std::shared_ptr<const AlertRule>;

struct RulesGroup : std::vector<AlertRulePtr> {
  using vector::vector;

  /// Rules with the same index are sorted by their ids.
  void SortByGroupIndex();
};

/// A group as provisioning sees it.
struct AlertRuleGroup {
  std::string Title;
  std::string FolderUID;
  int64_t Interval = 0;  ///< Seconds.
  models::Provenance Provenance;
  std::vector<AlertRule> Rules;
};

/// Fills what the partial rule leaves empty from the stored one: title, condition with queries, interval, folder,
/// group, `NoDataState`, `ExecErrState` and `For`. Also the link to a panel, unless the stored rule has it by
/// annotations: files can link a rule without them, and clients that send the rule back don't see such a link.
void PatchPartialAlertRule(const AlertRule& existing, AlertRule& partial);

/// `ErrAlertRuleInvalid` unless the interval is a positive multiple of the scheduler's. Both in seconds.
Result<> ValidateRuleGroupInterval(int64_t interval, int64_t baseInterval);

// Zero and empty fields don't filter, unless a comment says otherwise.

struct GetAlertRuleByUIDQuery {
  std::string UID;    ///< Always filters.
  int64_t OrgID = 0;  ///< Always filters.
};

struct GetAlertRulesGroupByRuleUIDQuery {
  std::string UID;    ///< Always filters.
  int64_t OrgID = 0;  ///< Always filters.
};

struct ListAlertRulesQuery {
  int64_t OrgID = 0;  ///< Negative: all organisations.
  std::vector<std::string> NamespaceUIDs;
  std::string RuleGroup;
  std::string DashboardUID;
  int64_t PanelID = 0;  ///< Only together with a dashboard.
};

}  // namespace lumeris::ngalert::models
