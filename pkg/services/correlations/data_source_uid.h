#pragma once

#include <cstdint>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::correlations {

/// To be called in the transaction that gives a data source another uid: its correlations follow, as source and as
/// target. Those that also join two data sources of another organisation stay with them.
Result<> FollowDataSource(sqlstore::DBSession& session, int64_t orgID, std::string_view oldUID,
                          std::string_view newUID);

}  // namespace lumeris::correlations
