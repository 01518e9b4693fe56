#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>

#include "pkg/models/dashboard.h"
#include "pkg/services/sqlstore/migrator/migrator.h"

namespace lumeris::ualert {

inline constexpr std::string_view GeneralFolderTitle = "General Alerting";

/// The user id on the folders that migrations make, by which the roll-back finds them.
inline constexpr int64_t FolderCreatedBy = -8;

/// Works on the dashboard tables directly, in the transaction of a running migration; no service exists yet.
class FolderHelper {
 public:
  FolderHelper(brelko::Session& session, const migrator::Migrator& mg) : session(session), mg(mg) {}

  /// A new folder at the root, with its first version.
  Result<models::Dashboard> CreateFolder(int64_t orgID, std::string_view title);

  Result<std::set<int64_t>> GetOrgsIDThatHaveFolders();

 private:
  Result<std::string> GenerateNewDashboardUid(int64_t orgID);

  brelko::Session& session;
  const migrator::Migrator& mg;
};

}  // namespace lumeris::ualert
