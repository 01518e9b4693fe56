/*
 * Turns roles into JSON, display names and log labels, and ties the record types to their JSON
 * keys and database columns. Both WriteJSON methods go through WriteRole, which puts in the
 * computed display name, writes the described fields and adds "global". RoleDTO converts itself to
 * a plain Role to get a display name, so the rule for fixed roles stands in one place, and falls
 * back to the name.
 */
#include "pkg/services/accesscontrol/role.h"

#include "base/json/json.h"
#include "base/text/strings.h"

namespace lumeris::accesscontrol {
namespace {

// Takes the role by value because it overwrites DisplayName before the fields are written; the
// caller's role keeps its own. "global" is not a field but follows from OrgID, so it is added by
// hand before the object is closed.
template <class AnyRole>
Result<> WriteRole(json::Writer& writer, AnyRole role) {
  role.DisplayName = role.GetDisplayName();
  TRY(json::WriteMembers(writer.BeginObject(), role));
  return writer.Key("global").Bool(role.Global()).EndObject().Status();
}

}  // namespace

DESCRIBE(Permission, FIELD(ID, .json = "-", .orm = "pk autoincr 'id'"), FIELD(RoleID, .json = "-", .orm = "role_id"),
         FIELD(Action, .json = "action"), FIELD(Scope, .json = "scope"), FIELD(Updated, .json = "updated"),
         FIELD(Created, .json = "created"));

DESCRIBE(Role, FIELD(ID, .json = "-", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "-", .orm = "org_id"),
         FIELD(Version, .json = "version"), FIELD(UID, .json = "uid", .orm = "uid"), FIELD(Name, .json = "name"),
         FIELD(DisplayName, .json = "displayName"), FIELD(Group, .json = "group", .orm = "group_name"),
         FIELD(Description, .json = "description"), FIELD(Hidden, .json = "hidden"), FIELD(Updated, .json = "updated"),
         FIELD(Created, .json = "created"));

// Permissions, Delegatable and Hidden are left out when empty. Delegatable is an optional, so a
// false that was set is still written, while a Hidden of false is not; Role writes its Hidden
// either way.
DESCRIBE(RoleDTO, FIELD(Version, .json = "version"), FIELD(UID, .json = "uid", .orm = "uid"),
         FIELD(Name, .json = "name"), FIELD(DisplayName, .json = "displayName"),
         FIELD(Description, .json = "description"), FIELD(Group, .json = "group", .orm = "group_name"),
         FIELD(Permissions, .json = "permissions,omitempty"), FIELD(Delegatable, .json = "delegatable,omitempty"),
         FIELD(Hidden, .json = "hidden,omitempty"), FIELD(ID, .json = "-", .orm = "pk autoincr 'id'"),
         FIELD(OrgID, .json = "-", .orm = "org_id"), FIELD(Updated, .json = "updated"),
         FIELD(Created, .json = "created"));

DESCRIBE(UserRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "orgId", .orm = "org_id"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(UserID, .json = "userId", .orm = "user_id"),
         FIELD(Created));

DESCRIBE(TeamRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"), FIELD(OrgID, .json = "orgId", .orm = "org_id"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(TeamID, .json = "teamId", .orm = "team_id"),
         FIELD(Created));

DESCRIBE(BuiltinRole, FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"),
         FIELD(RoleID, .json = "roleId", .orm = "role_id"), FIELD(OrgID, .json = "orgId", .orm = "org_id"), FIELD(Role),
         FIELD(Updated), FIELD(Created));

std::string Role::GetDisplayName() const {
  if (!IsFixed() || !DisplayName.empty()) {
    return DisplayName;
  }
  // For "fixed:org.users:writer:" the prefix goes first, then the colons become spaces, and the
  // trim drops the one left at the end: "org.users writer".
  return std::string(text::Trim(text::ReplaceAll(text::TrimPrefix(Name, FixedRolePrefix), ":", " "), " "));
}

Result<> Role::WriteJSON(json::Writer& writer) const {
  return WriteRole(writer, *this);
}

// Permissions and Delegatable have no counterpart in Role and are dropped. A field added to both
// types has to be copied here as well, or it keeps its default.
Role RoleDTO::Role() const {
  return {.ID = ID,
          .OrgID = OrgID,
          .Version = Version,
          .UID = UID,
          .Name = Name,
          .DisplayName = DisplayName,
          .Group = Group,
          .Description = Description,
          .Hidden = Hidden,
          .Updated = Updated,
          .Created = Created};
}

std::string RoleDTO::GetDisplayName() const {
  const std::string displayName = Role().GetDisplayName();
  // Empty for a role such as "custom:a", which is not fixed and has no display name, so its name
  // is shown.
  return displayName.empty() ? Name : displayName;
}

std::string RoleDTO::LogID() const {
  const std::string org = Global() ? "Global" : text::Format("OrgId:%d", OrgID);
  return UID.empty() ? text::Format("[%s Role:%v]", org, Name) : text::Format("[%s RoleUID:%v]", org, UID);
}

Result<> RoleDTO::WriteJSON(json::Writer& writer) const {
  return WriteRole(writer, *this);
}

}  // namespace lumeris::accesscontrol
