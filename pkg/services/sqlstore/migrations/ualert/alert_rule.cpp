/*
 * Ties the fields of the two rule records to their table columns and derives a rule's first
 * version row from the rule. The version table calls some columns differently, such as rule_uid
 * for uid, so MakeVersion copies field by field.
 */
#include "pkg/services/sqlstore/migrations/ualert/alert_rule.h"

namespace lumeris::ualert {

DESCRIBE(AlertRuleVersion, FIELD(RuleOrgID, .orm = "rule_org_id"), FIELD(RuleUID, .orm = "rule_uid"),
         FIELD(RuleNamespaceUID, .orm = "rule_namespace_uid"), FIELD(RuleGroup),
         FIELD(RuleGroupIndex, .orm = "rule_group_idx"), FIELD(ParentVersion), FIELD(RestoredFrom), FIELD(Version),
         FIELD(Created), FIELD(Title), FIELD(Condition), FIELD(Data), FIELD(IntervalSeconds), FIELD(NoDataState),
         FIELD(ExecErrState), FIELD(For), FIELD(Annotations), FIELD(Labels));

DESCRIBE(AlertRule, FIELD(ID, .orm = "pk autoincr 'id'"), FIELD(OrgID, .orm = "org_id"), FIELD(Title), FIELD(Condition),
         FIELD(Data), FIELD(IntervalSeconds), FIELD(Version), FIELD(UID, .orm = "uid"),
         FIELD(NamespaceUID, .orm = "namespace_uid"), FIELD(RuleGroup), FIELD(RuleGroupIndex, .orm = "rule_group_idx"),
         FIELD(NoDataState), FIELD(ExecErrState), FIELD(For), FIELD(Updated), FIELD(Annotations), FIELD(Labels));

// The number is 1 whatever the rule's own Version says. ParentVersion and RestoredFrom keep their
// default 0, and the time is converted to UTC. A field added to both records has to be copied here
// too, or it stays at its default.
AlertRuleVersion AlertRule::MakeVersion(Time now) const {
  return {
      .RuleOrgID = OrgID,
      .RuleUID = UID,
      .RuleNamespaceUID = NamespaceUID,
      .RuleGroup = RuleGroup,
      .RuleGroupIndex = RuleGroupIndex,
      .Version = 1,
      .Created = now.UTC(),
      .Title = Title,
      .Condition = Condition,
      .Data = Data,
      .IntervalSeconds = IntervalSeconds,
      .NoDataState = NoDataState,
      .ExecErrState = ExecErrState,
      .For = For,
      .Annotations = Annotations,
  };
}

}  // namespace lumeris::ualert
