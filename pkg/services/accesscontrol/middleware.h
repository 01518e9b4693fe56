#pragma once

#include <cstdint>
#include <functional>

#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"
#include "pkg/web/handler.h"

namespace lumeris::user {
class Service;
}

/// The guards of routes that need permissions. A denial is 403 with an id that the log shows too, or for a page a
/// redirect to the home page. With access control disabled a guard is its `fallback`. The services must outlive the
/// guards; their makers need not.
///
///   const accesscontrol::Middleware authorize(services.AccessControl);
///   teams.Get("/:teamId", authorize(RequireOrgAdmin, {ActionTeamsRead, TeamByURLParamScope}), Wrap(this,
///   &TeamAPI::Get));
namespace lumeris::accesscontrol {

/// Makes guards that evaluate in the caller's current organisation, with the route's parameters filled into the scopes.
/// They ask for a login only when the URL forces one on an anonymous visitor or the session is revoked; anybody else
/// who is not signed in is denied.
class Middleware {
 public:
  explicit Middleware(AccessControl& accessControl) : accessControl(accessControl) {}

  web::Handler operator()(web::Handler fallback, const Evaluator& evaluator) const;

 private:
  AccessControl& accessControl;
};

using OrgIDGetter = std::function<Result<int64_t>(const models::ReqContext&)>;

/// The route's parameter ":orgId"; `models::ErrOrganizationNotFound` unless that is a positive number.
Result<int64_t> UseOrgFromContextParams(const models::ReqContext& c);
Result<int64_t> UseGlobalOrg(const models::ReqContext& c);

/// Makes guards that evaluate in another organisation. The caller's permissions there stay in the request.
class AuthorizeInOrgMiddleware {
 public:
  AuthorizeInOrgMiddleware(AccessControl& accessControl, Service& service, user::Service& users)
      : accessControl(accessControl), service(service), users(users) {}

  web::Handler operator()(web::Handler fallback, OrgIDGetter targetOrg, const Evaluator& evaluator) const;

 private:
  AccessControl& accessControl;
  Service& service;
  user::Service& users;
};

/// The middleware of the global chain that gives the caller the permissions of the current organisation.
web::Handler LoadPermissionsMiddleware(Service& service);

}  // namespace lumeris::accesscontrol
