#pragma once

#include <compare>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "pkg/services/dashboards/models.h"

/// What a walk decides once it has looked at the files and their dashboards: which dashboard belongs to which file, and
/// which files are saved together. Nothing in here touches the disk or the database. The test lists all cases.
namespace lumeris::provisioning::dashboards {

using lumeris::dashboards::ProvisionedDashboardData;

/// The place that a file claims. Titles that saving takes for one name are equal.
struct DashboardIdentity {
  DashboardIdentity(int64_t folderID, std::string_view title);

  auto operator<=>(const DashboardIdentity& other) const {
    return std::tie(FolderID, name) <=> std::tie(other.FolderID, other.name);
  }
  bool operator==(const DashboardIdentity& other) const { return std::is_eq(*this <=> other); }

  int64_t FolderID = 0;
  std::string Title;  ///< As it is written.

 private:
  std::string name;
};

struct DashboardFile {
  std::string Path;
  std::string CheckSum;  ///< Empty if the file can't be read. Then only its path is known.
  std::string UID;
  std::string Title;
  int64_t FolderID = 0;                                 ///< The folder that the file's dashboard belongs into.
  const ProvisionedDashboardData* Dashboard = nullptr;  ///< Null if the file has none yet.

  bool IsReadable() const { return !CheckSum.empty(); }

  /// Whether the dashboard was last saved from the file as it is now.
  bool IsSaved() const {
    return Dashboard != nullptr && Dashboard->ExternalId == Path && Dashboard->CheckSum == CheckSum;
  }

  bool HasChanged() const { return IsReadable() && !IsSaved(); }

  DashboardIdentity Identity() const { return {FolderID, Title}; }
};

using DashboardFiles = std::map<std::string, DashboardFile>;  ///< By path.

bool IsBelow(std::string_view directory, std::string_view file);

/// Finds the dashboard of each file. Returns the ids of the dashboards that have lost their file.
std::vector<int64_t> FindDashboards(std::string_view directory, const std::vector<ProvisionedDashboardData>& dashboards,
                                    DashboardFiles& files);

struct SavePlan {
  /// Longer rows of files that wait for each other's titles become several groups, since on SQLite a transaction keeps
  /// everybody else from saving. Rings can't be divided.
  static constexpr int LongestRow = 200;

  using Group = std::vector<const DashboardFile*>;

  struct Refusal {
    const DashboardFile* File = nullptr;
    const DashboardFile* TitleOwner = nullptr;  ///< The file whose dashboard has the title, and keeps it.
  };

  /// The files of a group are saved in one transaction. Each comes after the one whose dashboard has its title.
  std::vector<Group> Groups;
  std::vector<Refusal> Refusals;
};

/// Finds out how the changed files can get their titles.
SavePlan PlanSaves(const DashboardFiles& files);

}  // namespace lumeris::provisioning::dashboards
