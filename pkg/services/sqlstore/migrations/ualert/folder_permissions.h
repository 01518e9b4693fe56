#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "pkg/models/dashboard.h"
#include "pkg/models/dashboard_acl.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

/// Who may do what with dashboards and with the folders that migrations make, in a running migration's transaction.
/// Kept in managed roles once access control is on and has taken over the permission entries, else in these entries.
class FolderPermissions {
 public:
  static Result<FolderPermissions> New(brelko::Session& session, const migrator::Migrator& mg);

  /// Whether a dashboard's alerts need a folder of their own, so that nobody sees them who doesn't see the dashboard.
  Result<bool> AreOwn(const models::Dashboard& dashboard);

  /// Gives those who may do something with the dashboard the same on the folder.
  Result<> Copy(const models::Dashboard& dashboard, const models::Dashboard& folder);

  /// Lets editors edit a new folder, and viewers view it.
  Result<> SetDefaults(const models::Dashboard& folder);

 private:
  /// By the names of managed roles.
  using Levels = std::map<std::string, models::PermissionType>;

  FolderPermissions(brelko::Session& session, const migrator::Migrator& mg, bool areManaged)
      : session(session), mg(mg), areManaged(areManaged) {}

  Result<> ReadLevels();
  Result<Levels> LevelsOn(const models::Dashboard& dashboard);
  Result<> Grant(const models::Dashboard& folder, const Levels& granted);

  /// The entries that decide about a dashboard: its own, those of its folder, and the defaults where they count.
  Result<std::vector<models::DashboardACL>> GetACL(const models::Dashboard& dashboard);
  Result<> SetACL(const models::Dashboard& folder, const std::vector<models::DashboardACL>& entries);

  brelko::Session& session;
  const migrator::Migrator& mg;
  const bool areManaged;
  /// Levels on dashboards, by organisation and scope. Read at once, for no index leads from a scope to its permissions.
  std::optional<std::map<std::pair<int64_t, std::string>, Levels>> levels;
};

}  // namespace lumeris::ualert
