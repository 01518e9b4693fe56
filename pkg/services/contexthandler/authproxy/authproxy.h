#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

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
namespace user { struct SignedInUser; }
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

enum class Cache : uint8_t { Use, Ignore };

/// Turns the headers of an authenticating proxy into a stored user, by what they say or, while LDAP is on, by what the
/// directory says of the user whom they name. The remote cache remembers whom a set of values led to. Safe to use from
/// any thread.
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

  /// The id of the request's user, who is created or updated unless the cache knows it. A cached one may be stale.
  Result<int64_t> Login(const models::ReqContext& c, Cache cache) const;

  /// Fails for a disabled user too.
  Result<user::SignedInUser> GetSignedInUser(int64_t userID, int64_t orgID) const;

  /// An entry that exists is not renewed, so that even a busy user is synchronised again in time.
  Result<> Remember(const models::ReqContext& c, int64_t userID) const;
  Result<> RemoveUserFromCache(const models::ReqContext& c) const;

 private:
  struct Attribute {
    std::string_view Name;
    std::string Value;
  };

  std::string GetDecodedHeader(const models::ReqContext& c, std::string_view name) const;
  std::string MainValue(const models::ReqContext& c) const;
  std::vector<Attribute> Attributes(const models::ReqContext& c) const;
  std::string GetKey(const models::ReqContext& c) const;

  /// 0 when the cache does not tell.
  int64_t GetUserViaCache(const models::ReqContext& c) const;
  Result<int64_t> LoginViaLDAP(const models::ReqContext& c) const;
  Result<int64_t> LoginViaHeader(const models::ReqContext& c) const;
  void Apply(const Attribute& attribute, models::ExternalUserInfo& user) const;
  Result<int64_t> Upsert(const models::ReqContext& c, const models::ExternalUserInfo& user, bool signupAllowed) const;

  const Services services;
  /// By cache key.
  mutable tasks::SingleFlight<int64_t> upserts;
  const log::Logger logger = log::New("auth.proxy");
};

}  // namespace lumeris::authproxy
