/*
 * Starts threads that set themselves up before they run their body, and logs two kinds of failure:
 * a refused start, which is also thrown on, and an exception caught by a guard.
 */
#include "base/tasks/thread.h"

#include <pthread.h>

#include <system_error>

#include "base/errors/guard.h"
#include "base/logging/logger.h"
#include "base/logging/throttle.h"
#include "base/os/crash.h"
#include "base/os/signals.h"

namespace lumeris::tasks {

std::thread StartThread(const char* name, std::function<void()> body) {
  try {
    // Only the pointer `name` is captured, so the text must stay valid until the new thread has
    // read it.
    return std::thread([name, body = std::move(body)] {
      const os::CrashStack crashStack;
      os::LeaveSignalsToOthers();
      pthread_setname_np(pthread_self(), name);
      body();
    });
  } catch (const std::system_error& refusal) {
    // One throttle serves all callers, so a burst of refusals can't flood the log, while each
    // refusal is still thrown.
    static logging::Throttle throttle;
    if (throttle.Admits()) {
      logging::Default().Error("Cannot start a thread", "error", refusal.what());
    }
    throw;
  }
}

void LogIfCaught(std::string_view message, const Result<>& outcome) {
  // An ordinary error carries no `Caught` payload and is not logged here.
  if (const auto* caught = outcome.Ok() ? nullptr : outcome.Err().Payload<errors::Caught>()) {
    logging::Default().Error(message, "error", caught->Reason, "stack", caught->Stack);
  }
}

}  // namespace lumeris::tasks
