#pragma once

#include <string_view>

#include "base/context/context.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::libraryelements {

inline constexpr errors::Named ErrFolderHasConnectedLibraryElements{
    "folder contains library elements that are linked in use"};

/// Panels and variables that dashboards share. Every call joins the transaction that its context carries. Safe to use
/// from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Forgets what the dashboard uses.
  virtual Result<> DisconnectElementsFromDashboard(const Context& ctx, int64_t dashboardID) = 0;

  /// Of the user's current organisation. `ErrFolderHasConnectedLibraryElements` while a dashboard uses one.
  virtual Result<> DeleteLibraryElementsInFolder(const Context& ctx, const user::SignedInUser& user,
                                                 std::string_view folderUID) = 0;
};

}  // namespace lumeris::libraryelements
