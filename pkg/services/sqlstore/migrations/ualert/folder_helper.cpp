#include "pkg/services/sqlstore/migrations/ualert/folder_helper.h"

#include "brelko/session.h"
#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/dashboards/errors.h"
#include "pkg/util/shortid.h"

namespace lumeris::ualert {
namespace {

/// Named, since the record may come to have columns that the table does not have yet at this point of its history.
constexpr std::string_view FolderColumns =
    "uid, slug, org_id, vesk_id, version, plugin_id, created, updated, updated_by, created_by, folder_id, is_folder, "
    "has_acl, title, data";

struct DashboardVersion {
  int64_t DashboardId = 0;
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  Time Created;
  int64_t CreatedBy = 0;
  std::string Message;
  simplejson::Json Data;
};
DESCRIBE(DashboardVersion, FIELD(DashboardId), FIELD(ParentVersion), FIELD(RestoredFrom), FIELD(Version),
         FIELD(Created), FIELD(CreatedBy), FIELD(Message), FIELD(Data));

}  // namespace

Result<models::Dashboard> FolderHelper::CreateFolder(int64_t orgID, std::string_view title) {
  const std::string uid = TRY(GenerateNewDashboardUid(orgID));
  const Time now = mg.Now();
  models::Dashboard folder{.OrgId = orgID,
                           .Created = now,
                           .Updated = now,
                           .UpdatedBy = FolderCreatedBy,
                           .CreatedBy = FolderCreatedBy,
                           .IsFolder = true,
                           .Data = simplejson::New()};
  folder.SetTitle(title);
  folder.SetUid(uid);
  folder.SetVersion(1);
  metrics::Catalogue::Default().ApiModelsDashboardInsert.Inc();
  TRY(session.Cols(FolderColumns).Insert(folder));

  DashboardVersion version{.DashboardId = folder.Id,
                           .Version = folder.Version,
                           .Created = now,
                           .CreatedBy = FolderCreatedBy,
                           .Data = folder.Data};
  TRY(session.Insert(version));
  return folder;
}

Result<std::set<int64_t>> FolderHelper::GetOrgsIDThatHaveFolders() {
  const auto ids = TRY(session.SQL("SELECT DISTINCT org_id FROM dashboard WHERE is_folder=?", true).Find<int64_t>());
  return std::set<int64_t>(ids.begin(), ids.end());
}

Result<std::string> FolderHelper::GenerateNewDashboardUid(int64_t orgID) {
  constexpr int Attempts = 3;
  for (int i = 0; i < Attempts; ++i) {
    std::string uid = util::GenerateShortUID();
    if (!TRY(session.Table("dashboard").Where("org_id=? AND uid=?", orgID, uid).Exist())) {
      return uid;
    }
  }
  return dashboards::ErrDashboardUidGenerationFailed;
}

}  // namespace lumeris::ualert
