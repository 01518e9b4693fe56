#pragma once

#include "pkg/api/response/or_answer.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/serviceaccounts/models.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class PermissionsService; class Service; }
namespace routing { class RouteRegister; }
namespace serviceaccounts { class Service; class Store; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::serviceaccounts::api {

/// The routes under /api/serviceaccounts. Each works in the caller's current organisation.
class ServiceAccountsAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    accesscontrol::PermissionsService& Permissions;
    serviceaccounts::Service& Service;
    serviceaccounts::Store& Store;
  };

  explicit ServiceAccountsAPI(const Services& services) : services(services) {}

  void RegisterAPIEndpoints(routing::RouteRegister& routes) const;

 private:
  static constexpr std::string_view BadRequestData = "Bad request data";
  static constexpr std::string_view InternalServerError = "Internal server error";

  // api.cpp
  response::Response SearchOrgServiceAccountsWithPaging(models::ReqContext& c) const;
  response::Response CreateServiceAccount(models::ReqContext& c) const;
  response::Response RetrieveServiceAccount(models::ReqContext& c) const;
  response::Response UpdateServiceAccount(models::ReqContext& c) const;
  response::Response DeleteServiceAccount(models::ReqContext& c) const;

  response::Response GetAPIKeysMigrationStatus(models::ReqContext& c) const;
  response::Response HideApiKeysTab(models::ReqContext& c) const;
  response::Response MigrateApiKeysToServiceAccounts(models::ReqContext& c) const;
  response::Response ConvertToServiceAccount(models::ReqContext& c) const;
  response::Response RevertApiKey(models::ReqContext& c) const;

  static response::OrAnswer<int64_t> AccountID(const models::ReqContext& c);
  /// The one that the route names.
  response::OrAnswer<ServiceAccountProfileDTO> Account(const models::ReqContext& c) const;

  /// Gives a search entry or a profile its avatar and, if the request asks for that, what the caller may do with it.
  template <class Record>
  void Decorate(const models::ReqContext& c, Record& account) const;

  // tokens.cpp
  response::Response ListTokens(models::ReqContext& c) const;
  response::Response CreateToken(models::ReqContext& c) const;
  response::Response DeleteToken(models::ReqContext& c) const;

  /// A failure is logged, and counts as none.
  int64_t CountTokens(const models::ReqContext& c, int64_t serviceAccountID) const;

  const Services services;
  const log::Logger logger = log::New("serviceaccounts.api");
};

}  // namespace lumeris::serviceaccounts::api
