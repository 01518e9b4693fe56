#pragma once

#include <cstdint>
#include <string>

#include "base/time/time.h"

namespace lumeris::sqlstore {
class DBSession;
}

/// What the stored roles of an organisation grant on a single resource, such as "folders:uid:abc". Whoever deletes a
/// resource or gives it another uid calls these in the same transaction. A scope that ends with "*" is left alone: what
/// is granted there is granted on all resources, also if one has such a uid.
namespace lumeris::accesscontrol {

/// Also for a new resource: what an earlier one has left at its scope doesn't become its own.
Result<> DeleteGrants(sqlstore::DBSession& session, int64_t orgID, const std::string& scope);

/// Lets the grants follow a resource to its new scope, in place of what was left there.
Result<> MoveGrants(sqlstore::DBSession& session, int64_t orgID, const std::string& from, const std::string& to,
                    const Time& now);

}  // namespace lumeris::accesscontrol
