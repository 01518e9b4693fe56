#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::models {

/// A row of the table "dashboard": a dashboard, or a folder. The columns repeat the id, uid, title and version of the
/// JSON model; the setters keep both alike. Copies of a row share its model.
struct Dashboard {
  int64_t Id = 0;
  std::string Uid;
  std::string Slug;
  int64_t OrgId = 0;
  /// Its id in the public catalogue from which it was imported, or 0.
  int64_t VeskId = 0;
  int64_t Version = 0;
  /// The plug-in that installed it, if one did.
  std::string PluginId;
  Time Created;
  Time Updated;
  /// A user's id, or -1 when no user made the change.
  int64_t UpdatedBy = 0;
  int64_t CreatedBy = 0;
  /// 0 at the root.
  int64_t FolderId = 0;
  bool IsFolder = false;
  /// Whether it has permission entries of its own.
  bool HasACL = false;
  std::string Title;
  simplejson::Json Data;

  void SetId(int64_t id);
  void SetUid(std::string_view uid);
  void SetVersion(int64_t version);
  /// Also makes the slug anew.
  void SetTitle(std::string_view title);
  /// 0 stands for no user.
  void SetUpdatedBy(int64_t userId);

  /// Makes the slug from the model's title.
  void UpdateSlug();

  std::vector<std::string> GetTags() const;

  /// Whose permissions decide about saving: its own once it exists, until then those of its folder.
  int64_t GetDashboardIdForSavePermissionCheck() const { return Id != 0 ? Id : FolderId; }

  std::string GetUrl() const;
};
RECORD(Dashboard);

Dashboard NewDashboard(std::string_view title);
Dashboard NewDashboardFolder(std::string_view title);

/// The row for a model, which it shares. A model with an id or a uid, and a version, is a change to a dashboard that
/// exists; any other is a new dashboard, and its version is set to 0.
Dashboard NewDashboardFromJson(simplejson::Json model);

struct SaveDashboardCommand {
  simplejson::Json Dashboard;
  int64_t UserId = 0;
  bool Overwrite = false;
  std::string Message;
  int64_t OrgId = 0;
  int64_t RestoredFrom = 0;
  std::string PluginId;
  int64_t FolderId = 0;
  std::string FolderUid;
  bool IsFolder = false;
  Time UpdatedAt;
  /// A new dashboard gets the public link and the comments that an earlier one has left at its uid. For those that the
  /// server makes from files by itself: it may have deleted the earlier one only to make it anew.
  bool TakeOverSharing = false;
  std::optional<models::Dashboard> Result;

  /// The row to be saved. It shares the command's model.
  models::Dashboard GetDashboardModel() const;
};
RECORD(SaveDashboardCommand);

/// Zero and empty fields don't filter.
struct GetDashboardQuery {
  std::string Slug;
  int64_t Id = 0;
  std::string Uid;
  int64_t OrgId = 0;
  /// Leaves the model in the database, which spares reading it when only columns are asked for.
  bool WithoutData = false;
};

/// How many characters of a slug its column holds.
inline constexpr size_t MaxSlugBytes = 189;

/// The form of a title in URLs, as far as its column holds it; for a title without any letter or digit, its base64.
/// Slugs are stored and looked up. Different titles can have the same.
std::string SlugifyTitle(std::string_view title);

/// Equal for titles that differ only in letter case. They count as one name, which a folder holds only once.
std::string FoldTitle(std::string_view title);

}  // namespace lumeris::models
