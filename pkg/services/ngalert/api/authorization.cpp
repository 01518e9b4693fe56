/*
 * Decides whether a caller may change a rule group, by asking a permission check about folders and
 * about the data sources that rules query. CheckFor binds such a check to a request, and
 * AuthorizeRuleChanges runs it through a RuleChanges object, which looks at the stored group, then
 * at deletions, creations and updates, and stops at the first refusal. A missing permission gives
 * an error that wraps ErrUserNotAuthorized, whereas a change that lacks a group needed for the
 * decision fails with a plain error.
 */
#include "pkg/services/ngalert/api/authorization.h"

#include <algorithm>

#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/datasources/accesscontrol.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/store/deltas.h"

namespace lumeris::ngalert::api {
namespace {

using accesscontrol::ActionAlertingRuleCreate;
using accesscontrol::ActionAlertingRuleDelete;
using accesscontrol::ActionAlertingRuleWrite;
using dashboards::FolderScopes;
using models::AlertRule;
using models::AlertRulePtr;
using store::GroupDelta;

/// Authorizes the changes of one group, and asks only once about its folder.
class RuleChanges {
 public:
  // Keeps references only, so both arguments must outlive the object. AuthorizeRuleChanges uses it
  // up within one expression.
  RuleChanges(const GroupDelta& change, const PermissionCheck& check) : change(change), check(check) {}

  // The order decides which refusal is reported if several apply: a rule to be deleted whose data
  // source is off limits is already refused as part of its stored group.
  Result<> Authorize() {
    TRY(AuthorizeGroup());
    TRY(AuthorizeDeletions());
    TRY(AuthorizeCreations());
    for (const store::RuleDelta& update : change.Update) {
      TRY(AuthorizeUpdate(update));
    }
    return {};
  }

 private:
  bool MayQuery(const AlertRule& rule) const { return AuthorizeDatasourceAccessForRule(rule, check); }

  bool MayQueryAll(const models::RulesGroup& rules) const { return AuthorizeDatasourceAccess(rules, check); }

  bool MayInFolder(std::string_view action, std::string_view folderUID) const {
    return check({action, FolderScopes.GetResourceScopeUID(folderUID)});
  }

  // Only a grant is remembered. A refusal needn't be, because both callers turn it into an error
  // that ends the whole authorization. New rules and rules from other folders share the answer.
  bool MayCreate() {
    mayCreate = mayCreate || MayInFolder(ActionAlertingRuleCreate, change.GroupKey.NamespaceUID);
    return mayCreate;
  }

  bool MayWrite() {
    mayWrite = mayWrite || MayInFolder(ActionAlertingRuleWrite, change.GroupKey.NamespaceUID);
    return mayWrite;
  }

  // Without an entry for the group there are no stored rules to check, and the change may go on.
  // Deletions contradict that, since they need stored rules, so they fail here.
  Result<> AuthorizeGroup() const {
    const std::string& group = change.GroupKey.RuleGroup;
    const auto stored = change.AffectedGroups.find(change.GroupKey);
    if (stored == change.AffectedGroups.end()) {
      if (!change.Delete.empty()) {
        return errors::Format(
            "failed to authorize changes in rule group %s. Detected %d deletes but group was not provided", group,
            change.Delete.size());
      }
    } else if (!MayQueryAll(stored->second)) {
      return errors::Format("%w to change group %s because it does not have access to one or many rules in this group",
                            ErrUserNotAuthorized, group);
    }
    return {};
  }

  // The folder is asked about only if something is to be deleted, so an empty list needs no
  // permission at all.
  Result<> AuthorizeDeletions() const {
    const std::string& folderUID = change.GroupKey.NamespaceUID;
    if (!change.Delete.empty() && !MayInFolder(ActionAlertingRuleDelete, folderUID)) {
      return errors::Format("%w to delete alert rules that belong to folder %s", ErrUserNotAuthorized, folderUID);
    }
    for (const AlertRulePtr& rule : change.Delete) {
      if (!MayQuery(*rule)) {
        return errors::Format(
            "%w to delete an alert rule '%s' because the user does not have read permissions for one or many "
            "datasources the rule uses",
            ErrUserNotAuthorized, rule->UID);
      }
    }
    return {};
  }

  Result<> AuthorizeCreations() {
    if (!change.New.empty() && !MayCreate()) {
      return errors::Format("%w to create alert rules in the folder %s", ErrUserNotAuthorized,
                            change.GroupKey.NamespaceUID);
    }
    for (const AlertRule& rule : change.New) {
      if (!MayQuery(rule)) {
        return errors::Format(
            "%w to create a new alert rule '%s' because the user does not have read permissions for one or many "
            "datasources the rule uses",
            ErrUserNotAuthorized, rule.Title);
      }
    }
    return {};
  }

  // Checks the data sources of the new version only. Those of the stored version are left to the
  // checks of whole groups, in AuthorizeGroup and AuthorizeLeaving.
  Result<> AuthorizeUpdate(const store::RuleDelta& update) {
    const AlertRule& existing = *update.Existing;
    if (!MayQuery(update.New)) {
      return errors::Format(
          "%w to update alert rule '%s' (UID: %s) because the user does not have read permissions for one or many "
          "datasources the rule uses",
          ErrUserNotAuthorized, existing.Title, existing.UID);
    }
    // A change of folder counts as a deletion there and a creation here, so it needs no permission
    // to write in either folder.
    if (existing.NamespaceUID != update.New.NamespaceUID) {
      TRY(AuthorizeChangeOfFolder(existing));
    } else if (!MayWrite()) {
      return errors::Format("%w to update alert rules that belong to folder %s", ErrUserNotAuthorized,
                            change.GroupKey.NamespaceUID);
    }
    // The keys also differ if a rule changes its group within one folder. Such a rule needs the
    // write permission above and, in addition, access to the group that it leaves.
    return existing.GetGroupKey() == update.New.GetGroupKey() ? Result<>() : AuthorizeLeaving(existing);
  }

  Result<> AuthorizeChangeOfFolder(const AlertRule& existing) {
    if (!MayInFolder(ActionAlertingRuleDelete, existing.NamespaceUID)) {
      return errors::Format("%w to delete alert rules from folder UID %s", ErrUserNotAuthorized, existing.NamespaceUID);
    }
    if (!MayCreate()) {
      return errors::Format("%w to create alert rules in the folder '%s'", ErrUserNotAuthorized,
                            change.GroupKey.NamespaceUID);
    }
    return {};
  }

  // Moving a rule changes the group it leaves, so the caller must be able to query the data
  // sources of all rules there, not just those of the moved one. If that group wasn't supplied,
  // the move fails rather than passes unchecked.
  Result<> AuthorizeLeaving(const AlertRule& existing) const {
    const auto source = change.AffectedGroups.find(existing.GetGroupKey());
    if (source == change.AffectedGroups.end()) {
      return errors::Format(
          "failed to authorize moving an alert rule %s between groups because unable to check access to group %s from "
          "which the rule is moved",
          existing.UID, existing.RuleGroup);
    }
    if (!MayQueryAll(source->second)) {
      return errors::Format(
          "%w to move rule %s between two different groups because user does not have access to the source group %s",
          ErrUserNotAuthorized, existing.UID, existing.RuleGroup);
    }
    return {};
  }

  const GroupDelta& change;
  const PermissionCheck& check;
  bool mayCreate = false;
  bool mayWrite = false;
};

}  // namespace

PermissionCheck CheckFor(const lumeris::models::ReqContext& c, accesscontrol::AccessControl& accessControl,
                         accesscontrol::LegacyCheck fallback) {
  // The fallback is moved into the lambda because the check is called after this function has
  // returned.
  return [hasAccess = accesscontrol::HasAccess(accessControl, c), fallback = std::move(fallback)](
             const accesscontrol::Evaluator& evaluator) { return hasAccess(fallback, evaluator); };
}

// Expressions pass without a question to the check. The first data source that is refused ends the
// search, and a rule without queries passes.
bool AuthorizeDatasourceAccessForRule(const AlertRule& rule, const PermissionCheck& check) {
  return std::ranges::all_of(rule.Data, [&](const models::AlertQuery& query) {
    return query.IsExpression() ||
           check({datasources::ActionQuery, datasources::Scopes.GetResourceScopeUID(query.DatasourceUID)});
  });
}

bool AuthorizeDatasourceAccess(const models::RulesGroup& rules, const PermissionCheck& check) {
  return std::ranges::all_of(rules,
                             [&](const AlertRulePtr& rule) { return AuthorizeDatasourceAccessForRule(*rule, check); });
}

Result<> AuthorizeRuleChanges(const GroupDelta& change, const PermissionCheck& check) {
  return RuleChanges(change, check).Authorize();
}

}  // namespace lumeris::ngalert::api
