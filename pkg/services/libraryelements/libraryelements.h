#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/services/libraryelements/models.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::libraryelements {

inline constexpr errors::Named ErrElementNameOrUIDTaken{"library element with that name or UID already exists"};
inline constexpr errors::Named ErrElementNotFound{"library element could not be found"};
inline constexpr errors::Named ErrElementInUse{"the library element has connections"};
inline constexpr errors::Named ErrElementChangedElsewhere{"the library element has been changed by someone else"};
inline constexpr errors::Named ErrElementKindUnsupported{"the element kind is not supported"};
inline constexpr errors::Named ErrFolderHasElementsInUse{"folder contains library elements that are linked in use"};
inline constexpr errors::Named ErrElementUIDIllegal{"uid contains illegal characters"};
inline constexpr errors::Named ErrElementUIDTooLong{"uid too long, max 40 characters"};
// For the database's columns. SQLite has no such limits.
inline constexpr errors::Named ErrElementNameTooLong{"name too long, max 150 characters"};
inline constexpr errors::Named ErrElementDescriptionTooLong{"description too long, max 2048 characters"};

/// Panels and variables that dashboards share. They lie in folders, whose permissions hold for them; those of the
/// General folder may be seen by all members and changed by Editors. Every call joins the transaction that its context
/// carries. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  // On elements of the user's current organisation. What lies in a folder that the user may not view is not found. A
  // change that the folder doesn't allow is `dashboards::ErrAccessDeniedToFolder`.

  /// The returned element lacks the name and the uid of its folder, also after a patch.
  virtual Result<LibraryElementDTO> CreateElement(const Context& ctx, const user::SignedInUser& user,
                                                  const CreateLibraryElementCommand& command) = 0;

  virtual Result<LibraryElementDTO> GetElement(const Context& ctx, const user::SignedInUser& user,
                                               std::string_view uid) = 0;

  /// In all folders; `ErrElementNotFound` when there is none.
  virtual Result<std::vector<LibraryElementDTO>> GetLibraryElementsByName(const Context& ctx,
                                                                          const user::SignedInUser& user,
                                                                          std::string_view name) = 0;

  virtual Result<LibraryElementSearchResult> GetAllLibraryElements(const Context& ctx, const user::SignedInUser& user,
                                                                   const LibraryElementSearchQuery& query) = 0;

  /// Of several who have read the same version one succeeds, and the others get `ErrElementChangedElsewhere`.
  /// `ErrElementInUse` for a new uid while a dashboard uses the element.
  virtual Result<LibraryElementDTO> PatchLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                                        const PatchLibraryElementCommand& command,
                                                        std::string_view uid) = 0;

  /// Returns the id. `ErrElementInUse` while a dashboard uses it.
  virtual Result<int64_t> DeleteLibraryElement(const Context& ctx, const user::SignedInUser& user,
                                               std::string_view uid) = 0;

  /// To the dashboards that the user may view. The element itself may lie in any folder.
  virtual Result<std::vector<LibraryElementConnectionDTO>> GetConnections(const Context& ctx,
                                                                          const user::SignedInUser& user,
                                                                          std::string_view uid) = 0;

  /// `ErrFolderHasElementsInUse` while a dashboard uses one.
  virtual Result<> DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser& user,
                                                 std::string_view folderUID) = 0;

  // What a dashboard uses.

  /// By uid. Asks for no permission: whoever may read the dashboard may read what is in it.
  virtual Result<std::map<std::string, LibraryElementDTO>> GetElementsForDashboard(const Context& ctx,
                                                                                   int64_t dashboardID) = 0;

  /// Replaces the list of what the dashboard uses; uids that don't exist are left out. The user must be allowed to view
  /// each element that the dashboard hasn't used before.
  virtual Result<> ConnectElementsToDashboard(const Context& ctx, const user::SignedInUser& user,
                                              const std::vector<std::string>& uids, int64_t dashboardID) = 0;

  /// Forgets what the dashboard uses.
  virtual Result<> DisconnectElementsFromDashboard(const Context& ctx, int64_t dashboardID) = 0;
};

}  // namespace lumeris::libraryelements
