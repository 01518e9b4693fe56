#pragma once

#include <span>
#include <string>
#include <vector>

#include "base/ldapclient/connection.h"
#include "pkg/infra/log/log.h"
#include "pkg/models/user_auth.h"
#include "pkg/services/ldap/errors.h"
#include "pkg/services/ldap/settings.h"

namespace lumeris::ldap {

/// A connection to one server of the configuration, for one operation of one task. Destroying it closes it.
class Server {
 public:
  /// The settings and the entry must outlive the result.
  static Result<Server> Dial(const Context& ctx, const setting::Cfg& cfg, const ServerConfig& config);

  /// The user whom the name and password belong to. `ErrUserNotInLDAP` for an unknown one.
  /// `ErrInvalidUsernameOrPassword` for a wrong password, the entry's own included, and for a user whom no mapping
  /// admits.
  Result<models::ExternalUserInfo> Login(const Context& ctx, const models::LoginUserQuery& query);

  /// Binds for searching: with the entry's password, or else unauthenticated.
  Result<> Bind(const Context& ctx);

  Result<> UserBind(const Context& ctx, const std::string& dn, std::string_view password);

  /// One record for each login that is found; bind first. Whom no mapping admits is marked `IsDisabled`.
  Result<std::vector<models::ExternalUserInfo>> Users(const Context& ctx, std::span<const std::string> logins);

 private:
  Server(const setting::Cfg& cfg, const ServerConfig& config, ldapclient::Connection connection)
      : cfg(cfg), config(config), connection(std::move(connection)) {}

  Result<> BindWithPassword(const Context& ctx, const std::string& dn, std::string_view password);
  Result<std::vector<ldapclient::Entry>> SearchUsers(const Context& ctx, std::span<const std::string> logins);
  Result<models::ExternalUserInfo> BuildZephrinUser(const Context& ctx, const ldapclient::Entry& entry);
  Result<std::vector<std::string>> RequestMemberOf(const Context& ctx, const ldapclient::Entry& entry);

  const setting::Cfg& cfg;
  const ServerConfig& config;
  ldapclient::Connection connection;
  log::Logger logger = log::New("ldap");
};

/// What the directory says of a user, for the log.
std::string DumpUser(const models::ExternalUserInfo& user);

}  // namespace lumeris::ldap
