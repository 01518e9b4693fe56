/*
 * Takes stacks by interrupting threads with SIGPROF; the handler posts them to a mailbox that the
 * profiling thread empties by polling. For processor time a timer sends the signal as the process
 * uses it, and equal stacks are summed; for the thread profile each listed thread is signalled
 * once and its answer awaited. Open must come before any signal is sent: it takes the mailbox's
 * reader lock, installs the handler and clears out old stacks. The lock is held until the profile
 * is done.
 */
#include "pkg/infra/diagnostics/thread_profiles.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <ctime>
#include <map>
#include <mutex>
#include <set>

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::diagnostics {
namespace {

constexpr Duration SamplingPeriod = 10ms;
// Short enough that the slots do not run out: 64 busy cores use 6.4 s of processor time in 100 ms,
// which makes at most 640 signals for 1024 slots.
constexpr Duration CollectionPeriod = 100ms;
constexpr Duration ThreadTimeout = 2s;

struct Interruption {
  pid_t Thread;
  int64_t Periods;
  CallStack Stack;
};

/// Carries stacks out of the signal handler, which may neither lock nor allocate. It is all zeros until it is used, and
/// so takes no memory.
class Mailbox {
 public:
  static constexpr size_t Capacity = 1024;

  /// Drops the stack when there is no room.
  void Post(const void* handlerReturn, int64_t periods) {
    // The counter spreads handlers over the slots and wraps round, so post 1025 comes back to the
    // first slot. If that is not Free yet, the exchange fails and the stack is dropped, since a
    // handler cannot wait.
    Slot& slot = slots[posted++ % Capacity];
    if (State expected = State::Free; !slot.state.compare_exchange_strong(expected, State::Filling)) {
      return;
    }
    slot.thread = gettid();
    slot.periods = periods;
    slot.stack.Capture(handlerReturn);
    // Stored last, so that Collect never reads a half-filled slot; it passes over Filling ones and
    // leaves them for the next time.
    slot.state = State::Full;
  }

  std::vector<Interruption> Collect() {
    std::vector<Interruption> collected;
    for (Slot& slot : slots) {
      if (slot.state == State::Full) {
        collected.push_back({slot.thread, slot.periods, InterruptedStack(slot.stack)});
        slot.state = State::Free;
      }
    }
    return collected;
  }

  /// Held by the one who collects.
  std::mutex Reader;

 private:
  enum class State { Free, Filling, Full };

  struct Slot {
    std::atomic<State> state = State::Free;
    pid_t thread = 0;
    int64_t periods = 0;
    CapturedStack stack;
  };

  // A handler returns into a trampoline. Behind that comes the interrupted instruction itself, not a return address.
  static CallStack InterruptedStack(const CapturedStack& captured) {
    if (captured.Addresses().size() < 2) {
      return {};
    }
    CallStack stack = ToCallStack(captured.Addresses().subspan(1));
    ++stack.front();
    return stack;
  }

  std::array<Slot, Capacity> slots{};
  std::atomic<size_t> posted = 0;
};

constinit Mailbox timerMail;
constinit Mailbox threadMail;

void OnSignal(int, siginfo_t* signal, void*) {
  // The interrupted code may be about to read errno, so it must find its own value again.
  const int interrupted = errno;
  if (signal->si_code == SI_TIMER) {
    // Periods that end while the signal is pending bring no signal of their own.
    timerMail.Post(__builtin_return_address(0), 1 + signal->si_overrun);
  } else {
    threadMail.Post(__builtin_return_address(0), 1);
  }
  errno = interrupted;
}

/// Makes the caller the mailbox's only reader. The handler stays: without it, a late signal would end the process.
Result<std::unique_lock<std::mutex>> Open(Mailbox& mailbox) {
  std::unique_lock reader(mailbox.Reader, std::try_to_lock);
  if (!reader) {
    return ErrBusy;
  }
  // A trial capture, thrown away, so that any first-use work is done here and not inside the
  // handler.
  CapturedStack().Capture(nullptr);
  struct sigaction action{};
  action.sa_sigaction = OnSignal;
  action.sa_flags = SA_SIGINFO | SA_RESTART;
  if (sigaction(SIGPROF, &action, nullptr) < 0) {
    return os::LastError("sigaction");
  }
  // Late signals of an earlier profile may have left stacks behind.
  mailbox.Collect();
  return reader;
}

/// Sends the signal each time that the process has used a period of processor time.
class ProcessorTimer {
 public:
  ProcessorTimer() = default;
  ProcessorTimer(const ProcessorTimer&) = delete;
  ~ProcessorTimer() {
    if (timer) {
      timer_delete(*timer);
    }
  }

  Result<> Start() {
    sigevent event{};
    event.sigev_notify = SIGEV_SIGNAL;
    event.sigev_signo = SIGPROF;
    timer_t created{};
    // This clock stands still while the process idles and adds up its threads: two busy ones bring
    // a signal about every 5 ms.
    if (timer_create(CLOCK_PROCESS_CPUTIME_ID, &event, &created) < 0) {
      return os::LastError("timer_create");
    }
    // Kept before the timer is armed, so the destructor deletes it even if timer_settime fails.
    timer = created;
    const itimerspec schedule{.it_interval = {0, SamplingPeriod.count()}, .it_value = {0, SamplingPeriod.count()}};
    return timer_settime(created, 0, &schedule, nullptr) < 0 ? os::LastError("timer_settime") : Result<>();
  }

 private:
  std::optional<timer_t> timer;
};

Result<std::vector<pid_t>> ListThreads() {
  const std::vector<os::FileInfo> entries = TRY(os::ReadDirectory("/proc/self/task"));
  std::vector<pid_t> threads;
  for (const os::FileInfo& entry : entries) {
    const int64_t id = TRY(text::ParseInt(entry.Name));
    threads.push_back(static_cast<pid_t>(id));
  }
  return threads;
}

std::string ThreadLabel(pid_t thread) {
  const std::string name = os::ReadFile(text::Format("/proc/self/task/%d/comm", thread)).Or("");
  return text::Format("%d %s", thread, text::TrimSpace(name));
}

Result<> AddThreads(const Context& ctx, std::set<pid_t> awaited, Profile& profile) {
  for (const pid_t thread : awaited) {
    tgkill(getpid(), thread, SIGPROF);
  }
  for (const Instant deadline = tasks::DeadlineAfter(ThreadTimeout);
       !awaited.empty() && tasks::Clock::System().Monotonic() < deadline;) {
    TRY(tasks::Sleep(ctx, 1ms));
    for (Interruption& answer : threadMail.Collect()) {
      // An answer from a thread that is not awaited, such as a late one from an earlier batch, is
      // ignored.
      if (awaited.erase(answer.Thread) > 0) {
        profile.Samples.push_back({std::move(answer.Stack), {1}, ThreadLabel(answer.Thread)});
      }
    }
    // Signal 0 is not delivered and only tests whether the thread exists, so threads that have
    // ended are neither waited for nor reported.
    std::erase_if(awaited, [](pid_t thread) { return tgkill(getpid(), thread, 0) < 0; });
  }
  for (const pid_t thread : awaited) {
    profile.Comments.push_back(text::Format("Thread %s did not answer.", ThreadLabel(thread)));
  }
  return {};
}

}  // namespace

Result<Profile> ProfileCPU(const Context& ctx, Duration length) {
  // Declared before the timer and so destroyed after it: the timer is gone before another profile
  // can take the mailbox.
  const auto reader = TRY(Open(timerMail));
  ProcessorTimer timer;
  TRY(timer.Start());

  tasks::Clock& clock = tasks::Clock::System();
  const Instant start = clock.Monotonic();
  std::map<CallStack, int64_t> periods;
  do {
    // The last sleep is cut to what is left: a length of 250 ms is slept as about 100, 100 and 50.
    TRY(tasks::Sleep(ctx, std::min(CollectionPeriod, length - clock.Since(start))));
    for (const Interruption& sample : timerMail.Collect()) {
      periods[sample.Stack] += sample.Periods;
    }
  } while (clock.Since(start) < length);

  Profile profile{.Quantities = {{"samples", "count"}, {"cpu", "nanoseconds"}},
                  .PeriodQuantity = {"cpu", "nanoseconds"},
                  .Period = SamplingPeriod.count(),
                  .Length = clock.Since(start),
                  .Comments = {"Processor time of all threads; the kernel's is charged to the call that caused it."}};
  for (const auto& [stack, count] : periods) {
    profile.Samples.push_back({stack, {count, count * SamplingPeriod.count()}});
  }
  return profile;
}

Result<Profile> ProfileThreads(const Context& ctx) {
  const auto reader = TRY(Open(threadMail));
  const std::vector<pid_t> threads = TRY(ListThreads());
  Profile profile{.Quantities = {{"threads", "count"}},
                  .Comments = {"All threads, running or waiting. Idle connections and timers have none."}};
  // A batch is no larger than the mailbox, so that its threads can each find a slot: 2500 threads
  // go as 1024, 1024 and 452.
  for (size_t done = 0; done < threads.size(); done += Mailbox::Capacity) {
    const auto batch = std::span(threads).subspan(done, std::min(Mailbox::Capacity, threads.size() - done));
    TRY(AddThreads(ctx, {batch.begin(), batch.end()}, profile));
  }
  return profile;
}

}  // namespace lumeris::diagnostics
