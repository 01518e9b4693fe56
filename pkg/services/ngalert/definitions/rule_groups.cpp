/*
 * Maps the records of rule groups to their keys and checks their structure as they are read from
 * JSON. Each hook first fills its record through ReadWithoutHook and then looks at what came in,
 * so a failed check leaves the record filled. Nodes are checked one by one while their group is
 * being read; the group's own hook then compares them with each other. The posted and the gettable
 * records share these checks through two templates.
 */
#include "pkg/services/ngalert/definitions/rule_groups.h"

#include <algorithm>

#include "alertmanager/textform/keys.h"
#include "base/json/json.h"

namespace lumeris::ngalert::definitions {

// `expr` is written even when empty, so a rule of ours with a `for` comes out with `"expr":""`
// beside it, which ReadNode has to accept.
DESCRIBE(ApiRuleNode, KEY_IF_SET(Record, "record"), KEY_IF_SET(Alert, "alert"), KEY(Expr, "expr"),
         KEY_IF_SET(For, "for"), KEY_IF_SET(Labels, "labels"), KEY_IF_SET(Annotations, "annotations"));

DESCRIBE(PostableZephrinRule, KEY(Title, "title"), KEY(Condition, "condition"), KEY(Data, "data"), KEY(UID, "uid"),
         KEY(NoDataState, "no_data_state"), KEY(ExecErrState, "exec_err_state"));

DESCRIBE(GettableZephrinRule, KEY(ID, "id"), KEY(OrgID, "orgId"), KEY(Title, "title"), KEY(Condition, "condition"),
         KEY(Data, "data"), KEY(Updated, "updated"), KEY(IntervalSeconds, "intervalSeconds"), KEY(Version, "version"),
         KEY(UID, "uid"), KEY(NamespaceUID, "namespace_uid"), KEY(NamespaceID, "namespace_id"),
         KEY(RuleGroup, "rule_group"), KEY(NoDataState, "no_data_state"), KEY(ExecErrState, "exec_err_state"),
         KEY_IF_SET(Provenance, "provenance"));

DESCRIBE(PostableExtendedRuleNode, FIELD(ApiRuleNode, .json = ",inline", .yaml = ",inline"),
         KEY_IF_SET(ZephrinManagedAlert, "zephrin_alert"));
DESCRIBE(GettableExtendedRuleNode, FIELD(ApiRuleNode, .json = ",inline", .yaml = ",inline"),
         KEY_IF_SET(ZephrinManagedAlert, "zephrin_alert"));

// A zero interval isn't written, so a group read with `"interval":"0s"` comes out like one without
// the key.
DESCRIBE(PostableRuleGroupConfig, KEY(Name, "name"), KEY_IF_SET(Interval, "interval"), KEY(Rules, "rules"));
DESCRIBE(GettableRuleGroupConfig, KEY(Name, "name"), KEY_IF_SET(Interval, "interval"),
         KEY_IF_SET(SourceTenants, "source_tenants"), KEY(Rules, "rules"));

DESCRIBE(EvalQueriesPayload, FIELD(Data, .json = "data"), FIELD(Now, .json = "now"));
DESCRIBE(EvalAlertConditionCommand, FIELD(Condition, .json = "condition"), FIELD(Data, .json = "data"),
         FIELD(Now, .json = "now"));
DESCRIBE(TestRulePayload, FIELD(Expr, .json = "expr,omitempty"),
         FIELD(ZephrinManagedCondition, .json = "zephrin_condition,omitempty"));

namespace {

template <class Node>
Result<> ReadNode(json::Reader& reader, Node& node) {
  TRY(json::ReadWithoutHook(reader, node));
  const auto& prometheusStyle = node.ApiRuleNode;
  if (!prometheusStyle && !node.ZephrinManagedAlert) {
    return errors::New("cannot have empty rule");
  }
  // A rule of ours may have `for`, labels and annotations beside it, so the presence of
  // ApiRuleNode alone is no conflict; a filled `expr` or `record` is.
  if (prometheusStyle && node.ZephrinManagedAlert &&
      (!prometheusStyle->Expr.empty() || !prometheusStyle->Record.empty())) {
    return errors::New("cannot have both Prometheus style rules and Lumeris rules together");
  }
  return {};
}

template <class Group>
Result<> ReadGroup(json::Reader& reader, Group& group) {
  TRY(json::ReadWithoutHook(reader, group));
  const auto isOurs = [](const auto& node) { return node.ZephrinManagedAlert.has_value(); };
  // Either no rule or every rule must be ours. With one of two, any_of holds and all_of doesn't,
  // so the group is refused; an empty group passes because any_of is false.
  if (std::ranges::any_of(group.Rules, isOurs) && !std::ranges::all_of(group.Rules, isOurs)) {
    return errors::New("cannot mix Lumeris & Prometheus style rules");
  }
  return {};
}

}  // namespace

Result<> PostableExtendedRuleNode::ReadJSON(json::Reader& reader) {
  return ReadNode(reader, *this);
}

Result<> GettableExtendedRuleNode::ReadJSON(json::Reader& reader) {
  return ReadNode(reader, *this);
}

Result<> PostableRuleGroupConfig::ReadJSON(json::Reader& reader) {
  return ReadGroup(reader, *this);
}

Result<> GettableRuleGroupConfig::ReadJSON(json::Reader& reader) {
  return ReadGroup(reader, *this);
}

Backend PostableRuleGroupConfig::Type() const {
  // The first rule speaks for the whole group, which holds because ReadGroup refuses mixed ones. A
  // group put together in code has to keep to that itself.
  return Rules.empty() || Rules.front().ZephrinManagedAlert ? Backend::Zephrin : Backend::Vindra;
}

Result<> EvalAlertConditionCommand::ReadJSON(json::Reader& reader) {
  TRY(json::ReadWithoutHook(reader, *this));
  if (Condition.empty()) {
    return errors::New("missing condition");
  }
  return Data.empty() ? errors::New("missing data") : Result<>();
}

Result<> TestRulePayload::ReadJSON(json::Reader& reader) {
  TRY(json::ReadWithoutHook(reader, *this));
  // Exactly one of the two must be given, and Type() relies on it by looking at Expr alone. A
  // faulty condition has already failed in its own hook by now, so its error comes first.
  if (!Expr.empty() && ZephrinManagedCondition) {
    return errors::New("cannot mix Lumeris & Prometheus style expressions");
  }
  return Expr.empty() && !ZephrinManagedCondition
             ? errors::New("missing either Lumeris or Prometheus style expressions")
             : Result<>();
}

}  // namespace lumeris::ngalert::definitions
