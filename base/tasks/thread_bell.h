#pragma once

#include "base/os/bell.h"

namespace lumeris::tasks {

/// The bell with which the end of a context interrupts this thread's wait for descriptors.
Result<const os::Bell*> ThreadBell();

}  // namespace lumeris::tasks
