#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/dashboard.h"

namespace lumeris::plugindashboards {

/// A dashboard that an app brings along, as an organisation sees it.
struct PluginDashboard {
  std::string UID;  ///< Of the imported dashboard, if there is one.
  std::string PluginId;
  std::string Title;
  bool Imported = false;
  std::string ImportedUri;
  std::string ImportedUrl;
  std::string Slug;  ///< Only of a removed one.
  int64_t DashboardId = 0;
  int64_t FolderId = 0;
  int64_t ImportedRevision = 0;
  int64_t Revision = 0;
  std::string Description;
  std::string Reference;  ///< The file, as the manifest names it.
  bool Removed = false;   ///< Imported, but the app has no file for it any more.
};
RECORD(PluginDashboard);

/// Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// In the manifest's order, then those that are removed. An imported dashboard belongs to the file of its title,
  /// or else to one whose title gives the same slug.
  virtual Result<std::vector<PluginDashboard>> ListPluginDashboards(const Context& ctx, int64_t orgID,
                                                                    std::string_view pluginID) = 0;

  /// Without the id and the version that it had where it was made.
  virtual Result<models::Dashboard> LoadPluginDashboard(const Context& ctx, std::string_view pluginID,
                                                        std::string_view reference) = 0;
};

}  // namespace lumeris::plugindashboards
