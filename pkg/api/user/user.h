#pragma once

#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; }
namespace loginservice { class AuthInfoService; }
namespace models { struct UpdateUserCommand; }
namespace org { class Service; }
namespace routing { class RouteRegister; }
namespace searchusers { class OSSService; }
namespace setting { struct Cfg; }
namespace team { class Service; }
namespace user { class Service; struct HelpFlags1; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

class IndexPage;

/// What users do with their own accounts, and the same by id for those who may see or change other users.
class UserAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    accesscontrol::AccessControl& AccessControl;
    user::Service& Users;
    org::Service& Orgs;
    team::Service& Teams;
    loginservice::AuthInfoService& AuthInfo;
    searchusers::OSSService& UserSearch;
    const api::IndexPage& IndexPage;
  };

  explicit UserAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetSignedInUser(models::ReqContext& c) const;
  response::Response GetUserByID(models::ReqContext& c) const;
  response::Response GetUserByLoginOrEmail(models::ReqContext& c) const;
  response::Response UpdateSignedInUser(models::ReqContext& c) const;
  response::Response UpdateUser(models::ReqContext& c) const;
  response::Response GetSignedInUserOrgList(models::ReqContext& c) const;
  response::Response GetUserOrgList(models::ReqContext& c) const;
  response::Response GetSignedInUserTeamList(models::ReqContext& c) const;
  response::Response GetUserTeams(models::ReqContext& c) const;
  response::Response UserSetUsingOrg(models::ReqContext& c) const;
  response::Response UpdateUserActiveOrg(models::ReqContext& c) const;
  response::Response ChangeUserPassword(models::ReqContext& c) const;
  response::Response SetHelpFlag(models::ReqContext& c) const;
  response::Response ClearHelpFlags(models::ReqContext& c) const;

  /// Leaves the answer to the next handler when the user can't work in that organisation.
  response::Response ChangeActiveOrgAndRedirectToHome(models::ReqContext& c) const;

  response::Response UserProfile(const models::ReqContext& c, int64_t userID) const;
  response::Response HandleUpdateUser(const Context& ctx, const models::UpdateUserCommand& command) const;
  response::Response OrgList(const Context& ctx, int64_t userID) const;
  response::Response TeamList(const models::ReqContext& c, int64_t userID) const;
  response::Response UseOrg(const Context& ctx, int64_t userID, int64_t orgID) const;
  response::Response StoreHelpFlags(const models::ReqContext& c, user::HelpFlags1 flags) const;

  response::OrAnswer<> RefuseExternalUser(const Context& ctx, int64_t userID) const;

  /// The auth proxy finds a user by one property at each request, so users can't change that one themselves.
  response::OrAnswer<> CheckAuthProxyProperty(const models::ReqContext& c,
                                              const models::UpdateUserCommand& command) const;

  /// A token doesn't open an account to which its user has given another address than the token's, so who came with one
  /// can't do that.
  static response::OrAnswer<> CheckTokenEmail(const models::ReqContext& c, const models::UpdateUserCommand& command);

  /// Whether the user is a member. A failure counts as "no".
  bool ValidateUsingOrg(const Context& ctx, int64_t userID, int64_t orgID) const;

  const Services services;
};

}  // namespace lumeris::api
