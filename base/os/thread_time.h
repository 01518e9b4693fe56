#pragma once

#include "base/time/duration.h"

namespace lumeris::os {

/// The processor time that this thread has used since its start. Asking takes a microsecond or two.
Duration ThreadTime();

}  // namespace lumeris::os
