#pragma once

#include <memory>

#include "pkg/services/user/user.h"

namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::remotecache {
class RemoteCache;
}
namespace lumeris::sqlstore {
class Store;
}

namespace lumeris::user {

/// What the service is built from. All of it outlives the service.
struct Dependencies {
  sqlstore::Store& Store;
  remotecache::RemoteCache& RemoteCache;
  const featuremgmt::FeatureToggles& Features;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::user
