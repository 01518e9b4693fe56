#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/errors/result.h"
#include "base/sql/value.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::accesscontrol {

/// Numbers after a prefix that ends in ":id:", otherwise texts, which point into the scopes. Sorted, and each once.
using ResourceIDs = std::vector<std::variant<int64_t, std::string_view>>;

/// The resources that the scopes name under the prefix; nothing when a wildcard grants them all.
std::optional<ResourceIDs> ParseScopes(std::string_view prefix, std::span<const std::string> scopes);

/// An SQL condition. A new one lets no row pass.
struct SQLFilter {
  std::string Where = " 1 = 0";  ///< Begins with a space.
  sql::Values Args;
};

/// The condition for the rows on which the user, in the current organisation, holds all of the actions. `sqlID` is the
/// column with what follows `prefix` in a scope: a number after ":id:", otherwise a text. Without actions every row
/// passes.
///
/// Fails for a column that is not in a fixed list, and when there is no user or the permissions are not loaded.
Result<SQLFilter> Filter(const user::SignedInUser* user, std::string_view sqlID, std::string_view prefix,
                         const std::vector<std::string_view>& actions);

}  // namespace lumeris::accesscontrol
