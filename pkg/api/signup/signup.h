#pragma once

#include "base/tasks/mutex.h"
#include "pkg/api/response/or_answer.h"

// clang-format off
namespace lumeris {
namespace api { class SignIn; }
namespace bus { class Bus; }
namespace db { class DB; }
namespace loginservice { class Service; }
namespace metrics { class Catalogue; }
namespace models { struct TempUserDTO; }
namespace org { class Service; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace tasks { class Clock; }
namespace tempuser { class Service; }
namespace user { class Service; struct CreateUserCommand; struct User; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// How people who have no account get one: by signing up, or by accepting an invitation. None of this needs a login,
/// so whoever gains a membership has proved it: with an invitation's code, or with the one that was mailed to the
/// invited address.
class SignUpAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const tasks::Clock& Clock;
    metrics::Catalogue& Metrics;
    bus::Bus& Bus;
    db::DB& DB;
    quota::Service& Quotas;
    user::Service& Users;
    org::Service& Orgs;
    tempuser::Service& TempUsers;
    loginservice::Service& Login;
    const api::SignIn& SignIn;
  };

  explicit SignUpAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  response::Response GetSignUpOptions(models::ReqContext& c) const;
  response::Response SignUp(models::ReqContext& c) const;
  response::Response SignUpStep2(models::ReqContext& c) const;
  response::Response GetInviteInfoByCode(models::ReqContext& c) const;
  response::Response CompleteInvite(models::ReqContext& c) const;

  /// Also ends the sign-up request of that code.
  response::OrAnswer<user::User> CreateUserWithinQuota(const models::ReqContext& c,
                                                       const user::CreateUserCommand& command,
                                                       const std::string& code) const;
  response::OrAnswer<> VerifyUserSignUpEmail(const Context& ctx, std::string_view email, const std::string& code) const;
  response::OrAnswer<> AnnounceNewUser(const Context& ctx, const user::User& user) const;

  /// Accepts what is pending for an address that the user has verified, and returns whether there was anything.
  response::OrAnswer<bool> ApplyPendingInvites(const Context& ctx, const user::User& user,
                                               const std::string& email) const;
  /// Inside a transaction.
  Result<> ApplyUserInvite(const Context& inside, const user::User& user, const models::TempUserDTO& invite) const;

  const Services services;
  /// Held from the last look at the quota until the account is there.
  mutable tasks::Mutex lastPlace;
};

}  // namespace lumeris::api
