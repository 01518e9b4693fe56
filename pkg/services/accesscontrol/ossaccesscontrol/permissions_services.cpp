/*
 * Builds the permission services for teams, dashboards, folders and service accounts by filling in
 * one options record per kind and passing it to resourcepermissions::New. Each record maps level
 * names to actions and has a validator that looks the resource up within its organisation; some
 * add a hook that works in a database session or a solver for inherited scopes. Dashboards and
 * folders share the validator maker and the row lock, because both are rows of one table. The
 * validators and the solver keep references to the stores, so the stores must outlive the
 * services.
 */
#include "pkg/services/accesscontrol/ossaccesscontrol/permissions_services.h"

#include "base/text/numbers.h"
#include "pkg/models/org.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/services/serviceaccounts/store.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/services/team/membership.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/model.h"

namespace lumeris::ossaccesscontrol {
namespace {

using Actions = std::vector<std::string>;
using Levels = decltype(resourcepermissions::Options::PermissionsToActions);

/// The actions, and then more.
Actions With(Actions actions, std::initializer_list<std::string_view> more) {
  // The list comes in by value, so the caller's copy stays as it was and can be extended again for
  // another level. The range insert makes a std::string from each view, so the result does not
  // depend on how long the views live.
  actions.insert(actions.end(), more.begin(), more.end());
  return actions;
}

// Admin starts from Member, so it holds the read action plus four more, five in all. An action
// added to Member reaches Admin as well.
Levels TeamLevels() {
  using namespace accesscontrol;
  const Actions member = With({}, {ActionTeamsRead});
  return {{"Member", member},
          {"Admin", With(member, {ActionTeamsDelete, ActionTeamsWrite, ActionTeamsPermissionsRead,
                                  ActionTeamsPermissionsWrite})}};
}

// Each level contains the one before it: View has one action, Edit three and Admin five. Only
// Admin can read or change the permissions themselves.
Levels DashboardLevels() {
  using namespace dashboards;
  const Actions view = With({}, {ActionDashboardsRead});
  const Actions edit = With(view, {ActionDashboardsWrite, ActionDashboardsDelete});
  const Actions admin = With(edit, {ActionDashboardsPermissionsRead, ActionDashboardsPermissionsWrite});
  return {{"View", view}, {"Edit", edit}, {"Admin", admin}};
}

// A folder level is the dashboard level of the same name followed by the folder's own actions, so
// a grant on a folder also covers the dashboards in it. View has 1 + 2 = 3 actions, Edit 3 + 8 =
// 11 and Admin 5 + 10 = 15.
Levels FolderLevels() {
  using namespace accesscontrol;
  using namespace dashboards;
  const Actions view = With({}, {ActionFoldersRead, ActionAlertingRuleRead});
  const Actions edit = With(view, {ActionFoldersWrite, ActionFoldersDelete, ActionDashboardsCreate,
                                   ActionAlertingRuleCreate, ActionAlertingRuleWrite, ActionAlertingRuleDelete});
  const Actions admin = With(edit, {ActionFoldersPermissionsRead, ActionFoldersPermissionsWrite});

  Levels levels = DashboardLevels();
  // The level names must be those of DashboardLevels, since indexing with a new name would add a
  // separate level that holds folder actions only.
  for (const auto& [level, own] : Levels{{"View", view}, {"Edit", edit}, {"Admin", admin}}) {
    levels[level].insert(levels[level].end(), own.begin(), own.end());
  }
  return levels;
}

// Edit lets its holder read and write the account, while deleting it and managing its permissions
// take Admin.
Levels ServiceAccountLevels() {
  using namespace serviceaccounts;
  const Actions edit = With({}, {ActionRead, ActionWrite});
  return {{"Edit", edit}, {"Admin", With(edit, {ActionDelete, ActionPermissionsRead, ActionPermissionsWrite})}};
}

/// The text goes into the scope as it is. A grant on "07" would open resource 7, but be missing from its list and
/// outlast a removal there.
Result<int64_t> ParseResourceID(std::string_view resourceID) {
  const int64_t id = TRY(text::ParseInt(resourceID));
  // Printing the number back and comparing accepts a single spelling for each id: "+7" parses to
  // 7, prints as "7" and is refused. Text that is no number has already failed in ParseInt, with
  // that function's error.
  if (text::FormatInt(id) != resourceID) {
    return errors::Format("invalid resource id %q", resourceID);
  }
  return id;
}

// Mirrors a user's level on a team in the team's list of members. It writes through the session it
// is given, so that the membership and the permission can succeed or fail together.
Result<> KeepMembershipInStep(sqlstore::DBSession& session, int64_t orgID, accesscontrol::User holder,
                              std::string_view resourceID, std::string_view level) {
  const int64_t teamID = TRY(text::ParseInt(resourceID));
  // Removal comes before the checks below, so a user who has left the organisation can still be
  // taken off the team.
  if (level.empty()) {
    return team::RemoveTeamMember(session, {.OrgId = orgID, .UserId = holder.ID, .TeamId = teamID});
  }
  // Without this check the choice of permission further down would take an unknown level for
  // "Member".
  if (level != "Member" && level != "Admin") {
    return errors::Format("invalid team permission type %s", level);
  }
  // The list of members shows names and addresses, so users of other organisations are as good as unknown.
  if (!TRY(session.Where("org_id=? AND user_id=?", orgID, holder.ID).Exist(models::OrgUser{}))) {
    return user::ErrUserNotFound;
  }
  // A plain member is stored as None. That value still means a membership, unlike the removal
  // above, which leaves no row.
  const auto permission = level == "Admin" ? models::PermissionType::Admin : models::PermissionType::None;
  return team::AddOrUpdateTeamMemberHook(session, holder.ID, orgID, teamID, holder.IsExternal, permission);
}

/// Dashboards and folders share one table, and so their uids.
resourcepermissions::ResourceValidator DashboardRowValidator(dashboards::Store& store, bool isFolder) {
  return [&store, isFolder](const Context& ctx, int64_t orgID, std::string_view uid) -> Result<> {
    const models::Dashboard row =
        TRY(store.GetDashboard(ctx, {.Uid = std::string(uid), .OrgId = orgID, .WithoutData = true}));
    // The lookup by uid finds dashboards and folders alike, so the kind has to be compared.
    // Otherwise the uid of a folder would be accepted under "dashboards", and the grant would get
    // a scope of the wrong kind.
    if (row.IsFolder != isFolder) {
      return errors::New("not found");
    }
    return {};
  };
}

/// Locks the row, since a dashboard or folder that gets another uid takes along only what is granted by then.
Result<> KeepDashboardRow(sqlstore::DBSession& session, int64_t orgID, std::string_view uid) {
  // One column is enough, as what counts is whether a row matches and that ForUpdate locks it
  // until the transaction ends. The kind of the row is left to the validator.
  session.Table("dashboard").Cols("id").Where("org_id=? AND uid=?", orgID, uid);
  // No match means that no row in the organisation has this uid now, for example because it was
  // just renamed. The error keeps a grant from being stored for a uid that nothing bears.
  return TRY(session.ForUpdate().Find<int64_t>()).empty() ? dashboards::ErrDashboardNotFound : Result<>();
}

// Gives the scope of the folder that holds a dashboard, so that grants on the folder can be listed
// with the dashboard's own. It looks one step up and does not go on to a parent of that folder.
resourcepermissions::InheritedScopesSolver ParentFolderSolver(dashboards::Store& store) {
  return [&store](const Context& ctx, int64_t orgID, std::string_view uid) -> Result<std::vector<std::string>> {
    const models::Dashboard dashboard =
        TRY(store.GetDashboard(ctx, {.Uid = std::string(uid), .OrgId = orgID, .WithoutData = true}));
    // A dashboard outside a folder has FolderId 0, and so inherits nothing.
    if (dashboard.FolderId <= 0) {
      return {};
    }
    // The dashboard row refers to its folder by numeric id, but scopes are built from uids, hence
    // the second lookup.
    const models::Dashboard folder =
        TRY(store.GetDashboard(ctx, {.Id = dashboard.FolderId, .OrgId = orgID, .WithoutData = true}));
    return std::vector{dashboards::FolderScopes.GetResourceScopeUID(folder.Uid)};
  };
}

}  // namespace

Result<std::unique_ptr<accesscontrol::TeamPermissionsService>> ProvideTeamPermissions(
    const resourcepermissions::Services& services) {
  const auto validate = [&teams = services.Teams](const Context& ctx, int64_t orgID, std::string_view id) -> Result<> {
    const int64_t teamID = TRY(ParseResourceID(id));
    return teams.GetTeamById(ctx, {.OrgId = orgID, .Id = teamID}).Status();
  };
  // Users are the only holders allowed, and OnSetUser is the hook that keeps memberships in step,
  // so no grant can be made here that has no membership to match. OnlyManaged keeps permissions
  // that were granted by other means out of the list.
  return resourcepermissions::New({.Resource = "teams",
                                   .ResourceAttribute = "id",
                                   .OnlyManaged = true,
                                   .ResourceValidator = validate,
                                   .Assignments = {.Users = true},
                                   .PermissionsToActions = TeamLevels(),
                                   .ReaderRoleName = "Team permission reader",
                                   .WriterRoleName = "Team permission writer",
                                   .RoleGroup = "Teams",
                                   .OnSetUser = KeepMembershipInStep},
                                  services);
}

Result<std::unique_ptr<accesscontrol::DashboardPermissionsService>> ProvideDashboardPermissions(
    const resourcepermissions::Services& services, dashboards::Store& dashboards) {
  return resourcepermissions::New({.Resource = "dashboards",
                                   .ResourceAttribute = "uid",
                                   .ResourceValidator = DashboardRowValidator(dashboards, /*isFolder=*/false),
                                   .ResourceKeeper = KeepDashboardRow,
                                   .Assignments = {.Users = true, .Teams = true, .BuiltInRoles = true},
                                   .PermissionsToActions = DashboardLevels(),
                                   .ReaderRoleName = "Dashboard permission reader",
                                   .WriterRoleName = "Dashboard permission writer",
                                   .RoleGroup = "Dashboards",
                                   .InheritedScopesSolver = ParentFolderSolver(dashboards)},
                                  services);
}

Result<std::unique_ptr<accesscontrol::FolderPermissionsService>> ProvideFolderPermissions(
    const resourcepermissions::Services& services, dashboards::Store& dashboards) {
  // Folders set no solver, so their list has only what is granted on the folder itself. The keeper
  // is the one used for dashboards, since it locks a row of the shared table.
  return resourcepermissions::New({.Resource = "folders",
                                   .ResourceAttribute = "uid",
                                   .ResourceValidator = DashboardRowValidator(dashboards, /*isFolder=*/true),
                                   .ResourceKeeper = KeepDashboardRow,
                                   .Assignments = {.Users = true, .Teams = true, .BuiltInRoles = true},
                                   .PermissionsToActions = FolderLevels(),
                                   .ReaderRoleName = "Folder permission reader",
                                   .WriterRoleName = "Folder permission writer",
                                   .RoleGroup = "Folders"},
                                  services);
}

Result<std::unique_ptr<accesscontrol::ServiceAccountPermissionsService>> ProvideServiceAccountPermissions(
    const resourcepermissions::Services& services, serviceaccounts::Store& serviceAccounts) {
  const auto validate = [&serviceAccounts](const Context& ctx, int64_t orgID, std::string_view id) -> Result<> {
    // A malformed id returns from the lambda before the store is asked. The id of an ordinary user
    // fails in the store, as it belongs to no service account.
    return serviceAccounts.RetrieveServiceAccount(ctx, orgID, TRY(ParseResourceID(id))).Status();
  };
  // Built-in roles are not among the assignments, so there is no route for granting a service
  // account to a role.
  return resourcepermissions::New({.Resource = "serviceaccounts",
                                   .ResourceAttribute = "id",
                                   .ResourceValidator = validate,
                                   .Assignments = {.Users = true, .Teams = true},
                                   .PermissionsToActions = ServiceAccountLevels(),
                                   .ReaderRoleName = "Service account permission reader",
                                   .WriterRoleName = "Service account permission writer",
                                   .RoleGroup = "Service accounts"},
                                  services);
}

}  // namespace lumeris::ossaccesscontrol
