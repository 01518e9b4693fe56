#pragma once

// The program's `operator new` and `operator delete` are defined here. They call malloc and free as the C++ library's
// own do, after one look at a switch. Builds with a sanitizer keep the sanitizer's, and have no heap profile.

#include "base/errors/result.h"
#include "pkg/infra/diagnostics/profile.h"

namespace lumeris::diagnostics {

inline constexpr errors::Named ErrNoHeapProfile{"a build with sanitizers has no heap profile"};

/// From now on and for good, notes about one allocation for every 512 KiB. Further calls do nothing.
void RecordAllocations();

/// Estimates of what was allocated since `RecordAllocations`, and of how much of that is still in use, by where.
Result<Profile> ProfileHeap();

}  // namespace lumeris::diagnostics
