/*
 * Folds flat permission rows, each with one action, into a single entry, and tells from role name
 * and scope whether a grant is managed or inherited.
 */
#include "pkg/services/accesscontrol/resourcepermissions/rows.h"

#include "pkg/services/accesscontrol/role.h"

namespace lumeris::resourcepermissions {

DESCRIBE(FlatResourcePermission, FIELD(ID, .orm = "id"), FIELD(RoleName), FIELD(Action), FIELD(Scope), FIELD(UserId),
         FIELD(UserLogin), FIELD(UserEmail), FIELD(TeamId), FIELD(TeamEmail), FIELD(Team), FIELD(BuiltInRole),
         FIELD(Created), FIELD(Updated));

bool FlatResourcePermission::IsInherited(std::string_view resource) const {
  // For "dashboards", the scopes "dashboards:uid:abc" and "dashboards:*" are not inherited, while
  // "folders:uid:xyz" is.
  return !Scope.starts_with(resource);
}

bool FlatResourcePermission::IsManaged(std::string_view resource) const {
  // A managed role that grants on a folder does not count as managed when seen from a dashboard in
  // it, so the role name alone is not enough.
  return RoleName.starts_with(accesscontrol::ManagedRolePrefix) && !IsInherited(resource);
}

accesscontrol::ResourcePermission Fold(std::span<const FlatResourcePermission> rows, std::string_view resource) {
  // The first row is read below, and `front` on an empty span is undefined.
  if (rows.empty()) {
    return {};
  }
  const FlatResourcePermission& first = rows.front();
  // The holder is taken from the first row alone, so rows of different holders must not be mixed
  // in one call. An absent address becomes an empty one.
  accesscontrol::ResourcePermission entry{.ID = first.ID,
                                          .RoleName = first.RoleName,
                                          .Scope = first.Scope,
                                          .UserId = first.UserId,
                                          .UserLogin = first.UserLogin,
                                          .UserEmail = first.UserEmail.value_or(""),
                                          .TeamId = first.TeamId,
                                          .TeamEmail = first.TeamEmail,
                                          .Team = first.Team,
                                          .BuiltInRole = first.BuiltInRole,
                                          .IsManaged = first.IsManaged(resource),
                                          .IsInherited = first.IsInherited(resource),
                                          .Created = first.Created,
                                          .Updated = first.Updated};
  // Duplicates stay: two rows with the same action put it into the entry twice.
  for (const FlatResourcePermission& row : rows) {
    entry.Actions.push_back(row.Action);
  }
  return entry;
}

}  // namespace lumeris::resourcepermissions
