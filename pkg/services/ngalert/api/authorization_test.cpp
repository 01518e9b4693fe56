/*
 * Tests the authorization of rule changes with lambdas as permission checks, so that no access
 * control has to be set up. Rule and Change build a change with one rule of each kind. The main
 * test first records what is asked when everything is granted, then withholds one permission at a
 * time and expects the matching refusal. The others cover changes without their affected groups,
 * and what counts as an expression.
 */
#include "pkg/services/ngalert/api/authorization.h"

#include <set>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/services/ngalert/api/answers.h"
#include "pkg/services/ngalert/store/deltas.h"

namespace lumeris::ngalert::api {
namespace {

using models::AlertRule;
using models::AlertRulePtr;
using store::GroupDelta;

/// A rule that queries the data source of its own name, and an expression.
AlertRule Rule(std::string_view uid, std::string_view folder, std::string_view group) {
  // As each rule has a data source of its own, a refused query points to one rule. The last two
  // queries have to count as expressions: if one didn't, the main test would see a thirteenth
  // permission.
  return {.OrgID = 1,
          .Title = std::string(uid),
          .Data = {{.DatasourceUID = std::string(uid)}, {.DatasourceUID = "__expr__"}, {.DatasourceUID = "-100"}},
          .UID = std::string(uid),
          .NamespaceUID = std::string(folder),
          .RuleGroup = std::string(group)};
}

AlertRulePtr Stored(const AlertRule& rule) {
  return std::make_shared<const AlertRule>(rule);
}

/// A change of the group "here/g" that has one of everything: `kept` stays, `changed` changes, `gone` goes, `added` is
/// new, `near` comes from another group of the folder and `far` from another folder.
GroupDelta Change() {
  const AlertRule kept = Rule("kept", "here", "g");
  const AlertRule changed = Rule("changed", "here", "g");
  const AlertRule gone = Rule("gone", "here", "g");
  const AlertRule near = Rule("near", "here", "h");
  const AlertRule far = Rule("far", "there", "g");
  // The rules "near's" and "far's" stay behind in the groups that "near" and "far" leave. Their
  // data sources are thus asked about only when the source groups are checked, just as that of
  // "kept" matters only to the check of the group itself.
  return {.GroupKey = kept.GetGroupKey(),
          .AffectedGroups = {{kept.GetGroupKey(), {Stored(kept), Stored(changed), Stored(gone)}},
                             {near.GetGroupKey(), {Stored(near), Stored(Rule("near's", "here", "h"))}},
                             {far.GetGroupKey(), {Stored(far), Stored(Rule("far's", "there", "g"))}}},
          .New = {Rule("added", "here", "g")},
          .Update = {{Stored(changed), changed, {}},
                     {Stored(near), Rule("near", "here", "g"), {}},
                     {Stored(far), Rule("far", "here", "g"), {}}},
          .Delete = {Stored(gone)}};
}

TEST(AuthorizeRuleChanges, NeedsEveryPermission) {
  // A set, because some permissions are asked for repeatedly: the data source of "changed" comes
  // up with the stored group and again with the update.
  std::set<std::string> asked;
  EXPECT_OK(AuthorizeRuleChanges(Change(), [&](const accesscontrol::Evaluator& evaluator) {
    asked.insert(evaluator.GoString());
    return true;
  }));
  // The refusals also pin the order of the checks. "gone" is refused with the group and not as a
  // deletion, and "near" as an update, because its new version is checked before the group it
  // leaves.
  const std::pair<std::string_view, std::string_view> needed[] = {
      {"datasources:query datasources:uid:kept",
       "to change group g because it does not have access to one or many rules in this group"},
      {"datasources:query datasources:uid:changed",
       "to change group g because it does not have access to one or many rules in this group"},
      {"datasources:query datasources:uid:gone",
       "to change group g because it does not have access to one or many rules in this group"},
      {"datasources:query datasources:uid:added",
       "to create a new alert rule 'added' because the user does not have read permissions for one or many datasources "
       "the rule uses"},
      {"datasources:query datasources:uid:near",
       "to update alert rule 'near' (UID: near) because the user does not have read permissions for one or many "
       "datasources the rule uses"},
      {"datasources:query datasources:uid:near's",
       "to move rule near between two different groups because user does not have access to the source group h"},
      {"datasources:query datasources:uid:far",
       "to update alert rule 'far' (UID: far) because the user does not have read permissions for one or many "
       "datasources the rule uses"},
      {"datasources:query datasources:uid:far's",
       "to move rule far between two different groups because user does not have access to the source group g"},
      {"alert.rules:create folders:uid:here", "to create alert rules in the folder here"},
      {"alert.rules:write folders:uid:here", "to update alert rules that belong to folder here"},
      {"alert.rules:delete folders:uid:here", "to delete alert rules that belong to folder here"},
      {"alert.rules:delete folders:uid:there", "to delete alert rules from folder UID there"},
  };
  // Comparing the sizes is enough. Each permission listed is shown below to cause a refusal when
  // it is missing, so it must have been asked for, and an equal count leaves no room for others.
  EXPECT_EQ(asked.size(), std::size(needed));
  for (const auto& [permission, refusal] : needed) {
    const text::Halves parts = text::Cut(permission, " ");
    // Built like the evaluators under test, so that both sides are compared in the same text form.
    const std::string lacking = accesscontrol::Evaluator(parts.Before, parts.After).GoString();
    const Result<> refused = AuthorizeRuleChanges(
        Change(), [&](const accesscontrol::Evaluator& evaluator) { return evaluator.GoString() != lacking; });
    EXPECT_FAILS(refused, ErrUserNotAuthorized) << permission;
    EXPECT_EQ(testkit::ErrorText(refused), text::Concat("user is not authorized ", refusal));
  }
}

TEST(AuthorizeRuleChanges, RefusesChangesWithoutTheGroupsThatTheyAffect) {
  // Grants everything, so that the failures below can only come from the missing groups.
  const PermissionCheck all = [](const accesscontrol::Evaluator&) { return true; };
  GroupDelta change = Change();
  // The key consists of organization, folder and group: the one that "far" leaves.
  change.AffectedGroups.erase({1, "there", "g"});
  EXPECT_FAILS(AuthorizeRuleChanges(change, all),
               "failed to authorize moving an alert rule far between groups because unable to check access to group g "
               "from which the rule is moved");
  // Now both groups are missing. The error is about the changed group, because that is checked
  // before the updates.
  change.AffectedGroups.erase(change.GroupKey);
  EXPECT_FAILS(AuthorizeRuleChanges(change, all),
               "failed to authorize changes in rule group g. Detected 1 deletes but group was not provided");
}

TEST(AuthorizeDatasourceAccess, GoesByTheDataSourceAndNotByTheQueryType) {
  // Refuses everything, so a rule passes only if the check isn't asked at all.
  const PermissionCheck none = [](const accesscontrol::Evaluator&) { return false; };
  EXPECT_TRUE(AuthorizeDatasourceAccessForRule({.Data = {{.DatasourceUID = "__expr__"}}}, none));
  EXPECT_FALSE(
      AuthorizeDatasourceAccessForRule({.Data = {{.QueryType = "__expr__", .DatasourceUID = "secret"}}}, none));
}

}  // namespace
}  // namespace lumeris::ngalert::api
