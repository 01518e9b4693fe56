#include "base/os/crash.h"

#include <execinfo.h>
#include <unistd.h>

#include <atomic>
#include <csignal>
#include <cstring>
#include <string>
#include <tuple>

#include "base/text/strings.h"

namespace lumeris::os {
namespace {

constexpr int Crashes[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};

const std::string* crashing = nullptr;  // Never destroyed: the process may still crash while it ends.

void Write(std::string_view text) {
  std::ignore = write(STDERR_FILENO, text.data(), text.size());
}

/// The handler. It may neither allocate nor lock.
void Report(int signal, siginfo_t* cause, void*) {
  if (cause->si_code == SI_USER && getpid() == 1) {
    return;  // Without a handler, the first process of a container takes no notice of what others send.
  }
  // Nobody may read standard error any more, and the crash may have come while its thread held a lock of the loader.
  // The first process of a container ignores the default of SIGALRM, but not an instruction that traps.
  std::signal(SIGALRM, [](int) {
    std::signal(SIGILL, SIG_DFL);
    __builtin_trap();
  });
  alarm(5);
  static std::atomic_flag isReported;
  while (isReported.test_and_set()) {
    pause();  // The thread that crashed first ends the process.
  }

  Write(*crashing);
  Write(sigdescr_np(signal));
  Write("\n");
  std::array<void*, 64> stack{};
  const int count = backtrace(stack.data(), stack.size());
  constexpr int First = 2;  // This function and the system's call of it come before.
  for (int i = First + 1; i < count; ++i) {
    stack[i] = static_cast<char*>(stack[i]) - 1;  // It points behind a call, possibly into the next line.
  }
  backtrace_symbols_fd(stack.data() + First, count - First, STDERR_FILENO);

  alarm(1);  // The instruction may not fail again: another thread may have mapped its address meanwhile.
  // All of them: `raise` does nothing to the first process of a container, and `abort` then tries other signals.
  for (const int crash : Crashes) {
    std::signal(crash, SIG_DFL);
  }
  if (cause->si_code <= 0) {  // It was sent. Otherwise the instruction fails again, and the core dump has its address.
    raise(signal);
  }
}

}  // namespace

void ReportCrashes(std::string_view program) {
  crashing = new std::string(text::Concat(program, " has crashed: "));
  static const CrashStack stack;
  std::array<void*, 1> caller{};
  backtrace(caller.data(), caller.size());  // The first call loads a library, which the handler must not.

  struct sigaction action{};
  action.sa_sigaction = Report;
  action.sa_flags = SA_ONSTACK | SA_SIGINFO;
  sigemptyset(&action.sa_mask);
  for (const int crash : Crashes) {
    sigaddset(&action.sa_mask, crash);  // A crash of the handler itself ends the process at once.
  }
  for (const int crash : Crashes) {
    struct sigaction current{};
    sigaction(crash, nullptr, &current);
    if (current.sa_handler == SIG_DFL) {  // The sanitizers have better reports of their own.
      sigaction(crash, &action, nullptr);
    }
  }
}

CrashStack::CrashStack() {
  stack_t current{};
  sigaltstack(nullptr, &current);
  if ((current.ss_flags & SS_DISABLE) != 0) {
    const stack_t own{.ss_sp = memory.data(), .ss_flags = 0, .ss_size = memory.size()};
    sigaltstack(&own, nullptr);
  }
}

CrashStack::~CrashStack() {
  stack_t current{};
  sigaltstack(nullptr, &current);
  if (current.ss_sp == memory.data()) {
    const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    sigaltstack(&none, nullptr);
  }
}

}  // namespace lumeris::os
