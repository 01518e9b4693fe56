/*
 * Builds scopes, splits them into prefix and suffix, and checks where wildcards stand. The parsers
 * rest on ScopeSuffix, which in turn is whatever ScopePrefix leaves over, so the two always add up
 * to the whole scope. Both return views into the caller's text, which must outlive them.
 */
#include "pkg/services/accesscontrol/scope.h"

#include <algorithm>

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::accesscontrol {

std::string Scope(std::initializer_list<std::string_view> parts) {
  return text::Join(parts, ":");
}

std::string Parameter(std::string_view name) {
  return text::Format(R"({{ index .URLParams "%s" }})", name);
}

std::string_view ScopePrefix(std::string_view scope) {
  const text::Halves kind = text::Cut(scope, ":");
  // For "dashboards:uid:abc:x" the second cut leaves "abc:x", so later colons belong to the value.
  const text::Halves attribute = text::Cut(kind.After, ":");
  return scope.substr(0, scope.size() - attribute.After.size());
}

std::string_view ScopeSuffix(std::string_view scope) {
  return scope.substr(ScopePrefix(scope).size());
}

Result<int64_t> ParseScopeID(std::string_view scope) {
  return TRY_OR(text::ParseInt(ScopeSuffix(scope)), ErrInvalidScope);
}

Result<std::string> ParseScopeUID(std::string_view scope) {
  const std::string_view uid = ScopeSuffix(scope);
  if (uid.empty()) {
    return ErrInvalidScope;
  }
  return std::string(uid);
}

bool ValidateScope(std::string_view scope) {
  // For an empty scope the length wraps to the largest value, which substr clamps, so the scope
  // passes as valid.
  const std::string_view leading = scope.substr(0, scope.size() - 1);
  if (leading.find_first_of("*?") != std::string_view::npos) {
    return false;
  }
  // "teams:id:*" passes because "teams:id:" ends with a colon; "teams:id*" does not.
  return !scope.ends_with('*') || leading.empty() || leading.ends_with(':') || leading.ends_with('/');
}

bool Wildcards::Contains(std::string_view scope) const {
  return std::ranges::find(Scopes, scope) != Scopes.end();
}

Wildcards WildcardsFromPrefix(std::string_view prefix) {
  Wildcards wildcards{{"*"}};
  std::string leading;
  for (const std::string& part : text::FieldsBy(prefix, ":")) {
    leading += part + ":";
    wildcards.Scopes.push_back(leading + "*");
  }
  return wildcards;
}

}  // namespace lumeris::accesscontrol
