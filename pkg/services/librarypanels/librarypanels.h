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

  /// Remembers which shared panels a saved dashboard uses.
  virtual Result<> ConnectLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                                    const models::Dashboard& dashboard) = 0;

  /// Makes those that `panels` use and that don't exist here yet. `elements` has them by uid.
  virtual Result<> ImportLibraryPanelsForDashboard(const Context& ctx, const user::SignedInUser& user,
                                                   const simplejson::Json& elements, const simplejson::Json& panels,
                                                   int64_t folderID) = 0;
};

}  // namespace lumeris::librarypanels
