/*
 * Converts between dashboard rows and folders: an update command is written into a row, and the
 * row is then read out as a Folder. Both share the Dashboard type, with IsFolder marking the row.
 */
#include "pkg/models/folder.h"

#include "base/text/strings.h"
#include "pkg/models/dashboard.h"

namespace lumeris::models {

DESCRIBE(Folder, FIELD(Id), FIELD(Uid), FIELD(Title), FIELD(Url), FIELD(Version, .machineInt = true), FIELD(Created),
         FIELD(Updated), FIELD(UpdatedBy), FIELD(CreatedBy), FIELD(HasACL));

DESCRIBE(UpdateFolderCommand, FIELD(Uid, .json = "uid"), FIELD(Title, .json = "title"),
         FIELD(Version, .json = "version", .machineInt = true), FIELD(Overwrite, .json = "overwrite"),
         FIELD(Result, .json = "-"));

// The URL is worked out from the row at this moment, so changes to uid or title have to be made
// first.
Folder DashboardToFolder(const Dashboard& row) {
  return {.Id = row.Id,
          .Uid = row.Uid,
          .Title = row.Title,
          .Url = row.GetUrl(),
          .Version = row.Version,
          .Created = row.Created,
          .Updated = row.Updated,
          .UpdatedBy = row.UpdatedBy,
          .CreatedBy = row.CreatedBy,
          .HasACL = row.HasACL};
}

void UpdateFolderCommand::UpdateDashboardModel(Dashboard& row, int64_t orgId, int64_t userId) const {
  // These two are plain columns without a copy in the JSON model. The values below go through
  // setters, which keep the model in step; assigning the fields directly would let the two drift
  // apart.
  row.OrgId = orgId;
  row.IsFolder = true;
  row.SetTitle(text::TrimSpace(Title));
  if (!Uid.empty()) {
    row.SetUid(Uid);
  }
  row.SetVersion(Version);
  row.SetUpdatedBy(userId);
}

}  // namespace lumeris::models
