// The first line of the input is a scope that is asked for; each further line is one that is held.

#include <algorithm>
#include <cstdlib>

#include "base/text/strings.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/accesscontrol/metadata.h"
#include "pkg/services/user/permission_set.h"

namespace lumeris::accesscontrol {
namespace {

void Require(bool holds) {
  if (!holds) {
    std::abort();
  }
}

/// The rule of matching, written out a second time and without the index.
bool Grants(std::string_view held, std::string_view wanted) {
  if (held.empty() || held.find_first_of("*?") < held.size() - 1) {
    return false;
  }
  if (held == "*" || held.ends_with(":*") || held.ends_with("/*")) {
    return wanted.starts_with(held.substr(0, held.size() - 1));
  }
  return !held.ends_with('*') && held == wanted;
}

void Exercise(std::string_view input) {
  std::vector<std::string> held = text::Split(input, "\n");
  const std::string wanted = held.front();
  held.erase(held.begin());
  const user::PermissionSet permissions{{"read", held}};

  const bool granted = std::ranges::any_of(held, [&](const std::string& scope) { return Grants(scope, wanted); });
  Require(EvalPermission("read", wanted).Evaluate(permissions) == granted);
  Require(!EvalPermission("write", wanted).Evaluate(permissions));

  Require(text::Concat(ScopePrefix(wanted), ScopeSuffix(wanted)) == wanted);
  Require(ParseScopeUID(wanted).Ok() || !ParseScopeID(wanted).Ok());
  Require(ParseScopes(ScopePrefix(wanted), held).value_or(ResourceIDs()).size() <= held.size());
  Require(GetResourcesMetadata(permissions, ScopePrefix(wanted), {std::string(ScopeSuffix(wanted))}).size() <= 1);
}

}  // namespace
}  // namespace lumeris::accesscontrol

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  lumeris::accesscontrol::Exercise({reinterpret_cast<const char*>(data), size});
  return 0;
}
