/*
 * Puts rules around the dashboard store: validation, permissions, provisioning and legacy alerts.
 * Dashboard saves first raise a refresh interval that is too short; `BuildCommand` then normalises
 * and checks the dashboard and makes a command of it. The store saves the command and runs the
 * hook from `BeforeCommitOf`, which adds alerts, default permissions and the caller's own data in
 * the same transaction. The hook needs the id that validation sets, so it is made after the
 * command. Ordinary deletions check for provisioning first, and look-ups other than
 * `SearchDashboards` go straight to the store.
 */
#include "pkg/services/dashboards/service/dashboard_service.h"

#include <unordered_map>

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "base/time/duration_text.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/models/dashboard_urls.h"
#include "pkg/models/folder.h"
#include "pkg/services/accesscontrol/permissions_service.h"
#include "pkg/services/alerting/extractor.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/shortid.h"

namespace lumeris::dashboards::service {
namespace {

using models::PermissionType;

// The root's title, which `CheckFolder` keeps folders from taking.
constexpr std::string_view GeneralFolderTitle = "General";

/// The made-up user as whom provisioning saves, with the permissions for just that.
user::SignedInUser ProvisioningUser(int64_t orgID) {
  const std::string allFolders = FolderScopes.GetResourceAllScope();
  // Creating a folder has no existing folder to name, hence the empty scope; the other three
  // actions cover all folders.
  user::ScopesByAction permissions{{std::string(ActionFoldersCreate), {""}},
                                   {std::string(ActionFoldersWrite), {allFolders}},
                                   {std::string(ActionDashboardsCreate), {allFolders}},
                                   {std::string(ActionDashboardsWrite), {allFolders}}};
  // The permissions are filed under `orgID`, so a user made for organisation 1 has none in
  // organisation 2.
  return {.OrgID = orgID,
          .OrgRole = roletype::RoleAdmin,
          .Login = "zephrin_dashboard_provisioning",
          .Permissions = {{orgID, std::move(permissions)}}};
}

// Decides whether the creator gets a permission of their own; an anonymous visitor has no account
// to hold one.
bool IsStoredPerson(const user::SignedInUser& user) {
  return user.IsRealUser() && !user.IsAnonymous;
}

// Expects a trimmed title and uid. `BuildCommand` trims them first, so " general " is refused like
// "General".
Result<> CheckFolder(const models::Dashboard& folder) {
  if (folder.FolderId > 0) {
    return ErrFolderCannotBeInFolder;
  }
  if (text::EqualFold(folder.Title, GeneralFolderTitle)) {
    return ErrFolderNameExists;
  }
  // Its scope would be that of the root, so that permissions on it would cover all that lies there.
  if (folder.Uid == GeneralFolderUID) {
    return ErrInvalidFolderUid;
  }
  return {};
}

// Leaves `Tags` empty; `SearchDashboards` fills them from all rows of the same dashboard.
models::Hit HitOf(const DashboardSearchProjection& row, const SortOption& sort) {
  models::Hit hit{.ID = row.ID,
                  .UID = row.UID,
                  .Title = row.Title,
                  .URI = "db/" + row.Slug,
                  .URL = models::GetDashboardFolderUrl(row.IsFolder, row.UID, row.Slug),
                  .Type = row.IsFolder ? models::HitTypeFolder : models::HitTypeDashboard,
                  .FolderID = row.FolderID,
                  .FolderUID = row.FolderUID,
                  .FolderTitle = row.FolderTitle};
  // At the root there is no folder page to link to, so `FolderURL` stays unset.
  if (row.FolderID > 0) {
    hit.FolderURL = models::GetFolderUrl(row.FolderUID, row.FolderSlug);
  }
  // Without a name the sort adds no extra column, and the row's `SortMeta` would mean nothing.
  if (!sort.MetaName.empty()) {
    hit.SortMeta = row.SortMeta;
    hit.SortMetaName = sort.MetaName;
  }
  return hit;
}

}  // namespace

DashboardServiceImpl::DashboardServiceImpl(const Services& services) : services(services) {
  // A warning is enough, because validation and `StoreAlerts` both test `Alerts` for null and pass
  // over it.
  if (LegacyAlertingIsOn() && services.Alerts == nullptr) {
    logger.Warn("Legacy alerting is not available: saving a dashboard neither validates nor extracts its alerts");
  }
}

// Changes `dto.Dashboard` as `BuildCommand` does. It doesn't raise the refresh interval, so one
// that is too short is refused here, where the saves below correct it.
Result<models::SaveDashboardCommand> DashboardServiceImpl::BuildSaveDashboardCommand(
    const Context& ctx, SaveDashboardDTO& dto, bool validateAlerts, bool validateProvisionedDashboard) {
  return BuildCommand(ctx, dto, *dto.User, validateAlerts, validateProvisionedDashboard);
}

Result<models::Dashboard> DashboardServiceImpl::SaveDashboard(const Context& ctx, SaveDashboardDTO& dto,
                                                              bool allowUiUpdate) {
  // Must come before `BuildCommand`, whose own check would refuse the save. With a minimum of
  // "10s", a refresh of "5s" becomes "10s" and passes.
  RaiseRefreshInterval(dto.Dashboard, "imported");
  // `allowUiUpdate` lifts the refusal of dashboards that come from files.
  const models::SaveDashboardCommand command =
      TRY(BuildCommand(ctx, dto, *dto.User, LegacyAlertingIsOn(), !allowUiUpdate));
  return TRY_OR(services.Store.SaveDashboard(ctx, command, BeforeCommitOf(dto, *dto.User, /*withAlerts=*/true)),
                errors::Format("saving dashboard failed: %w", error));
}

Result<models::Dashboard> DashboardServiceImpl::ImportDashboard(const Context& ctx, SaveDashboardDTO& dto) {
  RaiseRefreshInterval(dto.Dashboard, "imported");
  // Imports neither validate nor store alerts, and may not replace a dashboard that comes from a
  // file.
  const models::SaveDashboardCommand command = TRY(BuildCommand(ctx, dto, *dto.User, false, true));
  return services.Store.SaveDashboard(ctx, command, BeforeCommitOf(dto, *dto.User, /*withAlerts=*/false));
}

Result<models::Dashboard> DashboardServiceImpl::SaveProvisionedDashboard(const Context& ctx, SaveDashboardDTO& dto,
                                                                         const DashboardProvisioning& provisioning) {
  RaiseRefreshInterval(dto.Dashboard, "provisioned");
  // A named local, because the hook refers to it while the store saves; a temporary would be gone
  // by then.
  const user::SignedInUser user = ProvisioningUser(dto.OrgId);
  // Provisioned dashboards aren't refused, as they are just what is saved here.
  const models::SaveDashboardCommand command = TRY(BuildCommand(ctx, dto, user, LegacyAlertingIsOn(), false));
  return services.Store.SaveProvisionedDashboard(ctx, command, provisioning,
                                                 BeforeCommitOf(dto, user, /*withAlerts=*/true));
}

Result<> DashboardServiceImpl::SetTemporaryTitles(const Context& ctx, const std::vector<int64_t>& dashboardIDs) {
  return services.Store.SetTemporaryTitles(ctx, dashboardIDs);
}

Result<models::Dashboard> DashboardServiceImpl::SaveFolderForProvisionedDashboards(const Context& ctx,
                                                                                   SaveDashboardDTO& dto) {
  const user::SignedInUser user = ProvisioningUser(dto.OrgId);
  const models::SaveDashboardCommand command = TRY(BuildCommand(ctx, dto, user, false, false));
  // Takes the store's ordinary save, without provisioning data, so the folder isn't tied to a
  // file.
  return services.Store.SaveDashboard(ctx, command, BeforeCommitOf(dto, user, /*withAlerts=*/true));
}

Result<> DashboardServiceImpl::CheckRefreshInterval(const models::Dashboard& dashboard) const {
  const std::string& shortest = services.Cfg.MinRefreshInterval;
  const std::string refresh = dashboard.Data.Get("refresh").MustString();
  // Without a minimum, or without a refresh to compare with it, there is nothing to check.
  if (shortest.empty() || refresh.empty()) {
    return {};
  }
  const Duration least = TRY_OR(ParseExtendedDuration(shortest),
                                errors::Format("parsing min refresh interval %q failed: %w", shortest, error));
  const Duration asked =
      TRY_OR(ParseExtendedDuration(refresh), errors::Format("parsing refresh duration %q failed: %w", refresh, error));
  // Compares durations, not texts: with a minimum of "1m", "30s" is too low and "60s" is not.
  // Equal passes, which lets a raised interval through.
  return asked < least ? Result<>(ErrRefreshIntervalTooLow) : Result<>();
}

void DashboardServiceImpl::RaiseRefreshInterval(models::Dashboard& dashboard, std::string_view origin) const {
  // Any failure of the check counts, so a refresh that can't be parsed is replaced by the minimum
  // too.
  if (!CheckRefreshInterval(dashboard)) {
    const std::string& shortest = services.Cfg.MinRefreshInterval;
    logger.Warn(text::Format("Changing refresh interval for %s dashboard to minimum refresh interval", origin),
                "dashboardUid", dashboard.Uid, "dashboardTitle", dashboard.Title, "minRefreshInterval", shortest);
    dashboard.Data.Set("refresh", shortest);
  }
}

// Checks the dashboard by itself first, then its alerts, then against the store, and last the
// user's permissions. It changes `dto.Dashboard` on the way, and its callers build on that:
// afterwards title and uid are trimmed, and a dashboard that existed has its id.
Result<models::SaveDashboardCommand> DashboardServiceImpl::BuildCommand(const Context& ctx, SaveDashboardDTO& dto,
                                                                        const user::SignedInUser& user,
                                                                        bool validateAlerts,
                                                                        bool refuseProvisioned) const {
  models::Dashboard& dashboard = dto.Dashboard;
  dashboard.OrgId = dto.OrgId;
  // The setters keep the record and its model alike, which matters because the command is made
  // from `dashboard.Data`.
  dashboard.SetTitle(std::string(text::TrimSpace(dashboard.Title)));
  dashboard.SetUid(std::string(text::TrimSpace(dashboard.Uid)));
  if (dashboard.Title.empty()) {
    return ErrEmptyDashboardTitle;
  }
  if (dashboard.IsFolder) {
    TRY(CheckFolder(dashboard));
  }
  if (!util::IsValidShortUID(dashboard.Uid)) {
    return ErrDashboardUidIllegal;
  }
  if (util::IsShortUIDTooLong(dashboard.Uid)) {
    return ErrDashboardUidTooLong;
  }
  TRY(CheckRefreshInterval(dashboard));
  if (validateAlerts && services.Alerts != nullptr) {
    // Alerts are validated for the user who saves, which for provisioning is the made-up one, not
    // `dto.User`.
    TRY(services.Alerts->ValidateAlerts(ctx, {user, dashboard, dto.OrgId}));
  }

  // Also sets `dashboard.Id` if the dashboard is stored already. The steps that read the id, below
  // and in `BeforeCommitOf`, must therefore come after this line.
  const bool isMoved = TRY(services.Store.ValidateDashboardBeforeSave(ctx, dashboard, dto.Overwrite));
  // Asks about the target folder, not the dashboard. It is a lambda so that the guardian is made
  // only when needed: for a move or for a new dashboard.
  const auto mayCreate = [&] {
    return services.Guardians.New(ctx, dashboard.FolderId, dto.OrgId, user)
        ->CanCreate(dashboard.FolderId, dashboard.IsFolder);
  };
  // A move needs the right to create in the new folder on top of the right to save, which is
  // checked below. Without this, a user could put a dashboard into a folder where they may not
  // create one.
  if (isMoved && !TRY(mayCreate())) {
    return ErrAccessDeniedToSave;
  }
  // `TRY` unwraps to an optional: a value means that the dashboard comes from a file.
  if (refuseProvisioned && TRY(services.Store.GetProvisionedDataByDashboardID(ctx, dashboard.Id))) {
    return ErrCannotSaveProvisionedDashboard;
  }
  // A new dashboard has no permissions yet, so its folder decides. With id 0 and folder 7 the
  // question is whether the user may create in 7; with id 12 it is whether they may save 12.
  const bool maySave =
      TRY(dashboard.Id == 0 ? mayCreate() : services.Guardians.New(ctx, dashboard.Id, dto.OrgId, user)->CanSave());
  if (!maySave) {
    return ErrAccessDeniedToSave;
  }
  // Title and uid aren't set separately, as they travel inside `dashboard.Data`.
  return models::SaveDashboardCommand{.Dashboard = dashboard.Data,
                                      .UserId = user.UserID,
                                      .Overwrite = dto.Overwrite,
                                      .Message = dto.Message,
                                      .OrgId = dto.OrgId,
                                      .PluginId = dashboard.PluginId,
                                      .FolderId = dashboard.FolderId,
                                      .IsFolder = dashboard.IsFolder,
                                      .UpdatedAt = dto.UpdatedAt,
                                      .TakeOverSharing = dto.TakeOverSharing};
}

bool DashboardServiceImpl::LegacyAlertingIsOn() const {
  // A setting that is absent counts as off.
  return services.Cfg.LegacyAlerting.Enabled.value_or(false);
}

Result<> DashboardServiceImpl::StoreAlerts(const Context& ctx, const user::SignedInUser& user,
                                           const models::Dashboard& saved) const {
  // Returns before `SaveAlerts`, so alerts stored earlier stay, rather than being replaced by an
  // empty list.
  if (!LegacyAlertingIsOn() || services.Alerts == nullptr) {
    return {};
  }
  // Reads `saved`, not the caller's dashboard, since a new one gets its id only by saving.
  std::vector<models::Alert> alerts = TRY(services.Alerts->GetAlerts(ctx, {user, saved, saved.OrgId}));
  return services.Store.SaveAlerts(ctx, saved.Id, std::move(alerts));
}

// Call this after `BuildCommand`; before it, a stored dashboard known only by its uid would still
// have id 0 and get default permissions again. The hook keeps references to `dto` and `user`, so
// both must live until the store has finished.
BeforeCommitFunc DashboardServiceImpl::BeforeCommitOf(const SaveDashboardDTO& dto, const user::SignedInUser& user,
                                                      bool withAlerts) {
  // Validation has set the id of a dashboard that existed.
  const bool isNew = dto.Dashboard.Id == 0;
  // The first failure skips the remaining steps and undoes the save. `isNew` is captured because
  // `saved` has an id in either case and can't tell.
  return [this, &dto, isNew, &user, withAlerts](const Context& ctx, const models::Dashboard& saved) -> Result<> {
    TRY(withAlerts ? StoreAlerts(ctx, user, saved) : Result<>());
    TRY(isNew ? SetDefaultPermissions(ctx, user, saved) : Result<>());
    return dto.BeforeCommit ? dto.BeforeCommit(ctx, saved) : Result<>();
  };
}

Result<> DashboardServiceImpl::SetDefaultPermissions(const Context& ctx, const user::SignedInUser& user,
                                                     const models::Dashboard& created) {
  // What lies in a folder is also open to those whom the folder lets in.
  const bool isAtRoot = created.FolderId <= 0;
  // Without RBAC, entries are written only if editors may administer and a stored person created
  // the dashboard; otherwise the call succeeds without any.
  if (!services.Cfg.RBACEnabled) {
    return services.Cfg.EditorsCanAdmin && IsStoredPerson(user)
               ? MakeUserAdmin(ctx, created.OrgId, user.UserID, created.Id, isAtRoot)
               : Result<>();
  }
  // A stored person who creates at the root causes three grants, and one in a folder. For any
  // other creator it is two at the root and an empty list in a folder.
  std::vector<accesscontrol::SetResourcePermissionCommand> grants;
  if (IsStoredPerson(user)) {
    grants.push_back({.UserID = user.UserID, .Permission = "Admin"});
  }
  if (isAtRoot) {
    grants.push_back({.BuiltinRole = "Editor", .Permission = "Edit"});
    grants.push_back({.BuiltinRole = "Viewer", .Permission = "View"});
  }
  // Folders are stored as dashboards but have a permissions service of their own, so the flag must
  // pick it.
  accesscontrol::PermissionsService& permissions =
      created.IsFolder ? services.FolderPermissions : services.DashboardPermissions;
  // These permissions are held on the uid, whereas the entries of `MakeUserAdmin` are held on the
  // id.
  return permissions.SetPermissions(ctx, created.OrgId, created.Uid, grants).Status();
}

// Serves folders too, since `SetDefaultPermissions` passes the id of whatever was created.
Result<> DashboardServiceImpl::MakeUserAdmin(const Context& ctx, int64_t orgID, int64_t userID, int64_t dashboardID,
                                             bool setViewAndEditPermissions) {
  const Time now = services.Clock.Now();
  const models::DashboardACL base{.OrgID = orgID, .DashboardID = dashboardID, .Created = now, .Updated = now};
  // Makes either the user's entry alone or three: the user as Admin, then the roles Editor and
  // Viewer. Each is a copy of `base`, so they share organisation, dashboard and time, and entry 0
  // is the user's in both cases.
  std::vector<models::DashboardACL> entries(setViewAndEditPermissions ? 3 : 1, base);
  entries[0].UserID = userID;
  entries[0].Permission = PermissionType::Admin;
  if (setViewAndEditPermissions) {
    entries[1].Role = roletype::RoleEditor;
    entries[1].Permission = PermissionType::Edit;
    entries[2].Role = roletype::RoleViewer;
    entries[2].Permission = PermissionType::View;
  }
  return services.Store.UpdateDashboardACL(ctx, dashboardID, std::move(entries));
}

Result<> DashboardServiceImpl::DeleteDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) {
  return DeleteUnlessProvisioned(ctx, {.Id = dashboardID, .OrgId = orgID});
}

Result<> DashboardServiceImpl::DeletePluginDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) {
  // Refuses provisioned dashboards like `DeleteDashboard`, but leaves the public link and the
  // comments for a later dashboard with the same uid.
  return DeleteUnlessProvisioned(ctx, {.Id = dashboardID, .OrgId = orgID, .KeepSharing = true});
}

Result<> DashboardServiceImpl::DeleteUnlessProvisioned(const Context& ctx, const DeleteDashboardCommand& command) {
  // A failed look-up ends the deletion; it must not pass for "not provisioned".
  const auto provisioned = TRY_OR(services.Store.GetProvisionedDataByDashboardID(ctx, command.Id),
                                  errors::Format("failed to check if dashboard is provisioned: %w", error));
  if (provisioned) {
    return ErrProvisionedDashboardCannotBeDeleted;
  }
  return services.Store.DeleteDashboard(ctx, command);
}

Result<> DashboardServiceImpl::DeleteProvisionedDashboard(const Context& ctx, int64_t dashboardID, int64_t orgID) {
  // Skips the provisioning check, which would refuse exactly these dashboards. The sharing is
  // kept, because the file may bring the dashboard back.
  return services.Store.DeleteDashboard(ctx, {.Id = dashboardID, .OrgId = orgID, .KeepSharing = true});
}

Result<models::HitList> DashboardServiceImpl::SearchDashboards(const Context& ctx,
                                                               const FindPersistedDashboardsQuery& query) {
  models::HitList hits;
  // From a dashboard's id to its place in `hits`. The hits thus keep the order in which the store
  // first returned them, which a map of hits would lose.
  std::unordered_map<int64_t, size_t> places;
  for (const DashboardSearchProjection& row : TRY(services.Store.FindDashboards(ctx, query))) {
    // A known id keeps its first place; a new one gets the place that the push below fills. Rows
    // (5, "a"), (3, "b"), (5, "c") give two hits: 5 with the tags a and c, then 3 with b.
    const auto [place, isNew] = places.try_emplace(row.ID, hits.size());
    if (isNew) {
      hits.push_back(HitOf(row, query.Sort));
    }
    // An empty term means that the row brings no tag; the dashboard is still a hit.
    if (!row.Term.empty()) {
      hits[place->second].Tags.push_back(row.Term);
    }
  }
  return hits;
}

// Returns the bare rows, so a dashboard with three tags can appear three times, where
// `SearchDashboards` would give one hit.
Result<std::vector<DashboardSearchProjection>> DashboardServiceImpl::FindDashboards(
    const Context& ctx, const FindPersistedDashboardsQuery& query) {
  return services.Store.FindDashboards(ctx, query);
}

Result<models::Dashboard> DashboardServiceImpl::GetDashboard(const Context& ctx,
                                                             const models::GetDashboardQuery& query) {
  return services.Store.GetDashboard(ctx, query);
}

// Takes neither user nor organisation, so the answer isn't limited to what somebody may see.
Result<DashboardRef> DashboardServiceImpl::GetDashboardUIDById(const Context& ctx, int64_t id) {
  return services.Store.GetDashboardUIDById(ctx, id);
}

Result<std::vector<models::Dashboard>> DashboardServiceImpl::GetDashboards(const Context& ctx,
                                                                           const GetDashboardsQuery& query) {
  return services.Store.GetDashboards(ctx, query);
}

Result<std::vector<DashboardTagCloudItem>> DashboardServiceImpl::GetDashboardTags(const Context& ctx, int64_t orgID) {
  return services.Store.GetDashboardTags(ctx, orgID);
}

Result<std::vector<models::DashboardACLInfoDTO>> DashboardServiceImpl::GetDashboardACLInfoList(const Context& ctx,
                                                                                               int64_t orgID,
                                                                                               int64_t dashboardID) {
  return services.Store.GetDashboardACLInfoList(ctx, orgID, dashboardID);
}

Result<> DashboardServiceImpl::UpdateDashboardACL(const Context& ctx, int64_t dashboardID,
                                                  std::vector<models::DashboardACL> items) {
  return services.Store.UpdateDashboardACL(ctx, dashboardID, std::move(items));
}

Result<bool> DashboardServiceImpl::HasEditPermissionInFolders(const Context& ctx, const user::SignedInUser& user) {
  return services.Store.HasEditPermissionInFolders(ctx, user);
}

Result<bool> DashboardServiceImpl::HasAdminPermissionInDashboardsOrFolders(const Context& ctx,
                                                                           const user::SignedInUser& user) {
  return services.Store.HasAdminPermissionInDashboardsOrFolders(ctx, user);
}

Result<models::Folder> DashboardServiceImpl::GetFolderNamedLike(const Context& ctx, int64_t orgID,
                                                                std::string_view title) {
  return services.Store.GetFolderNamedLike(ctx, orgID, title);
}

// `name` is that of a reader, and readers may share one, so the result can include dashboards that
// another reader provides.
Result<std::vector<ProvisionedDashboardData>> DashboardServiceImpl::GetProvisionedDashboardData(const Context& ctx,
                                                                                                int64_t orgID,
                                                                                                std::string_view name) {
  return services.Store.GetProvisionedDashboardData(ctx, orgID, name);
}

Result<std::optional<DashboardProvisioning>> DashboardServiceImpl::GetProvisionedDashboardDataByDashboardID(
    const Context& ctx, int64_t dashboardID) {
  return services.Store.GetProvisionedDataByDashboardID(ctx, dashboardID);
}

// The result has no room for "none", unlike the look-up by id, whose empty optional says that the
// dashboard isn't provisioned.
Result<DashboardProvisioning> DashboardServiceImpl::GetProvisionedDashboardDataByDashboardUID(const Context& ctx,
                                                                                              int64_t orgID,
                                                                                              std::string_view uid) {
  return services.Store.GetProvisionedDataByDashboardUID(ctx, orgID, uid);
}

Result<> DashboardServiceImpl::ChangeProvisionedFiles(const Context& ctx,
                                                      const std::map<int64_t, NewProvisionedFile>& files) {
  return services.Store.ChangeProvisionedFiles(ctx, files);
}

Result<> DashboardServiceImpl::UnprovisionDashboard(const Context& ctx, int64_t dashboardID) {
  return services.Store.UnprovisionDashboard(ctx, dashboardID);
}

Result<> DashboardServiceImpl::DeleteOrphanedProvisionedDashboards(const Context& ctx,
                                                                   const std::vector<DashboardReader>& readers) {
  return services.Store.DeleteOrphanedProvisionedDashboards(ctx, readers);
}

Result<std::vector<models::Dashboard>> DashboardServiceImpl::GetDashboardsByPluginID(const Context& ctx, int64_t orgID,
                                                                                     std::string_view pluginID) {
  return services.Store.GetDashboardsByPluginID(ctx, orgID, pluginID);
}

}  // namespace lumeris::dashboards::service
