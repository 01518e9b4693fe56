/*
 * Answers each question by naming an action, mostly with a scope, and asking access control
 * whether the user has it. Questions about the guardian's own dashboard or folder go through
 * `MayOnRow`, which picks the folder or dashboard variant of the action, and end in `May`, where
 * evaluation and logging happen. The row is read when first needed and then kept. Permissions read
 * anew for the first evaluation stay in the private copy of the user, on which later questions
 * rely. Permission lists are translated from resource permissions into dashboard entries.
 */
#include <optional>
#include <utility>

#include "pkg/models/dashboard.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/guardian/guardianimpl/kinds.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::guardian {
namespace {

using namespace dashboards;
using accesscontrol::Evaluator;
using accesscontrol::ResourcePermission;
using models::PermissionType;

// A name that is none of the three gives None, so a permission whose actions match no level is
// still listed, with that level.
PermissionType LevelNamed(std::string_view name) {
  for (const PermissionType level : {PermissionType::View, PermissionType::Edit, PermissionType::Admin}) {
    if (models::String(level) == name) {
      return level;
    }
  }
  return PermissionType::None;
}

// Leaves `Inherited` unset, so `HiddenACL` takes each of these entries for the row's own.
models::DashboardACLInfoDTO EntryOf(const models::Dashboard& row, const ResourcePermission& permission,
                                    PermissionType level) {
  models::DashboardACLInfoDTO entry{.OrgId = row.OrgId,
                                    .DashboardId = row.Id,
                                    .FolderId = row.FolderId,
                                    .Created = permission.Created,
                                    .Updated = permission.Updated,
                                    .UserId = permission.UserId,
                                    .UserLogin = permission.UserLogin,
                                    .UserEmail = permission.UserEmail,
                                    .TeamId = permission.TeamId,
                                    .TeamEmail = permission.TeamEmail,
                                    .Team = permission.Team,
                                    .Permission = level,
                                    .PermissionName = std::string(models::String(level)),
                                    .Uid = row.Uid,
                                    .Title = row.Title,
                                    .Slug = row.Slug,
                                    .IsFolder = row.IsFolder,
                                    .Url = row.GetUrl()};
  // An empty name means that a user or team holds the permission. `Role` then stays unset instead
  // of holding an empty role.
  if (!permission.BuiltInRole.empty()) {
    entry.Role = roletype::RoleType(permission.BuiltInRole);
  }
  return entry;
}

class AccessControlGuardian final : public DashboardGuardian {
 public:
  explicit AccessControlGuardian(const Assignment& assignment) : my(assignment), user(assignment.User) {}

  Result<bool> CanSave() override { return MayOnRow(ActionFoldersWrite, ActionDashboardsWrite); }
  Result<bool> CanEdit() override { return my.Services.Cfg.ViewersCanEdit ? CanView() : CanSave(); }
  Result<bool> CanView() override { return MayOnRow(ActionFoldersRead, ActionDashboardsRead); }
  Result<bool> CanDelete() override { return MayOnRow(ActionFoldersDelete, ActionDashboardsDelete); }

  Result<bool> CanAdmin() override {
    // Needs both actions. When reading is refused, the second question isn't asked.
    return TRY(MayOnRow(ActionFoldersPermissionsRead, ActionDashboardsPermissionsRead)) &&
           TRY(MayOnRow(ActionFoldersPermissionsWrite, ActionDashboardsPermissionsWrite));
  }

  Result<bool> CanCreate(int64_t folderID, bool isFolder) override {
    // Creating a folder is judged without a scope, so `folderID` plays no part.
    if (isFolder) {
      return May(ActionFoldersCreate);
    }
    // The root has no row to read, so 0 is translated to the general folder's uid. An id that
    // can't be read makes the question fail rather than answer false.
    const std::string folder = folderID == 0 ? std::string(GeneralFolderUID) : TRY(Read(folderID)).Uid;
    return May({ActionDashboardsCreate, FolderScopes.GetResourceScopeUID(folder)});
  }

  Result<bool> CheckPermissionBeforeUpdate(PermissionType, const std::vector<models::DashboardACL>&) override {
    return true;
  }

  Result<std::vector<models::DashboardACLInfoDTO>> GetACL() override {
    // Needed even if the folder's uid is known, because the entries also show the row's title,
    // slug and URL.
    TRY(Load());
    accesscontrol::PermissionsService& permissions =
        row->IsFolder ? my.Services.FolderPermissions : my.Services.DashboardPermissions;
    std::vector<models::DashboardACLInfoDTO> acl;
    for (const ResourcePermission& permission : TRY(permissions.GetPermissions(my.Ctx, user, row->Uid))) {
      if (permission.IsManaged) {
        acl.push_back(EntryOf(*row, permission, LevelNamed(permissions.MapActions(permission))));
      }
    }
    return acl;
  }

  // No entry here is marked as inherited, so none can make another superfluous.
  Result<std::vector<models::DashboardACLInfoDTO>> GetACLWithoutDuplicates() override { return GetACL(); }

  Result<std::vector<models::DashboardACL>> GetHiddenACL(const setting::Cfg& cfg) override {
    return HiddenACL(*this, user, cfg);
  }

 private:
  Result<models::Dashboard> Read(int64_t id) {
    // Looks in the user's current organisation, not in `my.OrgID`.
    return my.Services.Dashboards.GetDashboard(my.Ctx, {.Id = id, .OrgId = user.OrgID, .WithoutData = true});
  }

  Result<> Load() {
    // A failed read leaves `row` empty, so the next question tries again.
    if (!row) {
      row = TRY(Read(my.DashboardID));
    }
    return {};
  }

  Result<bool> MayOnRow(std::string_view folderAction, std::string_view dashboardAction) {
    // The uid is all that the scope needs, which saves reading the row. It is given for folders
    // only, so the folder action is the right one.
    if (!my.FolderUid.empty()) {
      return May({folderAction, FolderScopes.GetResourceScopeUID(my.FolderUid)});
    }
    TRY(Load());
    return row->IsFolder ? May({folderAction, FolderScopes.GetResourceScopeUID(row->Uid)})
                         : May({dashboardAction, DashboardScopes.GetResourceScopeUID(row->Uid)});
  }

  Result<bool> May(const Evaluator& evaluator) {
    accesscontrol::AccessControl& access = my.Services.AccessControl;
    // The flag is cleared whatever the outcome, even if the evaluation fails. A question that
    // already fails while reading the row doesn't get here and leaves the flag set. If `CanAdmin`
    // comes first, its read action uses `EvaluateAnew` and its write action `Evaluate`.
    const Result<bool> allowed = std::exchange(isFirstQuestion, false) ? access.EvaluateAnew(my.Ctx, user, evaluator)
                                                                       : access.Evaluate(my.Ctx, user, evaluator);
    if (!allowed.Ok()) {
      my.Logger.Debug("Failed to evaluate access control to folder or dashboard", "error", allowed.Err(), "userId",
                      user.UserID, "id", my.DashboardID);
    } else if (!*allowed) {
      my.Logger.Debug("Access denied to folder or dashboard", "userId", user.UserID, "id", my.DashboardID,
                      "permissions", evaluator.GoString());
    }
    return allowed;
  }

  const Assignment my;
  user::SignedInUser user;  ///< A copy, which gets permissions that are newer than the caller's.
  bool isFirstQuestion = true;
  std::optional<models::Dashboard> row;
};

}  // namespace

std::unique_ptr<DashboardGuardian> NewAccessControlGuardian(const Assignment& assignment) {
  return std::make_unique<AccessControlGuardian>(assignment);
}

}  // namespace lumeris::guardian
