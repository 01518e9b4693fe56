#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/context/context.h"
#include "base/oauth2/token.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace datasources { struct DataSource; }
namespace loginservice { class AuthInfoService; }
namespace models { struct UserAuth; }
namespace social { class Service; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::oauthtoken {

/// For data sources that are sent the user's own OAuth token. Keeps nothing between calls; safe to use from any thread.
class OAuthTokenService {
 public:
  OAuthTokenService(const social::Service& social, loginservice::AuthInfoService& authInfo)
      : social(social), authInfo(authInfo) {}

  static bool IsOAuthPassThruEnabled(const datasources::DataSource& dataSource);

  /// The token of the user's latest login, refreshed and stored again when it has run out. Nothing when there is no
  /// user or no token, and after any failure, which is logged. Not inside a transaction.
  std::optional<oauth2::Token> GetCurrentOAuthToken(const Context& ctx, const user::SignedInUser* user) const;

  /// The header fields that take that token to the data source; none for one that doesn't want it.
  std::map<std::string, std::string> PassThruHeaders(const Context& ctx, const datasources::DataSource& dataSource,
                                                     const user::SignedInUser& user) const;

 private:
  std::optional<oauth2::Token> Renew(const Context& ctx, const user::SignedInUser& user,
                                     const models::UserAuth& link) const;

  const social::Service& social;
  loginservice::AuthInfoService& authInfo;
  const log::Logger logger = log::New("oauthtoken");
};

}  // namespace lumeris::oauthtoken
