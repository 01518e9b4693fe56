/*
 * Reads and replaces the permission lists of dashboards and folders. A handler finds the dashboard
 * or folder, asks a guardian whether the caller may administer it, and then shows the list or
 * works out its replacement. An update validates the items, merges in the entries the caller
 * couldn't see, and lets the guardian check the result before anything is stored. Storage depends
 * on access control: when it is disabled the list is saved whole, otherwise it becomes commands to
 * the permissions service.
 */
#include "pkg/api/dashboard_permissions/dashboard_permissions.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "pkg/api/apierrors/apierrors.h"
#include "pkg/api/dtos/dashboard_acl.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/request/request.h"
#include "pkg/api/routing/route_register.h"
#include "pkg/api/steps/steps.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/middleware.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/folder_service.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using apierrors::ToFolderErrorResponse;
using models::DashboardACL;
using models::DashboardACLInfoDTO;
using models::ReqContext;
using response::Response;

/// No item may name more than one holder: a user, a team or a role.
response::OrAnswer<> Validate(const std::vector<dtos::DashboardACLUpdateItem>& items) {
  // The first bad item decides the answer. User 3 with team 5 fails the first test, and user 3
  // with a role fails the second. An item that names nobody passes here.
  for (const dtos::DashboardACLUpdateItem& item : items) {
    if (item.UserID > 0 && item.TeamID > 0) {
      return response::Error(http::StatusBadRequest, models::ErrPermissionWithUserAndTeam.Text);
    }
    if ((item.UserID > 0 || item.TeamID > 0) && item.Role) {
      return response::Error(http::StatusBadRequest, models::ErrPermissionWithRole.Text);
    }
  }
  return {};
}

// A zero ID or a missing role means that the entry is not of that kind, so those must never count
// as equal. Otherwise two entries for different roles, both with user ID 0, would pass for the
// same holder.
bool IsForSameHolder(const DashboardACL& next, const DashboardACLInfoDTO& current) {
  return (next.UserID != 0 && next.UserID == current.UserId) || (next.TeamID != 0 && next.TeamID == current.TeamId) ||
         (next.Role && next.Role == current.Role);
}

std::string NameOf(const std::optional<roletype::RoleType>& role) {
  return role ? role->String() : "";
}

}  // namespace

void DashboardPermissionsAPI::RegisterRoutes(routing::RouteRegister& routes) const {
  using namespace dashboards;
  using routing::Wrap;
  const accesscontrol::Middleware authorize(services.AccessControl);
  // When access control is off this asks just for a signed-in caller, which leaves the real
  // decision to the guardian in the handlers.
  const auto may = [&](const accesscontrol::Evaluator& evaluator) {
    return authorize(middleware::RequireSignedIn, evaluator);
  };
  const auto addRoutes = [&](routing::RouteRegister& api) {
    // Both path forms lead to the same handlers, and DashboardOfPath sorts out which one was used.
    for (const char* dashboard : {"/dashboards/uid/:uid/permissions", "/dashboards/id/:dashboardId/permissions"}) {
      api.Group(dashboard, [&](routing::RouteRegister& permissions) {
        permissions.Get("/", may(ActionDashboardsPermissionsRead),
                        Wrap(this, &DashboardPermissionsAPI::GetDashboardPermissionList));
        permissions.Post("/", may(ActionDashboardsPermissionsWrite),
                         Wrap(this, &DashboardPermissionsAPI::UpdateDashboardPermissions));
      });
    }
    // Folder routes can name their scope from the uid in the path. The dashboard routes above
    // check the action without a scope, and the guardian then judges the particular dashboard.
    const std::string folder = FolderScopes.GetResourceScopeUID(accesscontrol::Parameter(":uid"));
    api.Group("/folders/:uid/permissions", [&](routing::RouteRegister& permissions) {
      permissions.Get("/", may({ActionFoldersPermissionsRead, folder}),
                      Wrap(this, &DashboardPermissionsAPI::GetFolderPermissionList));
      permissions.Post("/", may({ActionFoldersPermissionsWrite, folder}),
                       Wrap(this, &DashboardPermissionsAPI::UpdateFolderPermissions));
    });
  };
  routes.Group("/api", addRoutes, middleware::RequireSignedIn);
}

response::OrAnswer<models::Dashboard> DashboardPermissionsAPI::DashboardOfPath(const ReqContext& c) const {
  models::GetDashboardQuery query{.Uid = request::Param(c, ":uid"), .OrgId = c.OrgID, .WithoutData = true};
  // An empty uid means that the request came by the numeric route, where a malformed ID ends it
  // with an error answer. The dashboard's content isn't loaded, as only its identity is needed.
  if (query.Uid.empty()) {
    query.Id = TRY(request::IDParam(c, ":dashboardId"));
  }
  return GetDashboardHelper(c.Ctx(), services.Dashboards, query);
}

// Prepares entries for display. The list is taken by value, so it can be filtered and filled in
// without touching the caller's copy.
std::vector<DashboardACLInfoDTO> DashboardPermissionsAPI::Shown(const ReqContext& c,
                                                                std::vector<DashboardACLInfoDTO> entries) const {
  // Users hidden by the configuration are dropped, except for server admins and for callers
  // looking at their own entry. NextEntries has to put such entries back on an update.
  std::erase_if(entries, [&](const DashboardACLInfoDTO& entry) {
    return !c.IsZephrinAdmin && entry.UserId > 0 && entry.UserLogin != c.Login &&
           services.Cfg.HiddenUsers.contains(entry.UserLogin);
  });
  for (DashboardACLInfoDTO& entry : entries) {
    entry.UserAvatarUrl = dtos::GetGravatarUrl(services.Cfg, entry.UserEmail);
    if (entry.TeamId > 0) {
      entry.TeamAvatarUrl = dtos::GetGravatarUrlWithDefault(services.Cfg, entry.TeamEmail, entry.Team);
    }
    // Entries without a slug are left without a link.
    if (!entry.Slug.empty()) {
      entry.Url = models::GetDashboardFolderUrl(entry.IsFolder, entry.Uid, entry.Slug);
    }
  }
  return entries;
}

// Builds the full list that would replace the current one and has the guardian check it. Nothing
// is stored here, so a refusal leaves the permissions as they were. For a folder, dashboardID is
// the folder's ID.
response::OrAnswer<std::vector<DashboardACL>> DashboardPermissionsAPI::NextEntries(
    const ReqContext& c, guardian::DashboardGuardian& guardian, int64_t dashboardID,
    const std::vector<dtos::DashboardACLUpdateItem>& items, std::string_view message) const {
  const Time now = services.Clock.Now();
  std::vector<DashboardACL> entries;
  for (const dtos::DashboardACLUpdateItem& item : items) {
    entries.push_back({.OrgID = c.OrgID,
                       .DashboardID = dashboardID,
                       .UserID = item.UserID,
                       .TeamID = item.TeamID,
                       .Role = item.Role,
                       .Permission = item.Permission,
                       .Created = now,
                       .Updated = now});
  }
  // The caller never saw the hidden entries and couldn't send them back. Without this step, saving
  // the visible list would silently remove them.
  const std::vector<DashboardACL> hidden =
      TRY_OR(guardian.GetHiddenACL(services.Cfg), response::For(error, "Error while retrieving hidden permissions"));
  entries.insert(entries.end(), hidden.begin(), hidden.end());
  // The check runs on the merged list, so a clash with a hidden entry is found as well. Duplicates
  // and overrides that aren't higher come back as errors and give 400, whereas a plain false means
  // that callers would lose their own admin right, which gives 403.
  const bool staysAdmin = TRY_OR(guardian.CheckPermissionBeforeUpdate(models::PermissionType::Admin, entries),
                                 response::For(error, message,
                                               {{guardian::ErrPermissionAlreadyExists, http::StatusBadRequest, ""},
                                                {guardian::ErrOverrideNotHigher, http::StatusBadRequest, ""}}));
  if (!staysAdmin) {
    return response::Error(http::StatusForbidden, "Cannot remove own admin permission for a folder");
  }
  return entries;
}

// Turns the replacement of a list into commands for single holders. If user 3 and team 5 have
// entries now and the new list names just user 3, the result is one command that sets user 3 and
// one for team 5 that carries no permission.
Result<> DashboardPermissionsAPI::UpdateDashboardAccessControl(const Context& ctx, int64_t orgID, std::string_view uid,
                                                               bool isFolder, const std::vector<DashboardACL>& next,
                                                               const std::vector<DashboardACLInfoDTO>& current) const {
  std::vector<accesscontrol::SetResourcePermissionCommand> commands;
  for (const DashboardACL& entry : next) {
    commands.push_back({.UserID = entry.UserID,
                        .TeamID = entry.TeamID,
                        .BuiltinRole = NameOf(entry.Role),
                        .Permission = std::string(models::String(entry.Permission))});
  }
  // Holders missing from the new list need a command of their own, because the ones above mention
  // only those who stay or are added.
  for (const DashboardACLInfoDTO& entry : current) {
    if (std::ranges::none_of(next, [&](const DashboardACL& other) { return IsForSameHolder(other, entry); })) {
      commands.push_back({.UserID = entry.UserId, .TeamID = entry.TeamId, .BuiltinRole = NameOf(entry.Role)});
    }
  }
  accesscontrol::PermissionsService& permissions =
      isFolder ? services.FolderPermissions : services.DashboardPermissions;
  return permissions.SetPermissions(ctx, orgID, uid, commands).Status();
}

Response DashboardPermissionsAPI::GetDashboardPermissionList(ReqContext& c) const {
  const models::Dashboard dashboard = TRY(DashboardOfPath(c));
  const auto guardian = services.Guardians.New(c.Ctx(), dashboard.Id, c.OrgID, c.User());
  TRY(DashboardGuardianResponse(guardian->CanAdmin()));
  return response::JSON(http::StatusOK, Shown(c, TRY_OR(guardian->GetACLWithoutDuplicates(),
                                                        response::For(error, "Failed to get dashboard permissions"))));
}

Response DashboardPermissionsAPI::UpdateDashboardPermissions(ReqContext& c) const {
  // The body is bound and validated before anything is looked up, so a malformed request is
  // refused without reaching the dashboard service.
  const auto command = TRY(request::Bound<dtos::UpdateDashboardACLCommand>(c));
  TRY(Validate(command.Items));
  const models::Dashboard dashboard = TRY(DashboardOfPath(c));
  const auto guardian = services.Guardians.New(c.Ctx(), dashboard.Id, c.OrgID, c.User());
  TRY(DashboardGuardianResponse(guardian->CanAdmin()));
  constexpr std::string_view checkFailed = "Error while checking dashboard permissions";
  const std::vector<DashboardACL> next = TRY(NextEntries(c, *guardian, dashboard.Id, command.Items, checkFailed));
  if (services.AccessControl.IsDisabled()) {
    TRY_OR(services.Dashboards.UpdateDashboardACL(c.Ctx(), dashboard.Id, next),
           response::For(error, "Failed to create permission",
                         {{models::ErrDashboardPermissionWithoutSubject, http::StatusConflict, ""},
                          {models::ErrDashboardPermissionWithoutDashboard, http::StatusConflict, ""}}));
  } else {
    // The current entries are read before the update, since the difference from them decides whose
    // permissions are withdrawn. GetACL is used without the filter in Shown, so hidden users are
    // compared too, and NextEntries has kept them in the new list.
    const auto current = TRY_OR(guardian->GetACL(), response::For(error, checkFailed));
    TRY_OR(UpdateDashboardAccessControl(c.Ctx(), dashboard.OrgId, dashboard.Uid, /*isFolder=*/false, next, current),
           response::For(error, "Failed to update permissions"));
  }
  return response::Success("Dashboard permissions updated");
}

Response DashboardPermissionsAPI::GetFolderPermissionList(ReqContext& c) const {
  const models::Folder folder =
      TRY_OR(services.Folders.GetFolderByUID(c.Ctx(), c.User(), c.OrgID, request::Param(c, ":uid")),
             ToFolderErrorResponse(error));
  const auto guardian = services.Guardians.New(c.Ctx(), folder.Id, c.OrgID, c.User());
  // A failed check counts as a refusal here, while UpdateFolderPermissions reports the error
  // itself.
  if (!guardian->CanAdmin().Or(false)) {
    return ToFolderErrorResponse(dashboards::ErrAccessDeniedToFolder);
  }
  std::vector<DashboardACLInfoDTO> entries =
      Shown(c, TRY_OR(guardian->GetACL(), response::For(error, "Failed to get folder permissions")));
  // The guardian treats a folder like a dashboard, so the entries are relabelled to carry the
  // folder's ID as FolderId and no dashboard ID.
  for (DashboardACLInfoDTO& entry : entries) {
    entry.FolderId = folder.Id;
    entry.DashboardId = 0;
  }
  return response::JSON(http::StatusOK, entries);
}

Response DashboardPermissionsAPI::UpdateFolderPermissions(ReqContext& c) const {
  const auto command = TRY(request::Bound<dtos::UpdateDashboardACLCommand>(c));
  TRY(Validate(command.Items));
  const models::Folder folder =
      TRY_OR(services.Folders.GetFolderByUID(c.Ctx(), c.User(), c.OrgID, request::Param(c, ":uid")),
             ToFolderErrorResponse(error));
  const auto guardian = services.Guardians.New(c.Ctx(), folder.Id, c.OrgID, c.User());
  if (!TRY_OR(guardian->CanAdmin(), ToFolderErrorResponse(error))) {
    return ToFolderErrorResponse(dashboards::ErrAccessDeniedToFolder);
  }
  const std::vector<DashboardACL> next =
      TRY(NextEntries(c, *guardian, folder.Id, command.Items, "Error while checking folder permissions"));
  if (services.AccessControl.IsDisabled()) {
    // Folders go through the dashboard service under their own ID, so its errors speak of
    // dashboards. The texts are replaced here by the ones for folders, and the status stays 409.
    TRY_OR(services.Dashboards.UpdateDashboardACL(c.Ctx(), folder.Id, next),
           response::For(error, "Failed to create permission",
                         {{models::ErrDashboardPermissionWithoutSubject, http::StatusConflict,
                           models::ErrFolderPermissionWithoutSubject.Text},
                          {models::ErrDashboardPermissionWithoutDashboard, http::StatusConflict,
                           models::ErrFolderPermissionWithoutFolder.Text}}));
    return response::JSON(
        http::StatusOK,
        json::Value::Object({{"message", "Folder permissions updated"}, {"id", folder.Id}, {"title", folder.Title}}));
  }
  const auto current = TRY_OR(guardian->GetACL(), response::For(error, "Error while checking dashboard permissions"));
  // The flag selects the folder permissions service, which is addressed by uid and not by the
  // numeric ID used above.
  TRY_OR(UpdateDashboardAccessControl(c.Ctx(), c.OrgID, folder.Uid, /*isFolder=*/true, next, current),
         response::For(error, "Failed to create permission"));
  return response::Success("Dashboard permissions updated");
}

}  // namespace lumeris::api
