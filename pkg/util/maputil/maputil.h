#pragma once

#include <string>
#include <string_view>

#include "base/errors/result.h"
#include "base/json/value.h"

namespace lumeris::maputil {

/// The text under `key` of an object: empty when there is no such member, an error when it is anything but a text.
Result<std::string> GetStringOptional(const json::Value& object, std::string_view key);

}  // namespace lumeris::maputil
