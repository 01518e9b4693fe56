#include "pkg/services/accesscontrol/scope.h"

#include <algorithm>

#include "base/text/strings.h"

namespace lumeris::accesscontrol {

std::string Scope(std::initializer_list<std::string_view> parts) {
  return text::Join(parts, ":");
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
