/*
 * Declares the class that puts the membership routes on a router and answers them. After
 * construction, `RegisterRoutes` is the one public way in; the private handlers prepare queries
 * and commands, and a few shared helpers carry them out. The services are merely declared forward,
 * so including this header doesn't pull in theirs.
 */
#pragma once

#include <vector>

#include "pkg/api/response/or_answer.h"
#include "pkg/models/org_user.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace dashboards { class DashboardService; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace sqlstore { class Store; }
namespace team { class Service; }
namespace user { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The members of the caller's current organisation and of any other.
class OrgMembersAPI {
 public:
  // Holds references and owns nothing: each object named here must outlive the API object.
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    accesscontrol::Service& AccessService;
    quota::Service& Quotas;
    dashboards::DashboardService& Dashboards;
    team::Service& Teams;
    user::Service& Users;
    sqlstore::Store& SQLStore;
  };

  // Copies the struct of references, so the argument may be a temporary, though the services
  // behind it may not.
  explicit OrgMembersAPI(const Services& services) : services(services) {}

  // The routes are bound to `this`, so the object must stay alive and in place for as long as they
  // are served.
  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  // The handlers count on the guards that RegisterRoutes puts before them; a direct call would
  // skip the permission check.
  response::Response GetOrgUsersForCurrentOrg(models::ReqContext& c) const;
  response::Response GetOrgUsersForCurrentOrgLookup(models::ReqContext& c) const;
  response::Response GetOrgUsers(models::ReqContext& c) const;
  response::Response SearchOrgUsersWithPaging(models::ReqContext& c) const;
  response::Response AddOrgUserToCurrentOrg(models::ReqContext& c) const;
  response::Response AddOrgUser(models::ReqContext& c) const;
  response::Response UpdateOrgUserForCurrentOrg(models::ReqContext& c) const;
  response::Response UpdateOrgUser(models::ReqContext& c) const;
  response::Response RemoveOrgUserForCurrentOrg(models::ReqContext& c) const;
  response::Response RemoveOrgUser(models::ReqContext& c) const;

  /// The members of the current organisation whom the request asks for and `reader` may read.
  response::OrAnswer<std::vector<models::OrgUserDTO>> MembersOfCurrentOrg(const models::ReqContext& c,
                                                                          const user::SignedInUser& reader) const;

  // Returns the bare error, so that each caller can word its own message. `query.User` must not be
  // null, as its OrgID is read for the metadata.
  Result<std::vector<models::OrgUserDTO>> ListMembers(const models::ReqContext& c,
                                                      const models::GetOrgUsersQuery& query) const;

  /// Drops the members who are hidden from the caller, and gives the others their avatars.
  void Prepare(const models::ReqContext& c, std::vector<models::OrgUserDTO>& members) const;

  // `OrgId` must be set by the caller, while `UserId` is filled in here from the login or email.
  response::Response Add(const models::ReqContext& c, models::AddOrgUserCommand command) const;
  response::Response ChangeRole(const models::ReqContext& c, const models::UpdateOrgUserCommand& command) const;
  response::Response Remove(const models::ReqContext& c, const models::RemoveOrgUserCommand& command) const;

  // Const and made of references, so the object can't be assigned to or switched to other services
  // later.
  const Services services;
};

}  // namespace lumeris::api
