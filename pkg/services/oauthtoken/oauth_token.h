#pragma once

#include <map>
#include <optional>
#include <string>

#include "base/oauth2/token.h"
#include "base/tasks/clock.h"
#include "base/tasks/once.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace datasources { struct DataSource; }
namespace loginservice { class AuthInfoService; }
namespace registry { class Lifetime; }
namespace serverlock { class ServerLockService; }
namespace social { class Service; }
namespace user { struct SignedInUser; }
}  // namespace lumeris
// clang-format on

namespace lumeris::oauthtoken {

/// For data sources that are sent the user's own OAuth token. Keeps nothing between calls; safe to use from any thread.
class OAuthTokenService {
 public:
  struct Services {
    tasks::Clock& Clock;
    const social::Service& Social;
    loginservice::AuthInfoService& AuthInfo;
    serverlock::ServerLockService& ServerLock;
    const registry::Lifetime& Lifetime;
  };

  explicit OAuthTokenService(const Services& services);
  ~OAuthTokenService();

  static bool IsOAuthPassThruEnabled(const datasources::DataSource& dataSource);

  /// The token of the user's latest login, refreshed and stored again when it has run out. Nothing when there is no
  /// user or no token, and after any failure, which is logged. Not inside a transaction.
  ///
  /// Many providers take a refresh token once, and revoke all when it comes again. So all who ask at the same time
  /// share one refresh, which goes on when they leave, and the servers of an installation take turns. Once the server
  /// is asked to stop, a refresh has a few seconds left: a token that has been issued must be stored, or the user has
  /// to sign in anew.
  std::optional<oauth2::Token> GetCurrentOAuthToken(const Context& ctx, const user::SignedInUser* user) const;

  /// The header fields that take that token to the data source; none for one that doesn't want it.
  std::map<std::string, std::string> PassThruHeaders(const Context& ctx, const datasources::DataSource& dataSource,
                                                     const user::SignedInUser& user) const;

 private:
  struct Owner;
  struct Login;

  /// Nothing when there is none with a token, which is logged.
  std::optional<Login> LatestLogin(const Context& ctx, const Owner& owner) const;
  Result<std::optional<oauth2::Token>> RefreshInTurn(const Context& ctx, const Owner& owner) const;
  std::optional<oauth2::Token> Refresh(const Context& ctx, const Owner& owner) const;

  const Services services;
  const log::Logger logger = log::New("oauthtoken");
  /// By the user's id.
  mutable tasks::SingleFlight<std::optional<oauth2::Token>, int64_t> refreshes;
  mutable tasks::Group refreshing{{}, tasks::Group::OnFailure::KeepGoing};
  tasks::Timer limit{services.Clock, [this] { refreshing.Cancel(); }};
  const Subscription stop;
};

}  // namespace lumeris::oauthtoken
