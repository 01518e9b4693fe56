#pragma once

#include "base/os/file.h"

namespace lumeris::os {

/// A new file in the temporary folder, for reading and writing by this user alone. Its name begins with `prefix`. It
/// stays until somebody removes it.
Result<File> CreateScratchFile(std::string_view prefix);

}  // namespace lumeris::os
