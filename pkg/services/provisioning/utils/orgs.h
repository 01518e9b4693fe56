#pragma once

#include <string>

#include "base/context/context.h"

namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::provisioning::utils {

/// Fails with `models::ErrOrganizationNotFound` when it doesn't.
Result<> CheckOrgExists(const Context& ctx, sqlstore::Store& store, int64_t orgID);

/// The organisation that an entry names by its id or, without one, by its name; else the first.
Result<int64_t> ResolveOrg(const Context& ctx, sqlstore::Store& store, int64_t orgID, const std::string& orgName);

}  // namespace lumeris::provisioning::utils
