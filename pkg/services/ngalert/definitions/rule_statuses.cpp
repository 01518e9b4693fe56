/*
 * Sets the JSON keys of the answers about the states of alerts and rules. Both responses embed the
 * status and error fields, so these stand beside `data`, which holds either the alerts or the
 * groups of rules.
 */
#include "pkg/services/ngalert/definitions/rule_statuses.h"

namespace lumeris::ngalert::definitions {

// Empty error fields are left out, so a successful answer has just `status` and `data`.
DESCRIBE(DiscoveryBase, FIELD(Status, .json = "status"), FIELD(ErrorType, .json = "errorType,omitempty"),
         FIELD(Error, .json = "error,omitempty"));

DESCRIBE(Alert, FIELD(Labels, .json = "labels"), FIELD(Annotations, .json = "annotations"),
         FIELD(State, .json = "state"), FIELD(ActiveAt, .json = "activeAt"), FIELD(Value, .json = "value"));
DESCRIBE(AlertDiscovery, FIELD(Alerts, .json = "alerts"));
DESCRIBE(AlertResponse, EMBEDDED(DiscoveryBase), FIELD(Data, .json = "data"));

// A zero `duration` is left out, while `evaluationTime` is written even when zero.
DESCRIBE(AlertingRule, FIELD(State, .json = "state,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Query, .json = "query,omitempty"), FIELD(Duration, .json = "duration,omitempty"),
         FIELD(Annotations, .json = "annotations,omitempty"), FIELD(Alerts, .json = "alerts,omitempty"),
         FIELD(Labels, .json = "labels,omitempty"), FIELD(Health, .json = "health"),
         FIELD(LastError, .json = "lastError,omitempty"), FIELD(Type, .json = "type"),
         FIELD(LastEvaluation, .json = "lastEvaluation"), FIELD(EvaluationTime, .json = "evaluationTime"));
DESCRIBE(RuleGroup, FIELD(Name, .json = "name"), FIELD(File, .json = "file"), FIELD(Rules, .json = "rules"),
         FIELD(Interval, .json = "interval"), FIELD(LastEvaluation, .json = "lastEvaluation"),
         FIELD(EvaluationTime, .json = "evaluationTime"));
// The key is `groups`, not the member's name, so renaming the member leaves the answer unchanged.
DESCRIBE(RuleDiscovery, FIELD(RuleGroups, .json = "groups"));
DESCRIBE(RuleResponse, EMBEDDED(DiscoveryBase), FIELD(Data, .json = "data"));

}  // namespace lumeris::ngalert::definitions
