#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/ldapclient/connection.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/user_auth.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/ldap/settings.h"

namespace lumeris::ldap {

/// One server of the configuration, for one task. Each operation makes a connection, and is `Unreachable` when no host
/// of the entry answers.
class Server {
 public:
  /// The settings and the entry must outlive it.
  Server(const setting::Cfg& cfg, const ServerConfig& config) : cfg(cfg), config(config) {}

  /// Whether a host takes a connection. Binds nobody, so a host that hangs may pass.
  Result<> Ping(const Context& ctx) const;

  /// The user whom the name and password belong to. `ErrUserNotInLDAP` for an unknown one.
  /// `ErrInvalidUsernameOrPassword` for a wrong password, the entry's own included, and for a user whom no mapping
  /// admits.
  Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query);

  /// One record for each login that is found. Whom no mapping admits is marked `IsDisabled`.
  Result<std::vector<models::ExternalUserInfo>> Users(const Context& ctx, std::span<const std::string> logins);

 private:
  /// Binds for searching: with the entry's password, or else unauthenticated.
  Result<> Bind(const Context& ctx, ldapclient::Connection& on) const;
  Result<> UserBind(const Context& ctx, ldapclient::Connection& on, const std::string& dn,
                    std::string_view password) const;

  Result<std::vector<models::ExternalUserInfo>> FindUsers(const Context& ctx, std::span<const std::string> logins);
  Result<std::vector<ldapclient::Entry>> SearchUsers(const Context& ctx, std::span<const std::string> logins);
  Result<models::ExternalUserInfo> BuildZephrinUser(const Context& ctx, const ldapclient::Entry& entry);
  Result<std::vector<std::string>> RequestMemberOf(const Context& ctx, const ldapclient::Entry& entry);

  const setting::Cfg& cfg;
  const ServerConfig& config;
  std::optional<ldapclient::Connection> connection;  ///< Of the present operation.
  log::Logger logger = log::New("ldap");
};

/// What the directory says of a user, for the log.
std::string DumpUser(const models::ExternalUserInfo& user);

}  // namespace lumeris::ldap
