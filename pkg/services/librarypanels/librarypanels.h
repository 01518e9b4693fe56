#pragma once

#include "base/context/context.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/models/dashboard.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::librarypanels {

inline constexpr errors::Named ErrPanelHeaderNoUID{"library panel header is missing required property uid"};
inline constexpr errors::Named ErrPanelHeaderNoName{"library panel header is missing required property name"};

/// Panels that several dashboards share. A dashboard is stored with references to them. After a failure a model may be
/// changed in part. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Puts the shared panels into a model that was read, in place of the references.
  virtual Result<> LoadLibraryPanelsForDashboard(const Context& ctx, models::Dashboard& dashboard) = 0;

  /// Leaves only the references in a model that is to be saved.
  virtual Result<> CleanLibraryPanelsForDashboard(models::Dashboard& dashboard) = 0;

  // To be called in the transaction that saves the dashboard, or it could be loaded without its shared panels.

  /// Remembers which shared panels a dashboard uses. One that doesn't exist is passed over. One that the dashboard
  /// hasn't used before must lie in a folder that the user may view.
  virtual Result<> ConnectLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                                    const models::Dashboard& dashboard) = 0;

  /// Creates the panels that the dashboard uses and that don't exist here yet, from `elements`, which has them by uid.
  /// They lie in the dashboard's folder.
  virtual Result<> ImportLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                                   const simplejson::Json& elements,
                                                   const models::Dashboard& dashboard) = 0;
};

}  // namespace lumeris::librarypanels
