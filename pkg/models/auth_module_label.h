#pragma once

#include <string_view>

namespace lumeris::models {

/// What users are shown for the module of an external login: "GitHub" for "oauth_github". It may be empty.
std::string_view AuthModuleLabel(std::string_view authModule);

}  // namespace lumeris::models
