#pragma once

#include <memory>

#include "pkg/services/user/user.h"

namespace lumeris::accesscontrol {
class Service;
}
namespace lumeris::dashboards {
class DashboardService;
}
namespace lumeris::featuremgmt {
class FeatureToggles;
}
namespace lumeris::org {
class Service;
}
namespace lumeris::preference {
class Service;
}
namespace lumeris::quota {
class Service;
}
namespace lumeris::remotecache {
class RemoteCache;
}
namespace lumeris::sqlstore {
class Store;
}
namespace lumeris::star {
class Service;
}
namespace lumeris::teamguardian {
class TeamGuardian;
}
namespace lumeris::userauth {
class Service;
}

namespace lumeris::user {

/// What the service is built from. All of it outlives the service.
struct Dependencies {
  sqlstore::Store& Store;
  remotecache::RemoteCache& RemoteCache;
  const featuremgmt::FeatureToggles& Features;

  // Those that keep something for each user.
  star::Service& Stars;
  org::Service& Orgs;
  dashboards::DashboardService& Dashboards;
  preference::Service& Preferences;
  teamguardian::TeamGuardian& TeamGuardian;
  userauth::Service& UserAuth;
  quota::Service& Quotas;
  accesscontrol::Service& AccessControl;
};

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies);

}  // namespace lumeris::user
