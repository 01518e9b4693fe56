/*
 * Decides whether a set of permissions satisfies a question built as a tree of actions, scopes and
 * all/any nodes. Evaluate walks the tree; at a leaf it looks up the action and hands the wanted
 * scopes to Grants, which tries the held patterns through Matches and then an exact lookup.
 * MutateScopes builds a rewritten copy of the tree and leaves the original as it was. The
 * constants at the end are ready-made questions.
 */
#include "pkg/services/accesscontrol/evaluator.h"

#include <algorithm>

#include "base/text/strings.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris::accesscontrol {
namespace {

const log::Logger logger = log::New("accesscontrol.evaluator");

bool Matches(std::string_view pattern, std::string_view target) {
  // Validation must come first: "dashboards*" would otherwise pass the prefix test below for
  // "dashboards:uid:abc".
  if (!ValidateScope(pattern)) {
    logger.Error("invalid scope", "scope", pattern, "reason",
                 "scopes should not contain meta-characters like * or ?, except in the last position");
    return false;
  }
  // Only the final "*" is dropped: "dashboards:uid:*" covers whatever begins with
  // "dashboards:uid:", that bare prefix included.
  if (pattern.ends_with('*') && target.starts_with(pattern.substr(0, pattern.size() - 1))) {
    logger.Debug("matched scope", "user scope", pattern, "target scope", target);
    return true;
  }
  // A "?" in the last position is no wildcard here; "dashboards:uid:a?" matches only itself.
  return pattern == target;
}

// The test for an empty target keeps a held empty scope from granting an empty wanted one.
bool Grants(const user::HeldScopes& held, std::string_view target) {
  return std::ranges::any_of(held.Patterns(), [&](const std::string& pattern) { return Matches(pattern, target); }) ||
         (!target.empty() && held.HasPlain(target));
}

std::string Listed(const std::vector<Evaluator>& evaluators, std::string_view separator,
                   std::string (Evaluator::*form)() const) {
  return text::Join(evaluators, separator, std::mem_fn(form));
}

}  // namespace

Evaluator::Evaluator(std::string_view action) : kind(Kind::Action), action(action) {}

Evaluator::Evaluator(std::string_view action, std::string_view scope)
    : kind(Kind::ScopedAction), action(action), scopes{std::string(scope)} {}

Evaluator::Evaluator(Kind kind, std::vector<Evaluator> children) : kind(kind), children(std::move(children)) {}

// Starts as a plain action question and becomes a scoped one only if scopes are given, since a
// scoped question with an empty list would refuse everybody.
Evaluator Evaluator::OnAnyOf(std::string_view action, std::vector<std::string> scopes) {
  Evaluator evaluator(action);
  if (!scopes.empty()) {
    evaluator.kind = Kind::ScopedAction;
    evaluator.scopes = std::move(scopes);
  }
  return evaluator;
}

Evaluator Evaluator::AllOf(std::vector<Evaluator> children) {
  return {Kind::All, std::move(children)};
}

Evaluator Evaluator::AnyOf(std::vector<Evaluator> children) {
  return {Kind::Any, std::move(children)};
}

bool Evaluator::Evaluate(const user::PermissionSet& permissions) const {
  const auto passes = [&](const Evaluator& child) { return child.Evaluate(permissions); };
  if (kind == Kind::All) {
    return std::ranges::all_of(children, passes);
  }
  if (kind == Kind::Any) {
    return std::ranges::any_of(children, passes);
  }
  const user::HeldScopes* held = permissions.Find(action);
  if (held == nullptr) {
    return false;
  }
  // A plain action needs only the entry, even one with no scopes. A scoped action with an empty
  // scope list fails, because any_of over nothing is false.
  return kind == Kind::Action ||
         std::ranges::any_of(scopes, [&](const std::string& scope) { return Grants(*held, scope); });
}

Result<Evaluator> Evaluator::MutateScopes(const Context& ctx, const ScopeAttributeMutator& mutate) const {
  // Copies the kind instead of calling OnAnyOf, which would turn a scoped action whose scopes all
  // vanished into a plain one that passes in whatever scope.
  Evaluator mutated(kind, {});
  mutated.action = action;
  for (const std::string& scope : scopes) {
    std::vector<std::string> replacements = TRY(mutate(ctx, scope));
    std::ranges::move(replacements, std::back_inserter(mutated.scopes));
  }
  for (const Evaluator& child : children) {
    mutated.children.push_back(TRY(child.MutateScopes(ctx, mutate)));
  }
  return mutated;
}

std::vector<std::string> Evaluator::Scopes() const {
  std::vector<std::string> all = scopes;
  for (const Evaluator& child : children) {
    std::ranges::move(child.Scopes(), std::back_inserter(all));
  }
  return all;
}

// Scopes are left out and nesting gets no brackets, so different questions can read alike.
std::string Evaluator::String() const {
  if (kind == Kind::All || kind == Kind::Any) {
    return (kind == Kind::All ? "all of " : "any of ") + Listed(children, ", ", &Evaluator::String);
  }
  return action;
}

std::string Evaluator::GoString() const {
  if (kind == Kind::All) {
    return "all(" + Listed(children, " ", &Evaluator::GoString) + ")";
  }
  if (kind == Kind::Any) {
    return "any(" + Listed(children, " ", &Evaluator::String) + ")";
  }
  return text::Format("action:%s scopes:%s", action, text::Join(scopes, ", "));
}

// Creating teams is enough alone; otherwise reading must go with one of the two write actions.
const Evaluator TeamsPageAccess =
    EvalAny(ActionTeamsCreate, EvalAll(ActionTeamsRead, EvalAny(ActionTeamsWrite, ActionTeamsPermissionsWrite)));
// Here reading is required in every case, so ActionTeamsCreate alone does not pass as it does
// above.
const Evaluator TeamEditAccess =
    EvalAll(ActionTeamsRead, EvalAny(ActionTeamsCreate, ActionTeamsWrite, ActionTeamsPermissionsWrite));
const Evaluator OrgPrefsPageAccess =
    EvalAny(EvalAll(ActionOrgsRead, ActionOrgsWrite), EvalAll(ActionOrgsPreferencesRead, ActionOrgsPreferencesWrite));
const Evaluator OrgListAccess = EvalPermission(ActionOrgsRead);
const Evaluator OrgCreationAccess = EvalAll(ActionOrgsRead, ActionOrgsCreate);
const Evaluator APIKeyListAccess = EvalPermission(ActionAPIKeyRead);

}  // namespace lumeris::accesscontrol
