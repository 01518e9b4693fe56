// The build compiles the engine's source behind this file, as C++.
#define DUK_COMPILING_DUKTAPE
#include <duk_config.h>

namespace lumeris::script {

/// Leaves the script that runs on this thread for good, if its time is over: no function of the engine returns then.
void AbortIfTimedOut();

}  // namespace lumeris::script

#undef DUK_USE_CALLSTACK_LIMIT
#define DUK_USE_CALLSTACK_LIMIT 64
#define DUK_USE_INTERRUPT_COUNTER
#define DUK_USE_EXEC_TIMEOUT_CHECK(udata) (lumeris::script::AbortIfTimedOut(), 0)

// A search through a long text is one step, and may compare for minutes.
#undef DUK_MEMCMP
#define DUK_MEMCMP(left, right, length) \
  (((length) < 64 ? (void)0 : lumeris::script::AbortIfTimedOut()), memcmp((left), (right), (length)))
