/*
 * Looks up users in a directory and checks their passwords. `Login` and `Users` first get a bound
 * connection from `DialHosts` and store it in `connection`, which the searches use, so no search
 * may run before that. The entries found become user records in `BuildZephrinUser`, which collects
 * the groups and maps them to roles. `Login` takes the first record and binds as that user, unless
 * the first bind was already made with the user's own name and password.
 */
#include "pkg/services/ldap/ldap.h"

#include <algorithm>
#include <set>

#include "base/ldapclient/escape.h"
#include "base/text/strings.h"
#include "pkg/services/ldap/dial.h"
#include "pkg/setting/cfg.h"

namespace lumeris::ldap {
namespace {

using ldapclient::Connection;
using ldapclient::Entry;
using models::ExternalUserInfo;

/// Servers limit the size of a filter.
constexpr size_t MaxLoginsInFilter = 500;

constexpr std::string_view Placeholder = "%s";

// "dn" in any case means the entry's own name, which is no attribute. Other names must match
// exactly: "Mail" does not find "mail". An attribute without values counts as missing.
std::vector<std::string> GetArrayAttribute(std::string_view name, const Entry& entry) {
  if (text::AsciiEqualFold(name, "dn")) {
    return {entry.DN};
  }
  for (const ldapclient::Attribute& attribute : entry.Attributes) {
    if (attribute.Name == name && !attribute.Values.empty()) {
      return attribute.Values;
    }
  }
  return {};
}

std::string GetAttribute(std::string_view name, const Entry& entry) {
  const std::vector<std::string> values = GetArrayAttribute(name, entry);
  return values.empty() ? "" : values.front();
}

// Fills every placeholder, so "(|(uid=%s)(mail=%s))" looks for one login in two attributes. The
// escaping makes the "*" of "an*" a plain character instead of a wildcard.
std::string FillFilter(std::string_view filter, std::string_view value) {
  return text::ReplaceAll(filter, Placeholder, ldapclient::EscapeFilter(value));
}

/// Names like `%s@domain` and `DOMAIN\%s` are no distinguished names, and know no escapes.
std::string SingleBindName(std::string_view pattern, const std::string& login) {
  // A "=" marks the pattern as a distinguished name. There the comma of a login "a,b" is escaped,
  // or it would begin another part of the name.
  return text::ReplaceAll(pattern, Placeholder, pattern.contains('=') ? ldapclient::EscapeDN(login) : login);
}

// One request for many logins: "(uid=%s)" with "ann" and "bob" gives "(|(uid=ann)(uid=bob))".
ldapclient::SearchRequest GetSearchRequest(const ServerConfig& config, const std::string& base,
                                           std::span<const std::string> logins) {
  const std::string alternatives =
      text::Join(logins, "", [&](const std::string& login) { return FillFilter(config.SearchFilter, login); });
  std::vector<std::string> attributes{config.Attr.Username, config.Attr.Surname,
                                      config.Attr.Email,    config.Attr.Name,
                                      config.Attr.MemberOf, config.GroupSearchFilterUserAttribute};
  // Settings that are left empty name no attribute to ask for.
  std::erase(attributes, "");
  return {.BaseDN = base, .Filter = text::Format("(|%s)", alternatives), .Attributes = std::move(attributes)};
}

/// Keeps from whoever signs in why the server refuses a name and password.
Result<> WithoutReason(Result<> bound) {
  const auto* refusal = bound.Ok() ? nullptr : bound.Err().As<ldapclient::ResultError>();
  // Other errors keep their code and text. Callers log the refusal before they come here, as its
  // reason is lost afterwards.
  if (refusal != nullptr && refusal->Code == ldapclient::ResultInvalidCredentials) {
    return ErrInvalidUsernameOrPassword;
  }
  return bound;
}

/// The first mapping that gives a role in an organisation settles it; nothing takes the administrator's flag away.
void ApplyMappings(std::span<const GroupToOrgRole> mappings, ExternalUserInfo& user) {
  for (const GroupToOrgRole& mapping : mappings) {
    // A mapping is skipped as a whole: after "*" gave a role in organisation 1, a later mapping
    // for the same organisation cannot set the administrator's flag either.
    if (user.OrgRoles.contains(mapping.OrgId) || !mapping.Matches(user.Groups)) {
      continue;
    }
    if (!mapping.OrgRole.Empty()) {
      user.OrgRoles[mapping.OrgId] = mapping.OrgRole;
    }
    if (!user.IsZephrinAdmin.value_or(false)) {
      user.IsZephrinAdmin = mapping.IsZephrinAdmin;
    }
  }
  // Without mappings everyone is admitted. With them a user needs a role or the administrator's
  // flag.
  user.IsDisabled = !mappings.empty() && user.OrgRoles.empty() && !user.IsZephrinAdmin.value_or(false);
}

}  // namespace

std::string DumpUser(const ExternalUserInfo& user) {
  return text::Format("{dn:%s login:%s email:%s name:%s groups:%v roles:%v admin:%v disabled:%v}", user.AuthId,
                      user.Login, user.Email, user.Name, user.Groups, user.OrgRoles, user.IsZephrinAdmin,
                      user.IsDisabled);
}

Result<> Server::Ping(const Context& ctx) const {
  // Without a bind function `DialHost` is content with the connection, which is closed to further
  // use as it goes out of scope here.
  return DialHosts(ctx, config, {}).Status();
}

Result<ExternalUserInfo> Server::Login(const Context& ctx, const models::LoginUserQuery& query) {
  // With a placeholder in the name and no password for the entry, the user's own bind serves for
  // searching as well.
  const bool isSingleBind = config.BindPassword.empty() && config.BindDN.contains(Placeholder);
  connection = TRY(DialHosts(ctx, config, [&](const Context& connecting, Connection& fresh) {
    // A healthy directory may need longer to check a user's password, which must not go to another host for that.
    return isSingleBind ? UserBind(ctx, fresh, SingleBindName(config.BindDN, query.Username), query.Password)
                        : Bind(connecting, fresh);
  }));

  std::vector<ExternalUserInfo> users = TRY(FindUsers(ctx, {&query.Username, 1}));
  // Possible after a single bind too: the password was right, but no search base holds the user.
  if (users.empty()) {
    return ErrUserNotInLDAP;
  }
  ExternalUserInfo& user = users.front();
  // Comes before the password is checked, so a user whom no mapping admits causes no second bind,
  // and `OnFound` is not called.
  if (user.IsDisabled) {
    logger.Error("User does not belong in any of the specified LDAP groups", "username", user.Login, "groups",
                 user.Groups);
    return ErrInvalidUsernameOrPassword;
  }
  if (!isSingleBind) {
    // Gets the login as the directory spells it, before the password is checked. An error from it
    // ends the login.
    if (query.OnFound) {
      TRY(query.OnFound(user.Login));
    }
    // From here on the connection is bound as the user and no longer as the searcher, so all
    // searches must be done by now.
    TRY(UserBind(ctx, *connection, user.AuthId, query.Password));
  }
  return std::move(user);
}

Result<std::vector<ExternalUserInfo>> Server::Users(const Context& ctx, std::span<const std::string> logins) {
  connection = TRY(
      DialHosts(ctx, config, [&](const Context& connecting, Connection& fresh) { return Bind(connecting, fresh); }));
  return FindUsers(ctx, logins);
}

Result<> Server::Bind(const Context& ctx, Connection& on) const {
  // `Connection::Bind` turns down an empty password, so this case needs a call of its own.
  if (config.BindPassword.empty()) {
    return on.UnauthenticatedBind(ctx, config.BindDN);
  }
  Result<> bound = on.Bind(ctx, config.BindDN, config.BindPassword);
  // Logged only if the connection still works, since a broken one says nothing about the password.
  if (!bound && !on.Failure()) {
    logger.Error("Cannot authenticate admin user in LDAP. Verify bind configuration", "error", bound.Err());
  }
  return WithoutReason(std::move(bound));
}

Result<> Server::UserBind(const Context& ctx, Connection& on, const std::string& dn, std::string_view password) const {
  Result<> bound = on.Bind(ctx, dn, password);
  if (!bound) {
    logger.Error(text::Format("Cannot bind user %s with LDAP", dn), "error", bound.Err());
  }
  return WithoutReason(std::move(bound));
}

Result<std::vector<ExternalUserInfo>> Server::FindUsers(const Context& ctx, std::span<const std::string> logins) {
  const std::vector<Entry> entries = TRY(SearchUsers(ctx, logins));
  std::vector<ExternalUserInfo> users;
  std::set<std::string> seen;
  for (const Entry& entry : entries) {
    ExternalUserInfo user = TRY(BuildZephrinUser(ctx, entry));
    // The first record of a login wins. If "ann" exists under two bases, the base that is listed
    // first decides which one is kept.
    if (seen.insert(user.Login).second) {
      users.push_back(std::move(user));
    }
  }
  if (!users.empty()) {
    logger.Debug("LDAP users found", "users", text::Join(users, " ", DumpUser));
  }
  return users;
}

Result<std::vector<Entry>> Server::SearchUsers(const Context& ctx, std::span<const std::string> logins) {
  std::vector<Entry> entries;
  // 501 logins make batches of 500 and 1, and each batch is searched for under every base. No
  // logins, no search.
  for (size_t first = 0; first < logins.size(); first += MaxLoginsInFilter) {
    const auto batch = logins.subspan(first, std::min(MaxLoginsInFilter, logins.size() - first));
    for (const std::string& base : config.SearchBaseDNs) {
      const ldapclient::SearchRequest request = GetSearchRequest(config, base, batch);
      logger.Debug("LDAP SearchRequest", "searchRequest", request.String());
      // An error under one base discards what the others gave.
      std::vector<Entry> found = TRY(connection->Search(ctx, request));
      std::ranges::move(found, std::back_inserter(entries));
    }
  }
  return entries;
}

Result<ExternalUserInfo> Server::BuildZephrinUser(const Context& ctx, const Entry& entry) {
  const AttributeMap& names = config.Attr;
  const std::string fullName = GetAttribute(names.Name, entry) + " " + GetAttribute(names.Surname, entry);
  ExternalUserInfo user{.AuthModule = std::string(models::AuthModuleLDAP),
                        .AuthId = entry.DN,
                        .Email = GetAttribute(names.Email, entry),
                        .Login = GetAttribute(names.Username, entry),
                        .Name = std::string(text::TrimSpace(fullName))};
  if (config.GroupSearchFilter.empty()) {
    user.Groups = GetArrayAttribute(names.MemberOf, entry);
  } else {
    user.Groups = TRY(RequestMemberOf(ctx, entry));
  }
  // Without the mapping nobody gets a role or is marked as disabled, so `Login` admits users
  // whatever their groups are.
  if (cfg.LDAPSkipOrgRoleSync) {
    logger.Debug("skipping organization role mapping.");
  } else {
    ApplyMappings(config.Groups, user);
  }
  return user;
}

Result<std::vector<std::string>> Server::RequestMemberOf(const Context& ctx, const Entry& entry) {
  const AttributeMap& names = config.Attr;
  // `GetSearchRequest` asks for both of these attributes, so that the value is at hand in the
  // entry here.
  const std::string& userAttribute =
      config.GroupSearchFilterUserAttribute.empty() ? names.Username : config.GroupSearchFilterUserAttribute;
  const std::string filter = FillFilter(config.GroupSearchFilter, GetAttribute(userAttribute, entry));
  // A group's own "memberOf" would name the groups above it.
  const std::string identifier = names.MemberOf.empty() || names.MemberOf == "memberOf" ? "dn" : names.MemberOf;

  std::vector<std::string> groups;
  // Without bases for groups those for users serve. A group that lies under two overlapping bases
  // is listed twice.
  for (const std::string& base : config.GroupSearchBaseDNs.empty() ? config.SearchBaseDNs : config.GroupSearchBaseDNs) {
    logger.Info("Searching for user's groups", "filter", filter);
    const ldapclient::SearchRequest request{.BaseDN = base, .Filter = filter, .Attributes = {identifier}};
    const std::vector<Entry> found = TRY(connection->Search(ctx, request));
    for (const Entry& group : found) {
      groups.push_back(GetAttribute(identifier, group));
    }
  }
  return groups;
}

}  // namespace lumeris::ldap
