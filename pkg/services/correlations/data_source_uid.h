#pragma once

#include <cstdint>
#include <string_view>

#include "base/errors/result.h"

namespace lumeris::sqlstore {
class DBSession;
}

namespace lumeris::correlations {

// To be called in the transaction that writes the data source. Correlations that also join two data sources of another
// organisation stay with them.

/// For a new data source: deletes the correlations that an earlier one has left at its uid.
Result<> DeleteLeftovers(sqlstore::DBSession& session, int64_t orgID, std::string_view uid);

/// For a changed uid: the correlations follow, as source and as target, in place of what was left at the new one.
Result<> FollowDataSource(sqlstore::DBSession& session, int64_t orgID, std::string_view oldUID,
                          std::string_view newUID);

}  // namespace lumeris::correlations
