/*
 * Asks the configured LDAP servers one after the other and merges their answers. Each operation
 * gets the list from Servers(), which refuses an empty one, and builds a fresh ldap::Server per
 * entry. Login and User stop at the first server that settles the question, while Users, Admits
 * and Ping go through the whole list. Login, User and Users let PassesOver tell a dead server from
 * a real failure and remember the dead one's error for the end.
 */
#include "pkg/services/multildap/multildap.h"

#include <algorithm>

#include "base/text/unicode.h"
#include "pkg/services/ldap/ldap.h"

namespace lumeris::multildap {

using models::ExternalUserInfo;

namespace {

// Ignores case, since a server may spell the login differently from the caller.
bool IsAmong(const std::vector<ExternalUserInfo>& users, std::string_view login) {
  return std::ranges::any_of(users, [&](const ExternalUserInfo& user) { return text::EqualFold(user.Login, login); });
}

}  // namespace

Result<std::vector<ServerStatus>> MultiLDAP::Ping(const Context& ctx) const {
  std::vector<ServerStatus> statuses;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    // A failed ping becomes part of that server's status and doesn't end the loop.
    const Result<> taken = ldap::Server(cfg, entry).Ping(ctx);
    statuses.push_back({.Host = entry.Host,
                        .Port = entry.Port,
                        .Available = taken.Ok(),
                        .Error = taken ? std::nullopt : std::optional(taken.Err())});
  }
  return statuses;
}

Result<ExternalUserInfo> MultiLDAP::Login(const Context& ctx, const models::LoginUserQuery& query) const {
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<ExternalUserInfo> user = ldap::Server(cfg, entry).Login(ctx, query);
    if (PassesOver(entry, user.Status())) {
      unreachable = user.Err();
      continue;
    }
    // Success leaves here as well as any failure other than a refusal or an unknown user.
    if (!user.Is(ldap::ErrInvalidUsernameOrPassword) && !user.Is(ldap::ErrUserNotInLDAP)) {
      return user;
    }
    logger.Debug("unable to login with LDAP - skipping server", "host", entry.Host, "port", entry.Port, "error",
                 user.Err());
  }
  // An unreachable server outweighs refusals by the others: it might have accepted the login.
  return unreachable.value_or(ldap::ErrInvalidUsernameOrPassword);
}

Result<FoundUser> MultiLDAP::User(const Context& ctx, const std::string& login) const {
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<std::vector<ExternalUserInfo>> found = ldap::Server(cfg, entry).Users(ctx, {&login, 1});
    if (PassesOver(entry, found.Status())) {
      unreachable = found.Err();
      continue;
    }
    std::vector<ExternalUserInfo> users = TRY(std::move(found));
    if (!users.empty()) {
      // The pointer leads into the shared configuration, as Servers() returns a view and no copy.
      return FoundUser{std::move(users.front()), &entry};
    }
  }
  return unreachable.value_or(ErrUserNotFoundOnServers);
}

Result<std::vector<ExternalUserInfo>> MultiLDAP::Admits(const Context& ctx, const std::string& login) const {
  std::vector<ExternalUserInfo> admitted;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    // PassesOver isn't asked here, so an unreachable server fails the call.
    std::vector<ExternalUserInfo> users = TRY(ldap::Server(cfg, entry).Users(ctx, {&login, 1}));
    if (!users.empty() && !users.front().IsDisabled) {
      admitted.push_back(std::move(users.front()));
    }
  }
  return admitted;
}

Result<std::vector<ExternalUserInfo>> MultiLDAP::Users(const Context& ctx, std::span<const std::string> logins) const {
  std::vector<ExternalUserInfo> all;
  std::optional<Error> unreachable;
  for (const ldap::ServerConfig& entry : TRY(Servers())) {
    Result<std::vector<ExternalUserInfo>> found = ldap::Server(cfg, entry).Users(ctx, logins);
    // PassesOver comes first so that the last server is logged, too; its error then leaves through
    // the TRY below.
    if (PassesOver(entry, found.Status()) && &entry != &config->Servers.back()) {
      unreachable = found.Err();
      continue;
    }
    std::vector<ExternalUserInfo> users = TRY(std::move(found));
    std::ranges::move(users, std::back_inserter(all));
  }
  // An earlier dead server matters only if some login is still missing from the answers.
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

bool MultiLDAP::PassesOver(const ldap::ServerConfig& entry, const Result<>& outcome) const {
  if (!ldap::IsUnreachable(outcome)) {
    return false;
  }
  logger.Debug("unable to dial LDAP server", "host", entry.Host, "port", entry.Port, "error", outcome.Err());
  return true;
}

}  // namespace lumeris::multildap
