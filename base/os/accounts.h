#pragma once

#include <string_view>

#include "base/os/staged_file.h"

namespace lumeris::os {

/// The owner that a file has under these names. Looks for the user first, and fails with the name that does not exist.
Result<Owner> LookupOwner(std::string_view user, std::string_view group);

}  // namespace lumeris::os
