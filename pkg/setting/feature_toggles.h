#pragma once

#include <map>
#include <string>

#include "base/ini/ini.h"

namespace lumeris::setting {

using ToggleValues = std::map<std::string, bool, std::less<>>;

/// Reads [feature_toggles]: the names in its key "enable" are on, and every other key sets the toggle of its name.
/// Fails on a value that is not strictly a boolean; "yes" and "on" are not.
Result<ToggleValues> ReadFeatureTogglesFromInitFile(const ini::Section& section);

}  // namespace lumeris::setting
