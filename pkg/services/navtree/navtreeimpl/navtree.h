/*
 * Gathers the services a navigation tree is built from and declares the function that turns them
 * into a Service, which the caller owns through the returned pointer.
 */
#pragma once

#include <memory>

#include "pkg/services/navtree/navtree.h"

// clang-format off
namespace lumeris {
namespace accesscontrol { class AccessControl; class Service; }
namespace apikey { class Service; }
namespace dashboards { class DashboardService; }
namespace featuremgmt { class FeatureToggles; }
namespace guardian { class Guardians; }
namespace kvstore { class KVStore; }
namespace plugins { class Store; }
namespace pluginsettings { class Service; }
namespace setting { struct Cfg; }
namespace star { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::navtree {

// Holds references only: it owns nothing, cannot be default-constructed or reassigned, and has to
// be filled with objects that are already alive.
struct Services {
  const setting::Cfg& Cfg;
  accesscontrol::AccessControl& AccessControl;
  const plugins::Store& Plugins;
  pluginsettings::Service& PluginSettings;
  star::Service& Stars;
  const featuremgmt::FeatureToggles& Features;
  dashboards::DashboardService& Dashboards;
  guardian::Guardians& Guardians;
  accesscontrol::Service& AccessService;
  kvstore::KVStore& KVStore;
  apikey::Service& APIKeys;
};

std::unique_ptr<Service> ProvideService(const Services& services);

}  // namespace lumeris::navtree
