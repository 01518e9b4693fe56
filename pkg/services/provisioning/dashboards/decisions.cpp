#include "pkg/services/provisioning/dashboards/decisions.h"

#include <algorithm>
#include <set>

#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/models/dashboard.h"

namespace lumeris::provisioning::dashboards {
namespace {

using Dashboards = std::vector<const ProvisionedDashboardData*>;

template <class Condition>
DashboardFile* FindFile(DashboardFiles& files, const Condition& condition) {
  const auto found = std::ranges::find_if(files, [&](const auto& entry) { return condition(entry.second); });
  return found != files.end() ? &found->second : nullptr;
}

DashboardFile* FindOwner(DashboardFiles& files, const ProvisionedDashboardData& dashboard) {
  return FindFile(files, [&](const DashboardFile& file) { return file.Dashboard == &dashboard; });
}

/// After the directory has moved: the file at the longest end of the old path that exists in the new directory, or
/// null.
DashboardFile* FindMovedFile(DashboardFiles& files, std::string_view directory, std::string_view oldPath) {
  while (true) {
    const auto [parent, rest, hasParent] = text::Cut(oldPath, "/");
    if (!hasParent) {
      return nullptr;
    }
    oldPath = rest;
    if (const auto found = files.find(path::Join(directory, oldPath)); found != files.end()) {
      return &found->second;
    }
  }
}

/// Whether a file's uid and title say that it is about another dashboard. The uid alone doesn't: a new release may have
/// given the file its first one. Nor does the title if a person has saved the dashboard last, and perhaps renamed it,
/// unless the file's uid is that of another dashboard among `all`.
bool IsAboutAnother(const DashboardFile& file, const ProvisionedDashboardData& dashboard,
                    const std::vector<ProvisionedDashboardData>& all) {
  return !file.UID.empty() && file.UID != dashboard.Uid && file.CheckSum != dashboard.CheckSum &&
         DashboardIdentity(0, file.Title) != DashboardIdentity(0, dashboard.Title) &&
         (dashboard.UpdatedBy <= 0 || std::ranges::count(all, file.UID, &ProvisionedDashboardData::Uid) != 0);
}

/// Gives each dashboard of a directory that has moved to the file at its old place, and adds it to `kept`. If several
/// lead to one file, it gets at most one of them, but all are added, for another file may have their uid.
void PlaceMovedDashboards(std::string_view directory, const std::vector<ProvisionedDashboardData>& all,
                          Dashboards moved, DashboardFiles& files, Dashboards& kept) {
  // Several old files can lead to one new file. The shortest old path counts, and of its dashboards the later one.
  std::ranges::sort(moved, {}, [](const ProvisionedDashboardData* dashboard) {
    return std::pair(dashboard->ExternalId.size(), -dashboard->Id);
  });
  for (const bool isAboutAnother : {false, true}) {
    for (const ProvisionedDashboardData* dashboard : moved) {
      DashboardFile* const file = FindMovedFile(files, directory, dashboard->ExternalId);
      if (file != nullptr && IsAboutAnother(*file, *dashboard, all) == isAboutAnother) {
        file->Dashboard = file->Dashboard != nullptr ? file->Dashboard : dashboard;
        kept.push_back(dashboard);
      }
    }
  }
}

/// Gives each changed file the dashboard that `findBetter` returns for it, if any. The dashboard's former file gets the
/// one that the changed file had, and is next in turn.
template <class FindBetter>
void Exchange(DashboardFiles& files, const FindBetter& findBetter) {
  for (auto& [path, first] : files) {
    DashboardFile* file = &first;
    while (file != nullptr && file->HasChanged()) {
      const ProvisionedDashboardData* const better = findBetter(*file);
      if (better == nullptr) {
        break;
      }
      DashboardFile* const owner = FindOwner(files, *better);
      if (owner != nullptr) {
        owner->Dashboard = file->Dashboard;
      }
      file->Dashboard = better;
      file = owner;
    }
  }
}

/// A dashboard goes with its uid when another file has that now, and its own file no longer.
void FollowUIDs(const Dashboards& dashboards, DashboardFiles& files) {
  std::map<std::string_view, const ProvisionedDashboardData*> byUID;
  for (const ProvisionedDashboardData* dashboard : dashboards) {
    byUID.emplace(dashboard->Uid, dashboard);
  }
  Exchange(files, [&](const DashboardFile& file) -> const ProvisionedDashboardData* {
    const auto found = byUID.find(file.UID);
    if (file.UID.empty() || found == byUID.end() || found->second == file.Dashboard) {
      return nullptr;
    }
    const ProvisionedDashboardData* const dashboard = found->second;
    const DashboardFile* const owner = FindOwner(files, *dashboard);
    if (owner == nullptr) {
      return dashboard;
    }
    // A copy from a browser has the uid, which the original may lack.
    const bool isCopy = file.Dashboard == nullptr && owner->UID.empty() && owner->CheckSum == dashboard->CheckSum;
    return owner->IsReadable() && owner->UID != file.UID && !isCopy ? dashboard : nullptr;
  });
}

/// Among files without uids, a dashboard goes with the content that it was saved from.
void FollowContents(DashboardFiles& files) {
  std::multimap<std::string_view, const ProvisionedDashboardData*> byLostContent;
  for (const auto& [path, file] : files) {
    if (file.Dashboard != nullptr && file.Dashboard->CheckSum != file.CheckSum) {
      byLostContent.emplace(file.Dashboard->CheckSum, file.Dashboard);
    }
  }
  Exchange(files, [&](const DashboardFile& file) -> const ProvisionedDashboardData* {
    // A new file may be a copy whose original was edited.
    const bool isNew = file.Dashboard == nullptr;
    if (isNew || !file.UID.empty() || file.Dashboard->CheckSum == file.CheckSum) {
      return nullptr;
    }
    const auto [first, last] = byLostContent.equal_range(file.CheckSum);
    const auto found = std::find_if(first, last, [&](const auto& entry) {
      const DashboardFile& owner = *FindOwner(files, *entry.second);
      // An original that was edited, and has been copied over another file, still has the title.
      return owner.IsReadable() && owner.UID.empty() && owner.Title != file.Title;
    });
    return found != last ? found->second : nullptr;
  });
}

/// Goes from each changed file to the one whose dashboard still has the wanted title, and from there to the next.
class SavePlanner {
 public:
  explicit SavePlanner(const DashboardFiles& files) : files(files) {
    for (const auto& [path, file] : files) {
      if (file.Dashboard != nullptr) {
        titleOwners.emplace(PresentIdentity(file), &file);
      }
    }
  }

  SavePlan Plan() {
    std::set<const DashboardFile*> awaited;
    for (const auto& [path, file] : files) {
      awaited.insert(TitleOwner(file));
    }
    // First the rows, each from the file whose dashboard has a title that no other file wants. What remains are rings.
    for (const bool isAwaited : {false, true}) {
      for (const auto& [path, file] : files) {
        if (file.HasChanged() && awaited.contains(&file) == isAwaited) {
          PlanRow(file);
        }
      }
    }
    return std::move(plan);
  }

 private:
  static DashboardIdentity PresentIdentity(const DashboardFile& file) {
    return {file.Dashboard->FolderId, file.Dashboard->Title};
  }

  /// The other file whose dashboard has the title that this one is to get, or null.
  const DashboardFile* TitleOwner(const DashboardFile& file) const {
    if (file.Dashboard != nullptr && PresentIdentity(file) == file.Identity()) {
      return nullptr;
    }
    const auto owner = titleOwners.find(file.Identity());
    return owner != titleOwners.end() ? owner->second : nullptr;
  }

  void PlanRow(const DashboardFile& first) {
    SavePlan::Group row;
    const DashboardFile* next = &first;
    while (next != nullptr && planned.insert(next).second) {
      row.push_back(next);
      next = TitleOwner(*next);
      if (next != nullptr && (!next->IsReadable() || next->Identity() == row.back()->Identity())) {
        Refuse(row, *next);
        return;
      }
    }
    // If the row has led into a ring, that doesn't need the files before it.
    const auto ring = std::ranges::find(row, next);
    AddGroup({ring, row.end()});
    row.erase(ring, row.end());
    while (!row.empty()) {
      const auto part = row.end() - std::min<std::ptrdiff_t>(std::ssize(row), SavePlan::LongestRow);
      AddGroup({part, row.end()});
      row.erase(part, row.end());
    }
  }

  void AddGroup(SavePlan::Group group) {
    if (!group.empty()) {
      std::ranges::reverse(group);
      plan.Groups.push_back(std::move(group));
    }
  }

  /// The owner keeps the title that the last file of the row wants. So the last file's dashboard keeps its present
  /// title, which the file before it wants, and so on.
  void Refuse(const SavePlan::Group& row, const DashboardFile& titleOwner) {
    for (size_t i = 0; i < row.size(); ++i) {
      plan.Refusals.push_back({row[i], i + 1 < row.size() ? row[i + 1] : &titleOwner});
    }
  }

  const DashboardFiles& files;
  std::map<DashboardIdentity, const DashboardFile*> titleOwners;  ///< By the titles that the dashboards have now.
  std::set<const DashboardFile*> planned;
  SavePlan plan;
};

}  // namespace

DashboardIdentity::DashboardIdentity(int64_t folderID, std::string_view title)
    : FolderID(folderID), Title(title), name(models::FoldTitle(text::TrimSpace(title))) {}

bool IsBelow(std::string_view directory, std::string_view file) {
  return text::ConsumePrefix(file, directory) && (directory.ends_with('/') || file.starts_with('/'));
}

std::vector<int64_t> FindDashboards(std::string_view directory, const std::vector<ProvisionedDashboardData>& dashboards,
                                    DashboardFiles& files) {
  std::vector<int64_t> orphans;
  Dashboards kept;
  Dashboards moved;
  for (const ProvisionedDashboardData& dashboard : dashboards) {
    if (const auto file = files.find(dashboard.ExternalId); file != files.end()) {
      // A file that has replaced a person's dashboard has two. If neither was saved from it as it is now, the later one
      // counts.
      if (!file->second.IsSaved()) {
        file->second.Dashboard = &dashboard;
      }
      kept.push_back(&dashboard);
    } else if (IsBelow(directory, dashboard.ExternalId)) {
      orphans.push_back(dashboard.DashboardId);
    } else {
      moved.push_back(&dashboard);
    }
  }
  PlaceMovedDashboards(directory, dashboards, moved, files, kept);
  FollowUIDs(kept, files);
  FollowContents(files);
  // A dashboard may still be at a file about another one, which has found nothing to exchange it for.
  std::set<const ProvisionedDashboardData*> lost(moved.begin(), moved.end());
  for (auto& [path, file] : files) {
    if (lost.contains(file.Dashboard) && IsAboutAnother(file, *file.Dashboard, dashboards)) {
      file.Dashboard = nullptr;
    }
    lost.erase(file.Dashboard);
  }
  for (const ProvisionedDashboardData* dashboard : lost) {
    orphans.push_back(dashboard->DashboardId);
  }
  return orphans;
}

SavePlan PlanSaves(const DashboardFiles& files) {
  const bool hasChanges = std::ranges::any_of(files, [](const auto& entry) { return entry.second.HasChanged(); });
  return hasChanges ? SavePlanner(files).Plan() : SavePlan();
}

}  // namespace lumeris::provisioning::dashboards
