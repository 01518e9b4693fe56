#pragma once

#include "pkg/infra/diagnostics/profile.h"

namespace lumeris::diagnostics {

/// From now on and for good, counts every wait of base/tasks. Further calls do nothing.
void RecordBlocking();

/// How often and how long tasks have waited, and where, since `RecordBlocking`.
Profile ProfileBlocking();

}  // namespace lumeris::diagnostics
