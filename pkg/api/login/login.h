#pragma once

#include "pkg/api/response/response.h"

// clang-format off
namespace lumeris {
namespace dtos { struct FrontendSettings; }
namespace hooks { class HooksService; }
namespace login { class Authenticator; }
namespace loginservice { class AuthInfoService; }
namespace metrics { class Catalogue; }
namespace models { struct LoginInfo; class UserTokenService; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; class Provider; }
namespace social { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

class IndexPage;
class SignIn;

/// The providers that one may sign in with, as `FrontendSettings::OAuth` has them.
json::Value OAuthProviders(const social::Service& social);

/// The login page, signing in with a password, and signing out.
class LoginAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const setting::Provider& Settings;
    metrics::Catalogue& Metrics;
    const hooks::HooksService& Hooks;
    quota::Service& Quotas;
    const login::Authenticator& Authenticator;
    const api::SignIn& SignIn;
    models::UserTokenService& AuthTokens;
    loginservice::AuthInfoService& AuthInfo;
    const social::Service& Social;
    const api::IndexPage& IndexPage;
  };

  explicit LoginAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void LoginView(models::ReqContext& c) const;
  response::Response LoginPost(models::ReqContext& c) const;
  void Logout(models::ReqContext& c) const;

  void AddLoginSettings(dtos::FrontendSettings& settings) const;
  bool TryOAuthAutoLogin(const models::ReqContext& c) const;
  void RedirectSignedInUser(models::ReqContext& c) const;

  /// Notes in `attempt`, for the hooks, what it learns on the way.
  response::NormalResponse LoginWithPassword(models::ReqContext& c, const std::string& password,
                                             models::LoginInfo& attempt) const;

  /// Ends the login cookie's session, also when the caller was recognised by something else, such as a proxy's header.
  Result<> RevokeSession(const models::ReqContext& c) const;

  bool IsSAMLEnabled() const;
  bool NeedsSAMLSingleLogout(const models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
