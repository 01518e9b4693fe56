#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/errors/result.h"

namespace lumeris::sqlstore {
class DBSession;
}

/// What hangs on the uid of a dashboard or folder and not on its row: the public configuration with its link, and the
/// comments.
namespace lumeris::dashboards::database {

Result<> DeleteSharing(sqlstore::DBSession& session, int64_t orgID, const std::vector<std::string>& uids);

/// Lets it follow a row to its new uid, in place of what an earlier one has left there.
Result<> MoveSharing(sqlstore::DBSession& session, int64_t orgID, const std::string& from, const std::string& to);

}  // namespace lumeris::dashboards::database
