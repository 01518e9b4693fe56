#pragma once

#include "base/errors/result.h"

namespace lumeris::process {

/// Whether the process runs as root, or as another user than the one who started it.
Result<bool> IsRunningWithElevatedPrivileges();

}  // namespace lumeris::process
