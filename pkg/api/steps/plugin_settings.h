#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/context/context.h"
#include "pkg/services/pluginsettings/pluginsettings.h"

namespace lumeris::plugins {
class Store;
}

namespace lumeris::api {

/// By the plug-in's id.
using PluginSettingsByID = std::map<std::string, pluginsettings::InfoDTO, std::less<>>;

/// What holds in an organisation for every installed plug-in: its stored setting, or else what the plug-in asks for.
/// Settings of plug-ins that are no longer installed are among them.
Result<PluginSettingsByID> PluginSettings(const Context& ctx, const plugins::Store& plugins,
                                          pluginsettings::Service& settings, int64_t orgID);

}  // namespace lumeris::api
