#pragma once

// clang-format off
namespace lumeris {
namespace hooks { class HooksService; }
namespace loginservice { class Service; }
namespace metrics { class Catalogue; }
namespace models { class ReqContext; }
namespace quota { class Service; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace social { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

class SignIn;

/// Signing in through an OAuth provider. One route sends the browser there and receives it back; what joins the two
/// requests is in cookies, so they may reach different servers.
class OAuthLoginAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    metrics::Catalogue& Metrics;
    const hooks::HooksService& Hooks;
    quota::Service& Quotas;
    const social::Service& Social;
    loginservice::Service& Login;
    const api::SignIn& SignIn;
  };

  explicit OAuthLoginAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void OAuthLogin(models::ReqContext& c) const;

  const Services services;
};

}  // namespace lumeris::api
