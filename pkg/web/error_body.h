#pragma once

#include <optional>
#include <string_view>

#include "base/errors/error.h"
#include "base/json/value.h"

namespace lumeris::web {

/// The JSON object of an error answer: "message", for which 404 and 500 have a default, and outside production the
/// error's text as "error".
json::Value ErrorBody(int status, std::string_view message, const std::optional<Error>& error);

}  // namespace lumeris::web
