#pragma once

namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::routing {
class RouteRegister;
}

namespace lumeris::api {

/// The core route table. It only names handlers: each area keeps its own in a file of its own, in a class over the
/// few services that it needs.
void RegisterRoutes(routing::RouteRegister& routes, const featuremgmt::FeatureToggles& features);

}  // namespace lumeris::api
