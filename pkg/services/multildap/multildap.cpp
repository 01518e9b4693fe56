#include "pkg/services/multildap/multildap.h"

#include <algorithm>

#include "pkg/services/ldap/ldap.h"

namespace lumeris::multildap {

using models::ExternalUserInfo;

Result<std::vector<ServerStatus>> MultiLDAP::Ping(const Context& ctx) const {
  std::vector<ServerStatus> statuses;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    const Result<ldap::Server> server = ldap::Server::Dial(ctx, cfg, entry);
    statuses.push_back({.Host = entry.Host,
                        .Port = entry.Port,
                        .Available = server.Ok(),
                        .Error = server.Ok() ? std::nullopt : std::optional(server.Err())});
  }
  return statuses;
}

Result<ExternalUserInfo> MultiLDAP::Login(const Context& ctx, const models::LoginUserQuery& query) const {
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    std::optional<ldap::Server> server = TRY(Dial(ctx, entry));
    if (!server) {
      continue;
    }
    Result<ExternalUserInfo> user = server->Login(ctx, query);
    if (!user.Is(ldap::ErrInvalidUsernameOrPassword) && !user.Is(ldap::ErrUserNotInLDAP)) {
      return user;
    }
    logger.Debug("unable to login with LDAP - skipping server", "host", entry.Host, "port", entry.Port, "error",
                 user.Err());
  }
  return ldap::ErrInvalidUsernameOrPassword;
}

Result<FoundUser> MultiLDAP::User(const Context& ctx, const std::string& login) const {
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    std::vector<ExternalUserInfo> users = TRY(UsersOf(ctx, entry, {&login, 1}));
    if (!users.empty()) {
      return FoundUser{std::move(users.front()), &entry};
    }
  }
  return ErrUserNotFoundOnServers;
}

Result<std::vector<ExternalUserInfo>> MultiLDAP::Users(const Context& ctx, std::span<const std::string> logins) const {
  std::vector<ExternalUserInfo> all;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    std::vector<ExternalUserInfo> users = TRY(UsersOf(ctx, entry, logins));
    std::ranges::move(users, std::back_inserter(all));
  }
  return all;
}

Result<std::span<const ldap::ServerConfig>> MultiLDAP::Servers() const {
  if (!config || config->Servers.empty()) {
    return ErrNoServersConfigured;
  }
  return std::span(config->Servers);
}

Result<std::optional<ldap::Server>> MultiLDAP::Dial(const Context& ctx, const ldap::ServerConfig& entry) const {
  Result<ldap::Server> server = ldap::Server::Dial(ctx, cfg, entry);
  if (server.Ok()) {
    return std::optional(std::move(*server));
  }
  logger.Debug("unable to dial LDAP server", "host", entry.Host, "port", entry.Port, "error", server.Err());
  if (&entry == &config->Servers.back()) {
    return server.Err();
  }
  return std::nullopt;
}

Result<std::vector<ExternalUserInfo>> MultiLDAP::UsersOf(const Context& ctx, const ldap::ServerConfig& entry,
                                                         std::span<const std::string> logins) const {
  std::optional<ldap::Server> server = TRY(Dial(ctx, entry));
  if (!server) {
    return std::vector<ExternalUserInfo>();
  }
  TRY(server->Bind(ctx));
  return server->Users(ctx, logins);
}

}  // namespace lumeris::multildap
