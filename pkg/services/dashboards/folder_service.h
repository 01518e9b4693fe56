#pragma once

#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/folder.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::dashboards {

/// Folders, as far as the user may use them; they lie at the root, never in one another. Failures are those of errors.h
/// in the words of folders. Every call joins the transaction that its context carries. Safe to use from any thread.
class FolderService {
 public:
  virtual ~FolderService() = default;

  /// The folders that the user may view, sorted by title, with only id, uid and title.
  virtual Result<std::vector<models::Folder>> GetFolders(const Context& ctx, const user::SignedInUser& user,
                                                         int64_t orgID, int64_t limit, int64_t page) = 0;

  // The look-ups fail with `ErrFolderNotFound` or `ErrAccessDeniedToFolder`.

  /// Id 0 is the General folder, which everybody may see.
  virtual Result<models::Folder> GetFolderByID(const Context& ctx, const user::SignedInUser& user, int64_t id,
                                               int64_t orgID) = 0;
  virtual Result<models::Folder> GetFolderByUID(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                                std::string_view uid) = 0;
  virtual Result<models::Folder> GetFolderByTitle(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                                  std::string_view title) = 0;

  /// With default permissions. An empty uid asks for a new one.
  virtual Result<models::Folder> CreateFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                              std::string_view title, std::string_view uid) = 0;

  /// Publishes `events::FolderTitleUpdated` when the title has changed.
  virtual Result<models::Folder> UpdateFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                              std::string_view uid, const models::UpdateFolderCommand& command) = 0;

  /// Returns the deleted folder. Fails if it has rules of unified alerting, unless `forceDeleteRules` deletes them too.
  virtual Result<models::Folder> DeleteFolder(const Context& ctx, const user::SignedInUser& user, int64_t orgID,
                                              std::string_view uid, bool forceDeleteRules) = 0;

  /// The same as `DashboardService::MakeUserAdmin`.
  virtual Result<> MakeUserAdmin(const Context& ctx, int64_t orgID, int64_t userID, int64_t folderID,
                                 bool setViewAndEditPermissions) = 0;
};

}  // namespace lumeris::dashboards
