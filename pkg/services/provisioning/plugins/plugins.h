#pragma once

#include <string_view>

#include "base/context/context.h"

// clang-format off
namespace lumeris {
namespace plugins { class Store; }
namespace pluginsettings { class Service; }
namespace sqlstore { class Store; }
}  // namespace lumeris
// clang-format on

namespace lumeris::provisioning::plugins {

struct Services {
  sqlstore::Store& Store;
  const lumeris::plugins::Store& Plugins;
  pluginsettings::Service& PluginSettings;
};

/// Writes what the files of a directory set for plug-ins, of which all must be installed. What the files no longer
/// mention stays.
Result<> Provision(const Context& ctx, std::string_view directory, const Services& services);

}  // namespace lumeris::provisioning::plugins
