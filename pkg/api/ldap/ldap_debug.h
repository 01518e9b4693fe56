#pragma once

#include "pkg/api/response/or_answer.h"
#include "pkg/api/response/response.h"
#include "pkg/infra/log/log.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace ldap { class ConfigFile; class Groups; }
namespace loginservice { class AuthInfoService; class Service; }
namespace models { class UserTokenService; struct ExternalUserInfo; }
namespace multildap { class MultiLDAP; }
namespace org { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace user { class Service; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// What administrators do with the LDAP set-up while the server runs: reload it, see which servers answer and what
/// the mappings make of a user, and bring a user in line with the directory.
class LDAPDebugAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    ldap::ConfigFile& LDAPConfig;
    const ldap::Groups& LDAPGroups;
    user::Service& Users;
    org::Service& Orgs;
    loginservice::Service& Login;
    loginservice::AuthInfoService& AuthInfo;
    models::UserTokenService& AuthTokens;
  };

  explicit LDAPDebugAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response ReloadLDAPCfg(models::ReqContext& c) const;
  response::Response GetLDAPStatus(models::ReqContext& c) const;
  response::Response GetUserFromLDAP(models::ReqContext& c) const;
  response::Response PostSyncUserWithLDAP(models::ReqContext& c) const;

  response::OrAnswer<> RequireLDAP() const;
  response::OrAnswer<multildap::MultiLDAP> Servers(const Context& ctx, std::string_view messageOfFailure) const;
  /// The user of a server that admits the account's login, if signing in as that user leads to the account: two
  /// directories can have the same login for two people.
  Result<std::optional<models::ExternalUserInfo>> FindAdmitted(const Context& ctx, const multildap::MultiLDAP& servers,
                                                               const user::User& account) const;
  response::Response DisableDepartedUser(const Context& ctx, const user::User& user, const Error& cause) const;
  response::OrAnswer<> EndSessions(const Context& ctx, int64_t userID) const;

  const Services services;
  const log::Logger logger = log::New("LDAP.debug");
};

}  // namespace lumeris::api
