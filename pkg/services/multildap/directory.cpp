/*
 * Checks a login through a MultiLDAP built for that one call, so a changed configuration counts
 * from the next login on.
 */
#include "pkg/services/multildap/directory.h"

#include "pkg/services/multildap/multildap.h"

namespace lumeris::multildap {

Result<models::ExternalUserInfo> Directory::Login(const Context& ctx, const models::LoginUserQuery& query) {
  const auto config = TRY_OR(configFile.GetConfig(ctx), errors::Format("Failed to get LDAP config: %w", error));
  return MultiLDAP(cfg, config).Login(ctx, query);
}

}  // namespace lumeris::multildap
