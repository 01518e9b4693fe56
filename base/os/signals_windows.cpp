#include <windows.h>

#include <atomic>
#include <csignal>

#include "base/os/signals.h"
#include "base/tasks/queue.h"

namespace lumeris::os {
namespace {

tasks::Queue<int>& Caught() {
  static auto* const caught = new tasks::Queue<int>(16);  // Never destroyed: the system may call until the very end.
  return *caught;
}

/// Called on a thread of the system's own. The process ends when this returns after a closed console.
BOOL WINAPI PassOn(DWORD event) {
  if (event != CTRL_LOGOFF_EVENT) {  // Services hear of everybody who signs off, and go on.
    Caught().Offer(event == CTRL_C_EVENT ? SIGINT : SIGTERM);
  }
  return TRUE;
}

}  // namespace

/// Console events stand for SIGINT and SIGTERM, which are always caught together.
Result<> CatchSignals(std::initializer_list<int>) {
  SetConsoleCtrlHandler(PassOn, TRUE);
  return {};
}

Result<int> AwaitSignal(const Context& ctx) {
  return Caught().Receive(ctx);
}

void LeaveSignalsToOthers() {}

}  // namespace lumeris::os
