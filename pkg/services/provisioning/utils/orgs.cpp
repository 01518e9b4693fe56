/*
 * Checks organisations against the store and settles which one an entry means. A positive id is
 * returned without a lookup, so `ResolveOrg` alone doesn't tell that it exists.
 */
#include "pkg/services/provisioning/utils/orgs.h"

#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::provisioning::utils {

Result<> CheckOrgExists(const Context& ctx, sqlstore::Store& store, int64_t orgID) {
  const Result<models::Org> found = store.GetOrgById(ctx, {.Id = orgID});
  if (found) {
    return {};
  }
  return found.Is(models::ErrOrganizationNotFound)
             ? found.Err()
             : errors::Format("failed to check whether org. with the given ID exists: %w", found.Err());
}

Result<int64_t> ResolveOrg(const Context& ctx, sqlstore::Store& store, int64_t orgID, const std::string& orgName) {
  if (orgID > 0) {
    return orgID;
  }
  // An unknown name fails with the store's error and doesn't fall back to 1.
  return orgName.empty() ? 1 : TRY(store.GetOrgByNameHandler(ctx, {.Name = orgName})).Id;
}

}  // namespace lumeris::provisioning::utils
