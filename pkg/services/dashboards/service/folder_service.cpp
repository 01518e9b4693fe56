#include "pkg/services/dashboards/service/folder_service.h"

#include "pkg/events/events.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/services/dashboards/store.h"
#include "pkg/services/guardian/guardian.h"
#include "pkg/services/search/search.h"
#include "pkg/services/sqlstore/db_session.h"
#include "pkg/services/sqlstore/searchstore/filters.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::dashboards::service {
namespace {

/// The error of folders that corresponds to one of dashboards; without one, the error itself.
Error ToFolderError(const Error& error) {
  const std::pair<const Error&, const errors::Named&> words[] = {
      {ErrEmptyDashboardTitle, ErrEmptyFolderTitle},
      {ErrAccessDeniedToSave, ErrAccessDeniedToFolder},
      {ErrDashboardNameExistsInFolder, ErrNameExistsInGeneralFolder},
      {ErrDashboardUidExists, ErrFolderUidExists},
      {ErrDashboardChangedElsewhere, ErrFolderChangedElsewhere},
      {ErrDashboardNotFound, ErrFolderNotFound},
      {ErrDashboardUidGenerationFailed, ErrFolderUidGenerationFailed},
  };
  for (const auto& [ofDashboards, ofFolders] : words) {
    if (error.Is(ofDashboards)) {
      return ofFolders;
    }
  }
  return error;
}

class FolderServiceImpl final : public FolderService {
 public:
  explicit FolderServiceImpl(const FolderDependencies& services) : services(services) {}

  Result<std::vector<models::Folder>> GetFolders(const Context& ctx, const user::SignedInUser& user, int64_t,
                                                 int64_t limit, int64_t page) override {
    std::vector<models::Folder> folders;
    for (const models::Hit& hit :
         TRY(services.Search.SearchHandler(ctx, {.SignedInUser = &user,
                                                 .Limit = limit,
                                                 .Page = page,
                                                 .Type = std::string(searchstore::TypeFolder),
                                                 .Permission = models::PermissionType::View}))) {
      folders.push_back({.Id = hit.ID, .Uid = hit.UID, .Title = hit.Title});
    }
    return folders;
  }

  Result<models::Folder> GetFolderByID(const Context& ctx, const user::SignedInUser& user, int64_t id,
                                       int64_t orgID) override {
    if (id == 0) {
      return models::Folder{.Title = "General"};
    }
    return IfVisible(ctx, user, orgID, TRY(services.Store.GetFolderByID(ctx, orgID, id)));
  }

  Result<models::Folder> GetFolderByUID(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                        std::string_view uid) override {
    return IfVisible(ctx, user, orgID, TRY(services.Store.GetFolderByUID(ctx, orgID, uid)));
  }

  Result<models::Folder> GetFolderByTitle(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                          std::string_view title) override {
    return IfVisible(ctx, user, orgID, TRY(services.Store.GetFolderByTitle(ctx, orgID, title)));
  }

  Result<models::Folder> CreateFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                      std::string_view title, std::string_view uid) override {
    models::Dashboard folder = models::NewDashboardFolder(title);
    folder.SetUid(uid);
    return Save(ctx, {.OrgId = orgID, .User = &user, .Dashboard = std::move(folder)});
  }

  Result<models::Folder> UpdateFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                      std::string_view uid, const models::UpdateFolderCommand& command) override {
    models::Dashboard row =
        TRY_OR(services.Store.GetDashboard(ctx, {.Uid = std::string(uid), .OrgId = orgID}), ToFolderError(error));
    if (!row.IsFolder) {
      return ErrFolderNotFound;
    }
    // With the commit, since the caller may leave right after it.
    const auto announce = [oldTitle = row.Title](const Context& inside, const models::Dashboard& saved) -> Result<> {
      if (saved.Title != oldTitle) {
        sqlstore::CarriedTransaction(inside)->PublishAfterCommit(events::FolderTitleUpdated{
            .Timestamp = saved.Updated, .Title = saved.Title, .ID = saved.Id, .UID = saved.Uid, .OrgID = saved.OrgId});
      }
      return {};
    };
    command.UpdateDashboardModel(row, orgID, user.UserID);
    return Save(ctx, {.OrgId = orgID,
                      .User = &user,
                      .Overwrite = command.Overwrite,
                      .Dashboard = std::move(row),
                      .BeforeCommit = announce});
  }

  Result<models::Folder> DeleteFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                      std::string_view uid, bool forceDeleteRules) override {
    models::Folder folder = TRY(services.Store.GetFolderByUID(ctx, orgID, uid));
    TRY(Require(services.Guardians.New(ctx, folder, orgID, user)->CanDelete()));
    TRY_OR(services.Store.DeleteDashboard(
               ctx, {.Id = folder.Id, .OrgId = orgID, .ForceDeleteFolderRules = forceDeleteRules}),
           ToFolderError(error));
    return folder;
  }

  Result<> MakeUserAdmin(const Context& ctx, int64_t orgID, int64_t userID, int64_t folderID,
                         bool setViewAndEditPermissions) override {
    return services.Dashboards.MakeUserAdmin(ctx, orgID, userID, folderID, setViewAndEditPermissions);
  }

 private:
  static Result<> Require(const Result<bool>& permission) {
    const bool isAllowed = TRY_OR(permission, ToFolderError(error));
    return isAllowed ? Result<>() : ErrAccessDeniedToFolder;
  }

  Result<models::Folder> IfVisible(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                   models::Folder folder) const {
    TRY(Require(services.Guardians.New(ctx, folder, orgID, user)->CanView()));
    return folder;
  }

  Result<models::Folder> Save(const Context& ctx, SaveDashboardDTO dto) const {
    const models::Dashboard saved =
        TRY_OR(services.Dashboards.SaveDashboard(ctx, dto, /*allowUiUpdate=*/true), ToFolderError(error));
    return services.Store.GetFolderByID(ctx, dto.OrgId, saved.Id);
  }

  const FolderDependencies services;
};

}  // namespace

std::unique_ptr<FolderService> ProvideFolderService(const FolderDependencies& dependencies) {
  return std::make_unique<FolderServiceImpl>(dependencies);
}

}  // namespace lumeris::dashboards::service
