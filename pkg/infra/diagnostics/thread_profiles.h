#pragma once

// Profiles that interrupt threads with SIGPROF to have them note their own stacks. The first one taken installs the
// handler. One of each kind is taken at a time; another that is asked for meanwhile fails with `ErrBusy`.

#include "base/context/context.h"
#include "pkg/infra/diagnostics/profile.h"

namespace lumeris::diagnostics {

inline constexpr errors::Named ErrBusy{"a profile of this kind is being taken already"};

/// Where the process spends processor time, its own and the kernel's, during the next `length`.
Result<Profile> ProfileCPU(const Context& ctx, Duration length);

/// Where each thread is now, whether it runs or waits.
Result<Profile> ProfileThreads(const Context& ctx);

}  // namespace lumeris::diagnostics
