#include "base/os/signals.h"

#include <fcntl.h>
#include <poll.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>

#include "base/os/error.h"
#include "base/tasks/wait.h"

namespace lumeris::os {
namespace {

// A handler may do next to nothing, so it only passes the signal's number through this pipe.
int caught[2] = {-1, -1};

void PassOn(int signal) {
  const int interrupted = errno;
  const auto number = static_cast<unsigned char>(signal);
  std::ignore = write(caught[1], &number, 1);
  errno = interrupted;
}

}  // namespace

Result<> CatchSignals(std::initializer_list<int> signals) {
  if (caught[0] < 0 && pipe2(caught, O_CLOEXEC | O_NONBLOCK) < 0) {
    return LastError("pipe");
  }
  struct sigaction action{};
  action.sa_handler = PassOn;
  action.sa_flags = SA_RESTART;
  sigfillset(&action.sa_mask);  // Or a signal that comes at the same moment would overtake the first.
  sigset_t wanted;
  sigemptyset(&wanted);
  for (const int signal : signals) {
    sigaddset(&wanted, signal);
    if (sigaction(signal, &action, nullptr) < 0) {
      return LastError("sigaction");
    }
  }
  pthread_sigmask(SIG_UNBLOCK, &wanted, nullptr);
  return {};
}

Result<int> AwaitSignal(const Context& ctx) {
  unsigned char number = 0;
  while (read(caught[0], &number, 1) != 1) {
    TRY(tasks::WaitForDescriptor(ctx, caught[0], POLLIN));
  }
  return number;
}

void LeaveSignalsToOthers() {
  sigset_t signals;
  sigemptyset(&signals);
  for (const int signal : {SIGHUP, SIGINT, SIGTERM, SIGPIPE}) {
    sigaddset(&signals, signal);
  }
  pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

}  // namespace lumeris::os
