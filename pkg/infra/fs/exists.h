#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::fs {

/// Whether something is at the path. Fails when that can't be told, for want of permission for example.
Result<bool> Exists(std::string_view path);

}  // namespace lumeris::fs
