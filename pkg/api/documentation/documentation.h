#pragma once

namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::routing {
class RouteRegister;
}

namespace lumeris::api {

/// The pages that present the API. Their templates come with the front end.
class DocumentationAPI {
 public:
  struct Services {
    const featuremgmt::FeatureToggles& Features;
  };

  explicit DocumentationAPI(const Services& services) : services(services) {}

  void RegisterRoutes(routing::RouteRegister& routes) const;

 private:
  const Services services;
};

}  // namespace lumeris::api
