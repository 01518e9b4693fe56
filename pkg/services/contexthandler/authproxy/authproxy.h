#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"
#include "base/tasks/once.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace ldap { class ConfigFile; }
namespace loginservice { class Service; }
namespace models { class ReqContext; struct ExternalUserInfo; }
namespace remotecache { class RemoteCache; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace user { struct SignedInUser; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::authproxy {

/// The payload of a failed step.
struct Error {
  /// The title of the error page.
  std::string Message;
  /// For the log, and outside production for the page.
  lumeris::Error DetailsError;

  std::string Text() const { return Message; }
  lumeris::Error Cause() const { return DetailsError; }
};

/// The payload when the cache can't remember the user.
struct CacheError {
  lumeris::Error Reason;

  std::string Text() const { return std::string(Reason.Text()); }
  const lumeris::Error& Cause() const { return Reason; }
};

/// What the remote cache keeps for each name. Without an id it tells of nobody.
struct CacheEntry {
  int64_t UserID = 0;
  std::string Attributes;  ///< The checksum of the other headers that led to the user.
  /// The spellings of the name that led to the user. With an entry for each, one could still match after another has
  /// changed the role. A new spelling is looked up: accounts from when letter case counted may differ in nothing else.
  std::vector<std::string> Spellings;
};
RECORD(CacheEntry);

enum class Cache : uint8_t { Use, Ignore };

/// Turns the headers of an authenticating proxy into a stored user, by what they say or, while LDAP is on, by what the
/// directory says of the user whom they name. The remote cache remembers that until a header changes, and for sync_ttl
/// at most: an entry is only written with a synchronisation. Safe to use from any thread.
class AuthProxy {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    remotecache::RemoteCache& RemoteCache;
    loginservice::Service& LoginService;
    sqlstore::Store& SQLStore;
    ldap::ConfigFile& LDAPConfig;
  };

  explicit AuthProxy(const Services& services) : services(services) {}

  bool IsEnabled() const;
  bool HasHeader(const models::ReqContext& c) const;

  /// Whether the whitelist admits that end of a connection, "host:port".
  Result<> IsAllowedIP(std::string_view remoteAddress) const;

  /// The id of the request's user, who is created or updated unless the cache knows him by the same headers. A cached
  /// one may be stale.
  Result<int64_t> Login(const models::ReqContext& c, Cache cache) const;

  /// Fails for a disabled user too.
  Result<user::SignedInUser> GetSignedInUser(const Context& ctx, int64_t userID, int64_t orgID) const;

  Result<> RemoveUserFromCache(const models::ReqContext& c) const;

 private:
  struct Attribute {
    std::string_view Name;
    std::string Value;
  };

  /// What a request says of its user: the name as it is written, and the checksum of the attributes.
  struct Claim {
    std::string Name;
    std::string Attributes;

    bool operator==(const Claim&) const = default;
  };

  std::string GetDecodedHeader(const models::ReqContext& c, std::string_view name) const;
  std::string MainValue(const models::ReqContext& c) const;
  std::vector<Attribute> Attributes(const models::ReqContext& c) const;
  std::string GetKey(const models::ReqContext& c) const;
  Claim ClaimOf(const models::ReqContext& c) const;

  /// 0 when the cache does not tell.
  int64_t GetUserViaCache(const models::ReqContext& c, const Claim& claim) const;
  Result<int64_t> Synchronise(const models::ReqContext& c, const Claim& claim) const;
  Result<user::User> UpdateUser(const models::ReqContext& c) const;
  Result<user::User> LoginViaLDAP(const models::ReqContext& c) const;
  Result<user::User> LoginViaHeader(const models::ReqContext& c) const;
  void Apply(const Attribute& attribute, models::ExternalUserInfo& user) const;
  Result<user::User> Upsert(const models::ReqContext& c, const models::ExternalUserInfo& user,
                            bool signupAllowed) const;
  Result<> Remember(const models::ReqContext& c, const CacheEntry& entry) const;

  struct Synchronisation {
    Claim Claimed;
    Result<int64_t> UserID;
  };

  const Services services;
  /// By cache key.
  mutable tasks::SingleFlight<Synchronisation> synchronisations;
  const log::Logger logger = log::New("auth.proxy");
};

}  // namespace lumeris::authproxy
