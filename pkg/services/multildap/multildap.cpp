#include "pkg/services/multildap/multildap.h"

#include <algorithm>

#include "base/text/unicode.h"
#include "pkg/services/ldap/ldap.h"

namespace lumeris::multildap {

using models::ExternalUserInfo;

namespace {

Result<std::vector<ExternalUserInfo>> UsersOf(const Context& ctx, ldap::Server& server,
                                              std::span<const std::string> logins) {
  TRY(server.Bind(ctx));
  return server.Users(ctx, logins);
}

bool IsAmong(const std::vector<ExternalUserInfo>& users, std::string_view login) {
  return std::ranges::any_of(users, [&](const ExternalUserInfo& user) { return text::EqualFold(user.Login, login); });
}

}  // namespace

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
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<ldap::Server> server = Dial(ctx, entry);
    if (!server) {
      unreachable = server.Err();
      continue;
    }
    Result<ExternalUserInfo> user = server->Login(ctx, query);
    if (!user.Is(ldap::ErrInvalidUsernameOrPassword) && !user.Is(ldap::ErrUserNotInLDAP)) {
      return user;
    }
    logger.Debug("unable to login with LDAP - skipping server", "host", entry.Host, "port", entry.Port, "error",
                 user.Err());
  }
  return unreachable.value_or(ldap::ErrInvalidUsernameOrPassword);
}

Result<FoundUser> MultiLDAP::User(const Context& ctx, const std::string& login) const {
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<ldap::Server> server = Dial(ctx, entry);
    if (!server) {
      unreachable = server.Err();
      continue;
    }
    std::vector<ExternalUserInfo> users = TRY(UsersOf(ctx, *server, {&login, 1}));
    if (!users.empty()) {
      return FoundUser{std::move(users.front()), &entry};
    }
  }
  return unreachable.value_or(ErrUserNotFoundOnServers);
}

Result<std::vector<ExternalUserInfo>> MultiLDAP::Users(const Context& ctx, std::span<const std::string> logins) const {
  std::vector<ExternalUserInfo> all;
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<ldap::Server> server = Dial(ctx, entry);
    if (!server && &entry == &config->Servers.back()) {
      return server.Err();
    }
    if (!server) {
      unreachable = server.Err();
      continue;
    }
    std::vector<ExternalUserInfo> users = TRY(UsersOf(ctx, *server, logins));
    std::ranges::move(users, std::back_inserter(all));
  }
  const bool isComplete = std::ranges::all_of(logins, [&](const std::string& login) { return IsAmong(all, login); });
  if (unreachable && !isComplete) {
    return *unreachable;
  }
  return all;
}

Result<std::span<const ldap::ServerConfig>> MultiLDAP::Servers() const {
  if (!config || config->Servers.empty()) {
    return ErrNoServersConfigured;
  }
  return std::span(config->Servers);
}

Result<ldap::Server> MultiLDAP::Dial(const Context& ctx, const ldap::ServerConfig& entry) const {
  Result<ldap::Server> server = ldap::Server::Dial(ctx, cfg, entry);
  if (!server) {
    logger.Debug("unable to dial LDAP server", "host", entry.Host, "port", entry.Port, "error", server.Err());
  }
  return server;
}

}  // namespace lumeris::multildap
