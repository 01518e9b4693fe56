#pragma once

#include <string>

#include "base/errors/result.h"

namespace lumeris::os {

/// The path of the program that this process runs.
Result<std::string> ExecutablePath();

}  // namespace lumeris::os
