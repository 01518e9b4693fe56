#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "pkg/models/dashboard.h"
#include "pkg/services/sqlstore/migrations/ualert/folder_permissions.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

struct DashAlert;

inline constexpr std::string_view GeneralFolderTitle = "General Alerting";

/// The user id on the folders that migrations make, by which the roll-back finds them.
inline constexpr int64_t FolderCreatedBy = -8;

/// Works on the dashboard tables directly, in the transaction of a running migration; no service exists yet.
class FolderHelper {
 public:
  static Result<FolderHelper> New(brelko::Session& session, const migrator::Migrator& mg);

  /// A new folder at the root, with its first version. Everybody sees it, and editors change it. When its title is
  /// taken, its uid follows it.
  Result<models::Dashboard> CreateFolder(int64_t orgID, std::string_view title);

  Result<std::set<int64_t>> GetOrgsIDThatHaveFolders();

  /// The uid of the folder for the rule of a dashboard's alert: the dashboard's own, the organisation's general one for
  /// alerts, or a new one for those who may see the dashboard. The last two are made once.
  Result<std::string> FolderForRule(const models::Dashboard& dashboard, const DashAlert& alert);

 private:
  FolderHelper(brelko::Session& session, const migrator::Migrator& mg, FolderPermissions permissions)
      : session(session), mg(mg), permissions(permissions) {}

  Result<models::Dashboard> InsertFolder(int64_t orgID, std::string_view title);
  Result<std::string> GenerateNewDashboardUid(int64_t orgID);
  Result<models::Dashboard> GetFolder(const models::Dashboard& dashboard);
  Result<std::string> GetOrCreateGeneralFolder(int64_t orgID);

  brelko::Session& session;
  const migrator::Migrator& mg;
  FolderPermissions permissions;
  std::map<int64_t, std::string> generalFolders;    ///< Uids by organisation.
  std::map<int64_t, std::string> dashboardFolders;  ///< Uids by dashboard.
};

}  // namespace lumeris::ualert
