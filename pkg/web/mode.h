#pragma once

#include <string_view>

namespace lumeris::web {

/// In development, templates are compiled again for every request. Outside production, JSON is indented.
enum class Mode { Development, Production, Other };

/// Sets the mode of the whole process from the name of the settings' app mode. Until then it is development.
void SetMode(std::string_view appMode);
Mode CurrentMode();

}  // namespace lumeris::web
