#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace notifications { class Service; }
namespace org { class Service; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace tempuser { class Service; }
namespace user { class Service; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

struct AddInviteForm;

/// How administrators invite people into their current organisation. Who has an account becomes a member at once; all
/// others get a code, with which `SignUpAPI` lets them in.
class OrgInvitesAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    quota::Service& Quotas;
    user::Service& Users;
    org::Service& Orgs;
    tempuser::Service& TempUsers;
    notifications::Service& Notifications;
  };

  explicit OrgInvitesAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetPendingOrgInvites(models::ReqContext& c) const;
  response::Response AddOrgInvite(models::ReqContext& c) const;
  response::Response RevokeInvite(models::ReqContext& c) const;

  response::Response InviteExistingUserToOrg(const models::ReqContext& c, const user::User& user,
                                             const AddInviteForm& form) const;
  response::Response InviteNewUser(const models::ReqContext& c, const AddInviteForm& form) const;

  const Services services;
};

}  // namespace lumeris::api
