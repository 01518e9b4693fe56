#pragma once

#include <string_view>

// clang-format off
namespace lumeris {
namespace featuremgmt { class FeatureToggles; }
namespace models { class ReqContext; }
namespace routing { class RouteRegister; }
namespace setting { struct Cfg; }
namespace social { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::api {

/// The pages that present the API. Their templates come with the front end.
class DocumentationAPI {
 public:
  struct Services {
    const setting::Cfg& Cfg;
    const featuremgmt::FeatureToggles& Features;
    const social::Service& Social;
  };

  explicit DocumentationAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  void Show(models::ReqContext& c, std::string_view page) const;

  const Services services;
};

}  // namespace lumeris::api
