/*
 * Answers for our own alerts and rules in the form of the Prometheus API. Both handlers first work
 * out the folders the caller can see and a permission check, then ask VisibleGroups for the rule
 * groups that pass, and build the answer from those groups and the states in services.States.
 * Nothing is sent to an external system. A failure to read the groups comes back in the same form
 * of answer as a success.
 */
#include "pkg/services/ngalert/api/prometheus/prometheus.h"

#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/prometheus/statuses.h"
#include "pkg/services/ngalert/api/visible_groups.h"

namespace lumeris::ngalert::api {
namespace {

using accesscontrol::FallbackOrgViewer;
using lumeris::models::ReqContext;

/// Removes the internal labels, unless the caller asks for them.
LabelOptions LabelOptionsOf(const ReqContext& c) {
  // Empty options leave the labels as they are. Otherwise the function returned below edits the
  // map it is given, and passes over internal labels that aren't in it.
  if (c.QueryBoolWithDefault("includeInternalLabels", false)) {
    return {};
  }
  return {[](models::LabelMap& labels) {
    for (const std::string_view name : models::InternalLabelNames) {
      if (const auto label = labels.find(name); label != labels.end()) {
        labels.erase(label);
      }
    }
  }};
}

// Works for both answers because they share these three fields. The status within the body has to
// be set along with the HTTP status, as clients of this API read it there.
template <class Answer>
response::NormalResponse RulesNotRead(const Error& error) {
  Answer answer;
  answer.Status = "error";
  answer.ErrorType = "server_error";
  answer.Error = text::Format("failure getting rules: %s", error);
  return response::JSON(http::StatusInternalServerError, answer);
}

}  // namespace

void PrometheusAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using middleware::RequireSignedIn;
  const accesscontrol::Middleware authorize(services.AccessControl);
  const Endpoints endpoints(routes, services.Metrics);
  endpoints.Get("/api/prometheus/zephrin/api/v1/alerts",
                authorize(RequireSignedIn, accesscontrol::ActionAlertingInstanceRead),
                std::bind_front(&PrometheusAPI::GetAlertStatuses, this));
  endpoints.Get("/api/prometheus/zephrin/api/v1/rules",
                authorize(RequireSignedIn, accesscontrol::ActionAlertingRuleRead),
                std::bind_front(&PrometheusAPI::GetRuleStatuses, this));
}

response::Response PrometheusAPI::GetAlertStatuses(ReqContext& c) const {
  const LabelOptions labelOptions = LabelOptionsOf(c);
  const Folders folders = TRY(VisibleFolders(c, services.Rules));
  const PermissionCheck check = CheckFor(c, services.AccessControl, FallbackOrgViewer);
  // The empty braces mean no panel: alerts aren't narrowed to one, unlike the rules below.
  const std::vector<VisibleGroup> groups =
      TRY_OR(VisibleGroups(c, services.Rules, folders, {}, check), RulesNotRead<definitions::AlertResponse>(error));
  definitions::AlertResponse answer{{.Status = "success"}};
  for (const VisibleGroup& group : groups) {
    for (const models::AlertRulePtr& rule : group.Rules) {
      // States are looked up through the visible rules, so those of other rules stay out. A rule
      // without states adds nothing, and with no alerts the answer is still a success.
      for (const state::StatePtr& state : services.States.GetStatesForRuleUID(c.OrgID, rule->UID)) {
        answer.Data.Alerts.push_back(ToAlert(*state, labelOptions));
      }
    }
  }
  return response::JSON(http::StatusOK, answer);
}

response::Response PrometheusAPI::GetRuleStatuses(ReqContext& c) const {
  // Read first, so that a bad panel in the query is refused before folders and rules are fetched.
  const Panel panel = TRY(RequestedPanel(c));
  const LabelOptions labelOptions = LabelOptionsOf(c);
  const Folders folders = TRY(VisibleFolders(c, services.Rules));
  const PermissionCheck check = CheckFor(c, services.AccessControl, FallbackOrgViewer);
  const std::vector<VisibleGroup> groups =
      TRY_OR(VisibleGroups(c, services.Rules, folders, panel, check), RulesNotRead<definitions::RuleResponse>(error));
  definitions::RuleResponse answer{{.Status = "success"}};
  for (const VisibleGroup& group : groups) {
    // Takes the store of states and not a list, since the states are looked up while the group is
    // converted.
    answer.Data.RuleGroups.push_back(ToRuleGroup(group, services.States, labelOptions));
  }
  return response::JSON(http::StatusOK, answer);
}

}  // namespace lumeris::ngalert::api
