/*
 * Turns the scopes a user holds into an SQL condition on one column. Filter checks the column and
 * finds the permissions, ParseScopes extracts the identifiers for each action, Filter keeps those
 * common to all of them, and OneOf writes the placeholders and arguments. An unset optional means
 * every resource and an empty list means none; mixing them up would open or close all rows.
 */
#include "pkg/services/accesscontrol/filter.h"

#include <algorithm>
#include <array>

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "brelko/builder/arguments.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::accesscontrol {
namespace {

// The column becomes part of the SQL text.
constexpr std::array<std::string_view, 9> AcceptedColumns{
    "id", "org_user.user_id", "role.uid", "t.id", "team.id", "u.id", "dashboard.uid", R"("user"."id")", "`user`.`id`"};

SQLFilter OneOf(std::string_view column, const ResourceIDs& ids) {
  SQLFilter filter;
  // With no identifiers the default condition, which lets no row pass, stays in place, and an
  // empty "IN ()" is never written.
  if (!ids.empty()) {
    filter.Where = text::Concat(" ", column, " IN (", brelko::builder::Placeholders(ids.size()), ")");
  }
  for (const auto& id : ids) {
    std::visit([&](auto value) { filter.Args.emplace_back(value); }, id);
  }
  return filter;
}

}  // namespace

std::optional<ResourceIDs> ParseScopes(std::string_view prefix, std::span<const std::string> scopes) {
  const Wildcards wildcards = WildcardsFromPrefix(prefix);
  const bool numeric = prefix.ends_with(":id:");
  ResourceIDs ids;
  for (const std::string& scope : scopes) {
    if (wildcards.Contains(scope)) {
      return std::nullopt;
    }
    if (!scope.starts_with(prefix)) {
      continue;
    }
    const std::string_view id = text::CutLast(scope, ":").After;
    // Under an ":id:" prefix a text that does not parse as a number is skipped, not treated as an
    // error.
    if (!numeric) {
      ids.emplace_back(id);
    } else if (const Result<int64_t> number = text::ParseInt(id)) {
      ids.emplace_back(*number);
    }
  }
  // The binary_search in Filter depends on this order, and unique drops only neighbours: 9, 4, 9
  // becomes 4, 9, 9 and then 4, 9.
  std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
  return ids;
}

Result<SQLFilter> Filter(const user::SignedInUser* user, std::string_view sqlID, std::string_view prefix,
                         const std::vector<std::string_view>& actions) {
  if (std::ranges::find(AcceptedColumns, sqlID) == AcceptedColumns.end()) {
    return errors::New("sqlID is not in the accept list");
  }
  const user::PermissionSet* permissions = user != nullptr ? user->PermissionsIn(user->OrgID) : nullptr;
  if (permissions == nullptr) {
    return errors::New("missing permissions");
  }

  std::optional<ResourceIDs> common;
  for (const std::string_view action : actions) {
    const user::HeldScopes* held = permissions->Find(action);
    if (held == nullptr) {
      return SQLFilter{};
    }
    std::optional<ResourceIDs> ids = ParseScopes(prefix, held->All());
    // Unset stands for no restriction: while the common list is unset it takes over the new
    // result, and a later wildcard leaves an existing list alone. For 4, 5 and then 5, 6 only 5 is
    // left.
    if (!common) {
      common = std::move(ids);
    } else if (ids) {
      std::erase_if(*common, [&](const auto& id) { return !std::ranges::binary_search(*ids, id); });
    }
  }
  return common ? OneOf(sqlID, *common) : SQLFilter{.Where = " 1 = 1"};
}

}  // namespace lumeris::accesscontrol
