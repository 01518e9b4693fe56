#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::dashboardimport {

/// What the caller puts in for a value that a template leaves open.
struct ImportDashboardInput {
  std::string Type;
  std::string PluginId;
  std::string Name;  ///< "*" for all of the type.
  std::string Value;
};
RECORD(ImportDashboardInput);

struct ImportDashboardRequest {
  std::string PluginId;  ///< The app whose file is imported; empty to import `Dashboard`.
  std::string Path;      ///< The file, as the app's manifest names it.
  bool Overwrite = false;
  simplejson::Json Dashboard;
  std::vector<ImportDashboardInput> Inputs;
  int64_t FolderId = 0;
  std::string Uid;               ///< Of the dashboard to replace, in place of the template's. Not for the API.
  bool TakeOverSharing = false;  ///< See `SaveDashboardCommand`. Not for the API.
};
RECORD(ImportDashboardRequest);

struct ImportDashboardResponse {
  std::string UID;
  std::string PluginId;
  std::string Title;
  bool Imported = false;
  std::string ImportedUri;
  std::string ImportedUrl;
  std::string Slug;
  int64_t DashboardId = 0;
  int64_t FolderId = 0;
  int64_t ImportedRevision = 0;
  int64_t Revision = 0;
  std::string Description;
  std::string Path;
  bool Removed = false;
};
RECORD(ImportDashboardResponse);

/// Makes dashboards of templates. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Saves as the user, into the user's current organisation, together with the library panels that are missing there.
  /// If these fail, nothing is saved. A template without "__inputs" is an ordinary model. If a template has an id, that
  /// and the version count only if the dashboard of that id has the template's uid.
  virtual Result<ImportDashboardResponse> ImportDashboard(const Context& ctx, const user::SignedInUser& user,
                                                          const ImportDashboardRequest& request) = 0;
};

}  // namespace lumeris::dashboardimport
