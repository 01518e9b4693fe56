/*
 * Lets callers make the service without seeing its class.
 */
#pragma once

#include <memory>

#include "pkg/services/plugindashboards/plugindashboards.h"

// clang-format off
namespace lumeris {
namespace dashboards { class PluginService; }
namespace plugins { class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::plugindashboards::service {

// The service keeps a reference to dashboards, which must therefore outlive it.
std::unique_ptr<Service> ProvideService(const plugins::Store& plugins, dashboards::PluginService& dashboards);

}  // namespace lumeris::plugindashboards::service
