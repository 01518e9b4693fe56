/*
 * Declares the class behind the quota routes: RegisterRoutes is the one action open to others, and
 * it binds the private handlers, which share the helpers declared after them. Services are held by
 * reference, so forward declarations are enough here.
 */
#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// How much organisations and users may have, and how much they do. Without [quota] enabled every route answers 404.
class QuotaAPI {
 public:
  // Copying this struct copies references, so everything it names has to outlive the QuotaAPI and
  // the routes bound to it.
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    user::Service& Users;
    sqlstore::Store& Store;
  };

  explicit QuotaAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetCurrentOrgQuotas(models::ReqContext& c) const;
  response::Response GetOrgQuotas(models::ReqContext& c) const;
  response::Response UpdateOrgQuota(models::ReqContext& c) const;
  response::Response GetSignedInUserQuotas(models::ReqContext& c) const;
  response::Response GetUserQuotas(models::ReqContext& c) const;
  response::Response UpdateUserQuota(models::ReqContext& c) const;

  response::OrAnswer<> RequireQuotas() const;
  // Runs RequireQuotas itself, whereas QuotasOfUser expects its caller to have done so.
  response::Response QuotasOfOrg(const Context& ctx, int64_t orgID) const;
  response::Response QuotasOfUser(const Context& ctx, int64_t userID) const;

  const Services services;
};

}  // namespace lumeris::api
