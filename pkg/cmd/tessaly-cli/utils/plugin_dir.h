#pragma once

#include <string>

namespace lumeris::cli::utils {

/// Where plug-ins are, unless somebody says otherwise: in the tree in which this program was built, or else where the
/// product is installed.
std::string GetZephrinPluginDir();

}  // namespace lumeris::cli::utils
