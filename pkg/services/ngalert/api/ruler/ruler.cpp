#include "pkg/services/ngalert/api/ruler/ruler.h"

#include <algorithm>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/api/apierrors/apierrors.h"
#include "pkg/api/request/request.h"
#include "pkg/middleware/guards.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/datasources/errors.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/api/endpoints.h"
#include "pkg/services/ngalert/api/ruler/validation.h"
#include "pkg/services/ngalert/definitions/rule_groups.h"
#include "pkg/services/ngalert/eval/eval.h"
#include "pkg/services/ngalert/schedule/schedule.h"
#include "pkg/services/ngalert/store/deltas.h"
#include "pkg/services/ngalert/store/provenances.h"
#include "pkg/services/ngalert/store/rules.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::ngalert::api {
namespace {

using accesscontrol::FallbackOrgAdminOrEditor;
using accesscontrol::FallbackOrgViewer;
using definitions::Backend;
using definitions::GettableExtendedRuleNode;
using definitions::GettableRuleGroupConfig;
using lumeris::models::Folder;
using lumeris::models::ReqContext;
using models::AlertRule;
using models::AlertRulePtr;
using models::RulesGroup;

constexpr std::string_view FailedToUpdate = "failed to update rule group";

response::NormalResponse ToNamespaceErrorResponse(const Error& error) {
  if (error.Is(models::ErrNamespaceEditDenied)) {
    return ErrResp(http::StatusForbidden, error, error.Text());
  }
  if (error.Is(dashboards::ErrDashboardIdentifierMissing)) {
    return ErrResp(http::StatusBadRequest, error, error.Text());
  }
  return apierrors::ToFolderErrorResponse(error);
}

models::Provenance ProvenanceOf(const AlertRule& rule, const Provenances& provenances) {
  const auto found = provenances.find(rule.UID);
  return found != provenances.end() ? found->second : models::ProvenanceNone;
}

bool IsProvisioned(const RulesGroup& group, const Provenances& provenances) {
  return std::ranges::any_of(
      group, [&](const AlertRulePtr& rule) { return ProvenanceOf(*rule, provenances) != models::ProvenanceNone; });
}

GettableExtendedRuleNode ToGettableExtendedRuleNode(const AlertRule& rule, int64_t folderID,
                                                    const Provenances& provenances) {
  return {
      .ApiRuleNode = definitions::ApiRuleNode{.For = rule.For, .Labels = rule.Labels, .Annotations = rule.Annotations},
      .ZephrinManagedAlert = definitions::GettableZephrinRule{.ID = rule.ID,
                                                              .OrgID = rule.OrgID,
                                                              .Title = rule.Title,
                                                              .Condition = rule.Condition,
                                                              .Data = rule.Data,
                                                              .Updated = rule.Updated,
                                                              .IntervalSeconds = rule.IntervalSeconds,
                                                              .Version = rule.Version,
                                                              .UID = rule.UID,
                                                              .NamespaceUID = rule.NamespaceUID,
                                                              .NamespaceID = folderID,
                                                              .RuleGroup = rule.RuleGroup,
                                                              .NoDataState = rule.NoDataState,
                                                              .ExecErrState = rule.ExecErrState,
                                                              .Provenance = ProvenanceOf(rule, provenances)}};
}

/// A group in an answer. Its records are made as it is written, since those of all rules together take more memory than
/// the answer.
struct AnsweredGroup {
  std::string Name;
  RulesGroup Rules;
  int64_t FolderID = 0;
  const Provenances* ByUID = nullptr;

  Result<> WriteJSON(json::Writer& writer) const {
    GettableRuleGroupConfig group{.Name = Name};
    if (!Rules.empty()) {
      group.Interval = SpanOf(Rules.front()->IntervalSeconds, 1s);
    }
    for (const AlertRulePtr& rule : Rules) {
      group.Rules.push_back(ToGettableExtendedRuleNode(*rule, FolderID, *ByUID));
    }
    return json::Write(writer, group);
  }
};
DESCRIBE_OPAQUE(AnsweredGroup);

/// Groups by the titles of their folders.
using AnsweredNamespaces = std::map<std::string, std::vector<AnsweredGroup>>;

response::NormalResponse ToDeletionErrorResponse(const Error& error) {
  const int status = error.Is(ErrUserNotAuthorized)    ? http::StatusUnauthorized
                     : error.Is(ErrTouchesProvisioned) ? http::StatusBadRequest
                                                       : http::StatusInternalServerError;
  return ErrResp(status, error, "failed to delete rule group");
}

response::NormalResponse ToUpdateErrorResponse(const Error& error) {
  if (error.Is(dashboards::ErrFolderNotFound)) {
    return ToNamespaceErrorResponse(error);
  }
  if (error.Is(models::ErrAlertRuleMissing)) {
    return ErrResp(http::StatusNotFound, error, FailedToUpdate);
  }
  if (error.Is(models::ErrAlertRuleInvalid) || error.Is(ErrTouchesProvisioned)) {
    return ErrResp(http::StatusBadRequest, error, FailedToUpdate);
  }
  if (error.Is(models::ErrQuotaExceeded)) {
    return ErrResp(http::StatusForbidden, error);
  }
  if (error.Is(ErrUserNotAuthorized)) {
    return ErrResp(http::StatusUnauthorized, error);
  }
  if (error.Is(store::ErrVersionConflict)) {
    return ErrResp(http::StatusConflict, error);
  }
  return ErrResp(http::StatusInternalServerError, error, FailedToUpdate);
}

}  // namespace

void RulerAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace accesscontrol;  // NOLINT(google-build-using-namespace): the actions.
  using middleware::RequireEditorRole;
  using middleware::RequireSignedIn;
  const Middleware authorize(services.AccessControl);
  const std::string folder = dashboards::FolderScopes.GetResourceScopeName(Parameter(":Namespace"));
  const Endpoints endpoints(routes, services.Metrics);

  const web::Handler mayRead = authorize(RequireSignedIn, {ActionAlertingRuleRead, folder});
  endpoints.Get("/api/ruler/zephrin/api/v1/rules", authorize(RequireSignedIn, ActionAlertingRuleRead),
                std::bind_front(&RulerAPI::GetRules, this));
  endpoints.Get("/api/ruler/zephrin/api/v1/rules/:Namespace", mayRead,
                std::bind_front(&RulerAPI::GetNamespaceRules, this));
  endpoints.Get("/api/ruler/zephrin/api/v1/rules/:Namespace/:Groupname", mayRead,
                std::bind_front(&RulerAPI::GetRuleGroup, this));

  const web::Handler mayDelete = authorize(RequireEditorRole, {ActionAlertingRuleDelete, folder});
  endpoints.Delete("/api/ruler/zephrin/api/v1/rules/:Namespace", mayDelete,
                   std::bind_front(&RulerAPI::DeleteRules, this));
  endpoints.Delete("/api/ruler/zephrin/api/v1/rules/:Namespace/:Groupname", mayDelete,
                   std::bind_front(&RulerAPI::DeleteRules, this));

  // What exactly the caller wants to do with the rules shows only when they are compared with the stored ones.
  const web::Handler mayChange = authorize(
      RequireSignedIn, EvalAny(Evaluator(ActionAlertingRuleWrite, folder), Evaluator(ActionAlertingRuleCreate, folder),
                               Evaluator(ActionAlertingRuleDelete, folder)));
  endpoints.Post("/api/ruler/zephrin/api/v1/rules/:Namespace", mayChange,
                 std::bind_front(&RulerAPI::PostRuleGroup, this));
}

response::OrAnswer<Folder> RulerAPI::Namespace(const ReqContext& c, bool toSave) const {
  return TRY_OR(services.Rules.GetNamespaceByTitle(c.Ctx(), request::Param(c, ":Namespace"), c.OrgID, c.User(), toSave),
                ToNamespaceErrorResponse(error));
}

Result<Provenances> RulerAPI::GetProvenances(const Context& ctx, int64_t orgID) const {
  return services.Provenances.GetProvenances(ctx, orgID, AlertRule::ResourceType());
}

response::Response RulerAPI::GetRules(ReqContext& c) const {
  constexpr std::string_view Failed = "failed to get alert rules";
  const Folders folders = TRY(VisibleFolders(c, services.Rules));
  AnsweredNamespaces answer;
  if (folders.empty()) {
    logger.Debug("user has no access to any namespaces");
    return response::JSON(http::StatusOK, answer);
  }
  const Panel panel = TRY(RequestedPanel(c));
  const PermissionCheck check = CheckFor(c, services.AccessControl, FallbackOrgViewer);
  std::vector<VisibleGroup> groups = TRY_OR(VisibleGroups(c, services.Rules, folders, panel, check),
                                            ErrResp(http::StatusInternalServerError, error, Failed));
  const Provenances provenances =
      TRY_OR(GetProvenances(c.Ctx(), c.OrgID), ErrResp(http::StatusInternalServerError, error, Failed));
  for (VisibleGroup& group : groups) {
    answer[group.Folder.Title].push_back(
        {std::move(group.Name), std::move(group.Rules), group.Folder.Id, &provenances});
  }
  return response::JSON(http::StatusOK, answer);
}

response::Response RulerAPI::GetNamespaceRules(ReqContext& c) const {
  const std::string& title = request::Param(c, ":Namespace");
  const Folder folder = TRY(Namespace(c, /*toSave=*/false));
  const RulesGroup rules =
      TRY_OR(services.Rules.ListAlertRules(c.Ctx(), {.OrgID = c.OrgID, .NamespaceUIDs = {folder.Uid}}),
             ErrResp(http::StatusInternalServerError, error, FailedToUpdate));
  const Provenances provenances =
      TRY_OR(GetProvenances(c.Ctx(), c.OrgID),
             ErrResp(http::StatusInternalServerError, error, "failed to get provenance for rule group"));
  const PermissionCheck check = CheckFor(c, services.AccessControl, FallbackOrgViewer);
  AnsweredNamespaces answer;
  for (auto& [key, group] : ByGroup(rules)) {
    if (AuthorizeDatasourceAccess(group, check)) {
      answer[title].push_back({key.RuleGroup, std::move(group), folder.Id, &provenances});
    }
  }
  return response::JSON(http::StatusAccepted, answer);
}

response::Response RulerAPI::GetRuleGroup(ReqContext& c) const {
  constexpr std::string_view Failed = "failed to get group alert rules";
  const std::string& name = request::Param(c, ":Groupname");
  const Folder folder = TRY(Namespace(c, /*toSave=*/false));
  const RulesGroup rules = TRY_OR(
      services.Rules.ListAlertRules(c.Ctx(), {.OrgID = c.OrgID, .NamespaceUIDs = {folder.Uid}, .RuleGroup = name}),
      ErrResp(http::StatusInternalServerError, error, Failed));
  const Provenances provenances =
      TRY_OR(GetProvenances(c.Ctx(), c.OrgID), ErrResp(http::StatusInternalServerError, error, Failed));
  if (!AuthorizeDatasourceAccess(rules, CheckFor(c, services.AccessControl, FallbackOrgViewer))) {
    return ErrResp(http::StatusUnauthorized,
                   errors::Format("%w to access the group because it does not have access to one or many data sources "
                                  "one or many rules in the group use",
                                  ErrUserNotAuthorized));
  }
  return response::JSON(http::StatusAccepted, AnsweredGroup{name, rules, folder.Id, &provenances});
}

response::Response RulerAPI::DeleteRules(ReqContext& c) const {
  const Folder folder = TRY(Namespace(c, /*toSave=*/true));
  const Provenances provenances =
      TRY_OR(GetProvenances(c.Ctx(), c.OrgID),
             ErrResp(http::StatusInternalServerError, error, "failed to fetch provenances of alert rules"));
  const models::AlertRuleGroupKey key{c.OrgID, folder.Uid, request::Param(c, ":Groupname")};
  const std::vector<models::AlertRuleKey> deleted =
      TRY_OR(services.DB.FromSharedTransaction(
                 c.Ctx(), [&](const Context& ctx) { return DeleteGroups(ctx, c, key, provenances); }),
             ToDeletionErrorResponse(error));
  if (!deleted.empty()) {
    logger.Debug("rules have been deleted from the store. updating scheduler", "namespace", folder.Title, "group",
                 key.RuleGroup);
    services.Schedule.DeleteAlertRule(deleted);
  }
  return Accepted("rules deleted");
}

Result<std::vector<models::AlertRuleKey>> RulerAPI::DeleteGroups(const Context& ctx, const ReqContext& c,
                                                                 const models::AlertRuleGroupKey& key,
                                                                 const Provenances& provenances) const {
  const RulesGroup rules = TRY(services.Rules.ListAlertRules(
      ctx, {.OrgID = key.OrgID, .NamespaceUIDs = {key.NamespaceUID}, .RuleGroup = key.RuleGroup}));
  if (rules.empty()) {
    logger.Debug("no alert rules to delete from namespace/group", "namespace_uid", key.NamespaceUID, "group",
                 key.RuleGroup);
  }
  const PermissionCheck check = CheckFor(c, services.AccessControl, FallbackOrgAdminOrEditor);
  std::vector<models::AlertRuleKey> keys;
  std::vector<std::string> uids;
  bool hasProvisioned = false;
  for (const auto& [groupKey, group] : ByGroup(rules)) {
    if (!AuthorizeDatasourceAccess(group, check)) {
      continue;
    }
    if (IsProvisioned(group, provenances)) {
      hasProvisioned = true;
      continue;
    }
    for (const AlertRulePtr& rule : group) {
      keys.push_back(rule->GetKey());
      uids.push_back(rule->UID);
    }
  }
  if (!uids.empty()) {
    TRY(services.Rules.DeleteAlertRulesByUID(ctx, key.OrgID, uids));
  } else if (hasProvisioned) {
    return ErrTouchesProvisioned;
  } else if (!rules.empty()) {
    return key.RuleGroup.empty()
               ? errors::Format("%w to delete any existing rules in the namespace", ErrUserNotAuthorized)
               : errors::Format("%w to delete group of the rules", ErrUserNotAuthorized);
  }
  return keys;
}

Result<> RulerAPI::CheckCondition(const ReqContext& c, const models::Condition& condition,
                                  const std::string& uid) const {
  const Result<> valid = services.Evaluator.Validate(c.Ctx(), c.User(), condition);
  if (!valid.Is(datasources::DataSourceNotFoundError)) {
    return valid;
  }
  const AlertRulePtr stored = TRY_OR(services.Rules.GetAlertRuleByUID(c.Ctx(), {.UID = uid, .OrgID = c.OrgID}),
                                     error.Is(models::ErrAlertRuleMissing) ? valid.Err() : error);
  const AlertRule former{.Condition = stored->Condition, .Data = stored->Data};
  return former.Diff({.Condition = condition.Condition, .Data = condition.Data}).empty() ? Result<>() : valid;
}

response::Response RulerAPI::PostRuleGroup(ReqContext& c) const {
  const auto posted = TRY(request::Bound<definitions::PostableRuleGroupConfig>(c));
  if (posted.Type() != Backend::Zephrin) {
    return ErrorToResponse(BackendTypeDoesNotMatchPayloadTypeError(Backend::Zephrin, String(posted.Type())));
  }
  const Folder folder = TRY(Namespace(c, /*toSave=*/true));
  const auto check = [&](const models::Condition& condition, const std::string& uid) {
    return CheckCondition(c, condition, uid);
  };
  const std::vector<AlertRule> rules = TRY_OR(ValidateRuleGroup(posted, c.OrgID, folder.Uid, check, services.Cfg),
                                              ErrResp(http::StatusBadRequest, error));
  const store::GroupDelta change =
      TRY_OR(UpdateAlertRulesInGroup(c, {c.OrgID, folder.Uid, posted.Name}, rules), ToUpdateErrorResponse(error));
  for (const store::RuleDelta& update : change.Update) {
    if (!store::IsRegrouping(*update.Existing, update.New)) {
      services.Schedule.UpdateAlertRule(update.Existing->GetKey(), update.Existing->Version + 1);
    }
  }
  if (!change.Delete.empty()) {
    std::vector<models::AlertRuleKey> deleted;
    for (const AlertRulePtr& rule : change.Delete) {
      deleted.push_back(rule->GetKey());
    }
    services.Schedule.DeleteAlertRule(deleted);
  }
  return Accepted(change.IsEmpty() ? "no changes detected in the rule group" : "rule group updated successfully");
}

Result<store::GroupDelta> RulerAPI::UpdateAlertRulesInGroup(const ReqContext& c, const models::AlertRuleGroupKey& key,
                                                            const std::vector<AlertRule>& rules) const {
  const log::Logger changes =
      logger.New("namespace_uid", key.NamespaceUID, "group", key.RuleGroup, "org_id", key.OrgID, "user_id", c.UserID);
  return services.DB.FromSharedTransaction(c.Ctx(), [&](const Context& ctx) -> Result<store::GroupDelta> {
    TRY(services.Rules.KeepNamespace(ctx, key.OrgID, key.NamespaceUID));
    store::GroupDelta change = TRY(store::CalculateChanges(ctx, services.Rules, key, rules));
    if (change.IsEmpty()) {
      changes.Info("no changes detected in the request. Do nothing");
      return change;
    }
    if (!services.AccessControl.IsDisabled()) {
      TRY(AuthorizeRuleChanges(change, CheckFor(c, services.AccessControl, FallbackOrgAdminOrEditor)));
    }
    TRY(AuthorizeLeftFolders(ctx, c, change));
    TRY(AuthorizePanels(ctx, c, change));
    TRY(VerifyProvisionedRulesNotAffected(ctx, change));
    change = store::UpdateCalculatedRuleFields(std::move(change));
    TRY(Save(ctx, c, change, changes));
    return change;
  });
}

Result<> RulerAPI::AuthorizeLeftFolders(const Context& ctx, const ReqContext& c,
                                        const store::GroupDelta& change) const {
  for (const auto& [group, rules] : change.AffectedGroups) {
    const std::string& uid = group.NamespaceUID;
    if (uid == change.GroupKey.NamespaceUID) {
      continue;
    }
    const auto refusal = [&](Error error) {
      return error.Is(dashboards::ErrAccessDeniedToFolder) || error.Is(models::ErrNamespaceEditDenied)
                 ? errors::Format("%w to delete alert rules from folder UID %s", ErrUserNotAuthorized, uid)
                 : error;
    };
    const Folder folder = TRY_OR(services.Rules.GetNamespaceByUID(ctx, uid, c.OrgID, c.User()), refusal(error));
    TRY_OR(services.Rules.GetNamespaceByTitle(ctx, folder.Title, c.OrgID, c.User(), /*withCanSave=*/true),
           refusal(error));
  }
  return {};
}

Result<> RulerAPI::AuthorizePanels(const Context& ctx, const ReqContext& c, const store::GroupDelta& change) const {
  if (c.HasRole(roletype::RoleAdmin)) {
    return {};
  }
  std::map<std::string, std::string> linkedRules;  // The title of one rule for each dashboard's uid.
  for (const AlertRule& rule : change.New) {
    linkedRules.emplace(rule.GetDashboardUID(), rule.Title);
  }
  for (const store::RuleDelta& update : change.Update) {
    const auto linkOf = [](const AlertRule& rule) { return std::pair(rule.GetDashboardUID(), rule.GetPanelID()); };
    if (linkOf(update.New) != linkOf(*update.Existing)) {
      linkedRules.emplace(update.New.GetDashboardUID(), update.New.Title);
    }
  }
  linkedRules.erase("");
  for (const auto& [uid, title] : linkedRules) {
    const auto dashboard = services.Dashboards.GetDashboard(ctx, {.Uid = uid, .OrgId = c.OrgID, .WithoutData = true});
    if (dashboard.Is(dashboards::ErrDashboardNotFound)) {
      continue;  // Tools may make the rule first.
    }
    if (!TRY(services.Guardians.New(ctx, TRY(dashboard).Id, c.OrgID, c.User())->CanView())) {
      return errors::Format("%w to link alert rule '%s' to dashboard %s", ErrUserNotAuthorized, title, uid);
    }
  }
  return {};
}

Result<> RulerAPI::Save(const Context& ctx, const ReqContext& c, const store::GroupDelta& change,
                        const log::Logger& changes) const {
  changes.Debug("updating database with the authorized changes", "add", change.New.size(), "update",
                change.Update.size(), "delete", change.Delete.size());
  if (!change.Update.empty()) {
    std::vector<store::UpdateRule> updates;
    for (const store::RuleDelta& update : change.Update) {
      changes.Debug("updating rule", "rule_uid", update.Existing->UID, "diff", update.Diff.String());
      updates.push_back({update.Existing, update.New});
    }
    TRY_OR(services.Rules.UpdateAlertRules(ctx, std::move(updates)),
           errors::Format("failed to update rules: %w", error));
  }
  // After the updates, since a new rule may have the title that another one gives up.
  if (!change.New.empty()) {
    TRY_OR(services.Rules.InsertAlertRules(ctx, change.New), errors::Format("failed to add rules: %w", error));
  }
  if (!change.Delete.empty()) {
    std::vector<std::string> uids;
    for (const AlertRulePtr& rule : change.Delete) {
      uids.push_back(rule->UID);
    }
    TRY_OR(services.Rules.DeleteAlertRulesByUID(ctx, c.OrgID, uids),
           errors::Format("failed to delete rules: %w", error));
  }
  if (!change.New.empty() && TRY_OR(services.Quotas.CheckQuotaExceeded(ctx, "alert_rule", {{c.OrgID, c.UserID}}),
                                    errors::Format("failed to get alert rules quota: %w", error))) {
    return models::ErrQuotaExceeded;
  }
  return {};
}

Result<> RulerAPI::VerifyProvisionedRulesNotAffected(const Context& ctx, const store::GroupDelta& change) const {
  const Provenances provenances = TRY(GetProvenances(ctx, change.GroupKey.OrgID));
  std::vector<std::string> provisioned;
  for (const auto& [key, group] : change.AffectedGroups) {
    if (IsProvisioned(group, provenances)) {
      provisioned.push_back(key.String());
    }
  }
  return provisioned.empty()
             ? Result<>()
             : errors::Format("%w: alert rule group [%s]", ErrTouchesProvisioned, text::Join(provisioned, ","));
}

}  // namespace lumeris::ngalert::api
