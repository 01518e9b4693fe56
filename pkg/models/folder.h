#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::models {

struct Dashboard;

/// A row of the table "dashboard", seen as a folder.
struct Folder {
  int64_t Id = 0;
  std::string Uid;
  std::string Title;
  std::string Url;
  int64_t Version = 0;
  Time Created;
  Time Updated;
  int64_t UpdatedBy = 0;
  int64_t CreatedBy = 0;
  bool HasACL = false;
};
RECORD(Folder);

Folder DashboardToFolder(const Dashboard& row);

struct UpdateFolderCommand {
  /// Empty to keep the folder's.
  std::string Uid;
  std::string Title;
  int64_t Version = 0;
  bool Overwrite = false;
  std::optional<Folder> Result;

  /// Writes the change into the folder's row and its model. `userId` is 0 when no user makes it.
  void UpdateDashboardModel(Dashboard& row, int64_t orgId, int64_t userId) const;
};
RECORD(UpdateFolderCommand);

}  // namespace lumeris::models
