#pragma once

#include <memory>
#include <string>

#include "pkg/plugins/plugin.h"

// What the loader derives from a manifest and the place where it was found.

namespace lumeris::plugins::loader {

/// Reads a plugin.json, and fills in what it may leave out.
Result<JSONData> ReadManifest(const std::string& path);

/// `directory` is absolute.
std::shared_ptr<Plugin> MakePlugin(JSONData manifest, Class origin, std::string directory);

/// The page to which an app's entry in the navigation leads. Also gives its pages their slugs.
void SetDefaultNavigation(Plugin& app);

/// For a plug-in inside an app's folder, whose front end is served with the app's.
void JoinApp(Plugin& plugin, const Plugin& app);

}  // namespace lumeris::plugins::loader
