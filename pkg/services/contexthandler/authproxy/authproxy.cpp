/*
 * Turns the name and attribute headers sent by an authenticating proxy into a stored user's id,
 * and that id into a signed-in user. Login first compares the request's claim with the remote
 * cache entry. Where they disagree, it runs one synchronisation per cache key, which upserts the
 * account from LDAP or from the headers and then rewrites the entry. Cache reads and writes derive
 * their key from the request's main header, so they meet at the same entry. Login doesn't refuse a
 * disabled user; GetSignedInUser does, and has to follow it.
 */
#include "pkg/services/contexthandler/authproxy/authproxy.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/fnv.h"
#include "base/http/server.h"
#include "base/mail/address.h"
#include "base/net/address.h"
#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/login/errors.h"
#include "pkg/login/external_role.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user.h"
#include "pkg/services/login/login.h"
#include "pkg/services/multildap/multildap.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/email.h"
#include "pkg/util/strings.h"

namespace lumeris::authproxy {

DESCRIBE(CacheEntry, FIELD(UserID), FIELD(Attributes), FIELD(Spellings));

namespace {

constexpr std::string_view CachePrefix = "auth-proxy-sync-ttl:";
constexpr std::string_view AuthenticationRequired = "proxy authentication required";

/// Somebody's devices may each write his name differently. With one spelling more, only the newest is remembered.
constexpr size_t MaxSpellings = 8;

// The message is the short title and the details keep the underlying cause, so callers can still
// test for that cause further up.
lumeris::Error NewError(std::string_view message, lumeris::Error details) {
  return errors::Of(Error{std::string(message), std::move(details)});
}

std::string HashCacheKey(std::string_view keyText) {
  return crypto::HexEncode(crypto::Fnv1a128(keyText));
}

/// A single address is a network of one.
Result<net::IPNet> CoerceProxyAddress(std::string_view entry) {
  std::string network(text::TrimSpace(entry));
  if (!network.contains('/')) {
    network += network.contains(':') ? "/128" : "/32";
  }
  return TRY_OR(net::ParseCIDR(network), errors::Format("could not parse the network: %w", error));
}

}  // namespace

bool AuthProxy::IsEnabled() const {
  return services.Cfg.AuthProxyEnabled;
}

bool AuthProxy::HasHeader(const models::ReqContext& c) const {
  return !MainValue(c).empty();
}

// An empty whitelist admits every address, before the remote address is even parsed.
Result<> AuthProxy::IsAllowedIP(std::string_view remoteAddress) const {
  const std::string_view whitelist = text::TrimSpace(services.Cfg.AuthProxyWhitelist);
  if (whitelist.empty()) {
    return {};
  }
  std::vector<net::IPNet> networks;
  // All entries are parsed before any is matched, so one malformed entry fails the check even for
  // an address that another entry would admit.
  for (const std::string_view entry : text::SplitViews(whitelist, ",")) {
    networks.push_back(TRY_OR(CoerceProxyAddress(entry), NewError("could not get the network", error)));
  }
  const net::HostPort remote = TRY_OR(net::SplitHostPort(remoteAddress), NewError("could not parse address", error));
  // A host that isn't an IP address gives no value here and ends in the refusal below.
  const std::optional<net::IP> address = net::ParseIP(remote.Host);
  if (address && std::ranges::any_of(networks, [&](const net::IPNet& network) { return network.Contains(*address); })) {
    return {};
  }
  return NewError(AuthenticationRequired,
                  errors::Format("request for user from %s is not from the authentication proxy", remote.Host));
}

Result<int64_t> AuthProxy::Login(const models::ReqContext& c, Cache cache) const {
  const Claim claim = ClaimOf(c);
  // Zero stands for "not known", so no real user may have that id. Cache::Ignore skips only this
  // shortcut: Synchronise still reads the entry, to keep its spellings.
  if (const int64_t id = cache == Cache::Use ? GetUserViaCache(c, claim) : 0; id != 0) {
    return id;
  }
  // A new user's browser sends many requests at once. If each created the user, all but one would be refused. Requests
  // with other headers wait, or the cache could tell of one request's headers while the account follows another's.
  for (;;) {
    // Callers with the same key share one run and its result, failures included. The claim travels
    // with the result because the run may have been started by a request with other headers.
    const Synchronisation done = TRY(synchronisations.Do(c.Ctx(), GetKey(c), [&]() -> Result<Synchronisation> {
      return Synchronisation{claim, Synchronise(c, claim)};
    }));
    // If a request with role Editor joined a run started for role Viewer, the claims differ, and
    // it goes round again until a run for its own claim answers.
    if (done.Claimed == claim) {
      return done.UserID;
    }
  }
}

Result<int64_t> AuthProxy::Synchronise(const models::ReqContext& c, const Claim& claim) const {
  // A failed read counts as an empty entry. Its empty checksum never equals a claim's, which is
  // always a hash, so the branch below is taken then too.
  CacheEntry entry = services.RemoteCache.Get<CacheEntry>(c.Ctx().Detached(), GetKey(c)).Or({});
  if (entry.Attributes != claim.Attributes) {
    // The entry of the former headers must not outlive them, whatever fails from here on.
    entry = {};
    // The blank entry matches no claim, so requests that come during the update synchronise as
    // well. If it can't be written, the account is left untouched.
    TRY(Remember(c, entry));
  }
  const user::User user = TRY(UpdateUser(c));
  // A disabled user's id is returned but not remembered here; the refusal comes from
  // GetSignedInUser.
  if (user.IsDisabled) {
    return user.ID;
  }
  // Erasing before appending keeps the spellings free of duplicates, with the newest last.
  std::erase(entry.Spellings, claim.Name);
  // Repeating one of eight spellings leaves seven after the erase, and they grow back to eight. A
  // ninth finds eight still there and starts a new list with itself alone. An entry blanked above
  // has id 0, so it also gets its id and checksum here.
  if (entry.UserID != user.ID || entry.Spellings.size() == MaxSpellings) {
    entry = {user.ID, claim.Attributes};
  }
  entry.Spellings.push_back(claim.Name);
  TRY(Remember(c, entry));
  return user.ID;
}

// LDAP, while enabled, replaces the headers as the source of the user. A name that the directory
// rejects is reported as missing authentication, other errors as a failed lookup.
Result<user::User> AuthProxy::UpdateUser(const models::ReqContext& c) const {
  if (services.LDAPConfig.IsEnabled()) {
    return TRY_OR(LoginViaLDAP(c), NewError(error.Is(ldap::ErrInvalidUsernameOrPassword) ? AuthenticationRequired
                                                                                         : "failed to get the user",
                                            error));
  }
  return TRY_OR(LoginViaHeader(c), NewError("failed to log in as user, specified in auth proxy header", error));
}

Result<user::SignedInUser> AuthProxy::GetSignedInUser(const Context& ctx, int64_t userID, int64_t orgID) const {
  user::SignedInUser user = TRY(services.SQLStore.GetSignedInUser(ctx, {.UserId = userID, .OrgId = orgID}));
  // The id may come from the cache, which doesn't notice when an account is disabled, so this is
  // tested on the stored user.
  if (user.IsDisabled) {
    return NewError(AuthenticationRequired, login::ErrUserDisabled);
  }
  return user;
}

Result<> AuthProxy::Remember(const models::ReqContext& c, const CacheEntry& entry) const {
  // The setting counts minutes: 60 gives an hour. Each write replaces the whole entry and starts
  // its lifetime anew.
  const Duration lifetime = SpanOf(services.Cfg.AuthProxySyncTTL, 1min);
  TRY_OR(services.RemoteCache.Set(c.Ctx().Detached(), GetKey(c), entry, lifetime), errors::Of(CacheError{error}));
  return {};
}

// Where letter case is ignored, this forgets all spellings of the name at once, as they share a
// key. The next Login then has to synchronise.
Result<> AuthProxy::RemoveUserFromCache(const models::ReqContext& c) const {
  const std::string key = GetKey(c);
  logger.Debug("Removing user from auth cache", "cacheKey", key);
  TRY(services.RemoteCache.Delete(c.Ctx(), key));
  logger.Debug("Successfully removed user from auth cache", "cacheKey", key);
  return {};
}

std::string AuthProxy::GetDecodedHeader(const models::ReqContext& c, std::string_view name) const {
  const std::string_view value = c.Req().Header.Get(name);
  // Quoted-printable lets a header carry text beyond ASCII: "=C3=A9" decodes to the UTF-8 bytes of
  // "é".
  return services.Cfg.AuthProxyHeadersEncoded ? util::DecodeQuotedPrintable(value) : std::string(value);
}

std::string AuthProxy::MainValue(const models::ReqContext& c) const {
  return GetDecodedHeader(c, services.Cfg.AuthProxyHeaderName);
}

std::vector<AuthProxy::Attribute> AuthProxy::Attributes(const models::ReqContext& c) const {
  std::vector<Attribute> attributes;
  // The fixed order keeps the checksum in ClaimOf the same for the same headers. The names are
  // literals, so the views stored in Attribute stay valid.
  for (const char* name : {"Name", "Email", "Login", "Groups", "Role"}) {
    const auto header = services.Cfg.AuthProxyHeaders.find(name);
    if (header == services.Cfg.AuthProxyHeaders.end()) {
      continue;
    }
    if (const std::string value = GetDecodedHeader(c, header->second); !value.empty()) {
      attributes.push_back({name, std::string(text::TrimSpace(value))});
    }
  }
  return attributes;
}

std::string AuthProxy::GetKey(const models::ReqContext& c) const {
  const std::string value = MainValue(c);
  const std::string_view name = text::TrimSpace(value);
  // With case-insensitive login "Anna" and "anna" share one key and so one entry, which tells them
  // apart by its spellings.
  return text::Concat(CachePrefix,
                      HashCacheKey(services.Cfg.CaseInsensitiveLogin ? sqlstore::LowerIdentity(name) : name));
}

// For Name "Anna" and Role "Editor" the hashed text ends in "\nName:4:Anna\nRole:6:Editor". The
// user's own name stays out of the checksum, since it is compared with the spellings instead.
AuthProxy::Claim AuthProxy::ClaimOf(const models::ReqContext& c) const {
  // Entries from when letter case counted must not match any more.
  std::string pieces = services.Cfg.CaseInsensitiveLogin ? "in any case" : "";
  for (const Attribute& attribute : Attributes(c)) {
    // With its name and length a value cannot pass for a piece of another.
    pieces += text::Format("\n%s:%d:%s", attribute.Name, attribute.Value.size(), attribute.Value);
  }
  return {std::string(text::TrimSpace(MainValue(c))), HashCacheKey(pieces)};
}

int64_t AuthProxy::GetUserViaCache(const models::ReqContext& c, const Claim& claim) const {
  const std::string key = GetKey(c);
  logger.Debug("Getting user ID via auth cache", "cacheKey", key);
  const Result<CacheEntry> entry = services.RemoteCache.Get<CacheEntry>(c.Ctx(), key);
  if (!entry.Ok()) {
    logger.Debug("Failed getting user ID via auth cache", "error", entry.Err());
    return 0;
  }
  // Both must match: the same attributes under a spelling not seen before still lead to a
  // synchronisation.
  if (entry->Attributes != claim.Attributes || std::ranges::count(entry->Spellings, claim.Name) == 0) {
    logger.Debug("The user's headers have changed since the last synchronisation", "id", entry->UserID);
    return 0;
  }
  logger.Debug("Successfully got user ID via auth cache", "id", entry->UserID);
  return entry->UserID;
}

Result<user::User> AuthProxy::LoginViaLDAP(const models::ReqContext& c) const {
  const http::DetachedScope ctx(c.Ctx());
  const auto config = TRY_OR(services.LDAPConfig.GetConfig(ctx), NewError("failed to get LDAP config", error));
  const multildap::MultiLDAP servers(services.Cfg, config);
  const multildap::FoundUser found = TRY(servers.User(ctx, MainValue(c)));
  // Whom no mapping admits can't sign in with a password either.
  if (found.User.IsDisabled) {
    // UpdateUser recognises this error and answers that authentication is required.
    return ldap::ErrInvalidUsernameOrPassword;
  }
  return Upsert(c, found.User, services.Cfg.LDAPAllowSignup);
}

Result<user::User> AuthProxy::LoginViaHeader(const models::ReqContext& c) const {
  const std::string value = MainValue(c);
  // AuthId keeps the main header's value even when a Login header replaces the login below.
  models::ExternalUserInfo user{.AuthModule = std::string(models::AuthModuleProxy), .AuthId = value, .Login = value};
  if (services.Cfg.AuthProxyHeaderProperty == "email") {
    user.Email = value;
  } else if (services.Cfg.AuthProxyHeaderProperty != "username") {
    // Reached only when the property is neither "email" nor "username". For "username", the value
    // also serves as email if it parses as an address: "anna" leaves the email empty.
    return errors::New("auth proxy header property invalid");
  } else if (const Result<mail::Mailbox> mailbox = mail::ParseAddress(value)) {
    user.Email = mailbox->Address;
  }
  // Applied last, so that explicit headers override what was derived from the main one.
  for (const Attribute& attribute : Attributes(c)) {
    Apply(attribute, user);
  }
  return Upsert(c, user, services.Cfg.AuthProxyAutoSignUp);
}

void AuthProxy::Apply(const Attribute& attribute, models::ExternalUserInfo& user) const {
  if (attribute.Name == "Name") {
    user.Name = attribute.Value;
  } else if (attribute.Name == "Email") {
    user.Email = attribute.Value;
  } else if (attribute.Name == "Login") {
    user.Login = attribute.Value;
  } else if (attribute.Name == "Groups") {
    // The remaining name is Role. A value that is no valid role is ignored and leaves OrgRoles as
    // it was.
    user.Groups = util::SplitString(attribute.Value);
  } else if (const roletype::RoleType role(attribute.Value); role.IsValid()) {
    user.OrgRoles = {{login::OrgOfExternalRole(services.Cfg, role, logger), role}};
  }
}

Result<user::User> AuthProxy::Upsert(const models::ReqContext& c, const models::ExternalUserInfo& user,
                                     bool signupAllowed) const {
  // The account is looked up by the final email and login, after any overriding headers. The
  // command only points to the request, which must outlive the call.
  const models::UpsertUserCommand command{.ReqContext = &c,
                                          .ExternalUser = user,
                                          .UserLookupParams = {.Email = user.Email, .Login = user.Login},
                                          .SignupAllowed = signupAllowed};
  return services.LoginService.UpsertUser(c.Ctx().Detached(), command);
}

}  // namespace lumeris::authproxy
