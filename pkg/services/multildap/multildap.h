#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "pkg/infra/log/log.h"
#include "pkg/models/user_auth.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/ldap/settings.h"

namespace lumeris::multildap {

inline constexpr errors::Named ErrNoServersConfigured{"no LDAP servers are configured"};
inline constexpr errors::Named ErrUserNotFoundOnServers{"did not find a user"};

struct ServerStatus {
  std::string Host;
  int64_t Port = 0;
  bool Available = false;
  std::optional<lumeris::Error> Error;
};

struct FoundUser {
  models::ExternalUserInfo User;
  /// The entry of the server that knew the user. It lives as long as the `MultiLDAP`.
  const ldap::ServerConfig* Server = nullptr;
};

/// The servers of one configuration, asked in their order, each over a new connection. One that is `ldap::Unreachable`
/// is passed over. When the others don't know a user, its error is returned, since that server might know him. Without
/// a server every operation is `ErrNoServersConfigured`.
class MultiLDAP {
 public:
  MultiLDAP(const setting::Cfg& cfg, std::shared_ptr<const ldap::Config> config)
      : cfg(cfg), config(std::move(config)) {}

  /// Whether each server takes a connection.
  Result<std::vector<ServerStatus>> Ping(const Context& ctx) const;

  /// By the first server that accepts the login; `ldap::ErrInvalidUsernameOrPassword` when all refuse it or don't know
  /// the user. Any other failure of a server ends the search.
  Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query) const;

  /// By the first server that knows the login, or `ErrUserNotFoundOnServers`.
  Result<FoundUser> User(const Context& ctx, const std::string& login) const;

  /// The users whom the mappings of the servers admit under the login, one for each such server. Fails when any server
  /// does, since that one might admit the user, too.
  Result<std::vector<models::ExternalUserInfo>> Admits(const Context& ctx, const std::string& login) const;

  /// The users of all servers: a login that two know comes twice. Fails when the last server is unreachable.
  Result<std::vector<models::ExternalUserInfo>> Users(const Context& ctx, std::span<const std::string> logins) const;

 private:
  Result<std::span<const ldap::ServerConfig>> Servers() const;
  /// Whether the next server is to be asked, since this one doesn't answer. Says so in the log.
  bool PassesOver(const ldap::ServerConfig& entry, const Result<>& outcome) const;

  const setting::Cfg& cfg;
  const std::shared_ptr<const ldap::Config> config;
  const log::Logger logger = log::New("ldap");
};

}  // namespace lumeris::multildap
