#pragma once

#include "pkg/services/user/userimpl/user.h"

namespace lumeris::user {

/// The work of `Service::Delete`.
Result<> RemoveAccount(const Context& ctx, const Dependencies& services, int64_t userID);

}  // namespace lumeris::user
