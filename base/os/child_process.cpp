/*
 * Starts a program with posix_spawnp and follows it through a pidfd, which becomes readable when
 * the process ends. Start creates the pipes, spawns the child and registers the pidfd and both
 * pipes with one epoll descriptor. Read tries the pipes in turn and sleeps on that descriptor when
 * both are empty. Wait and WasEndedBySignal look at the exit without collecting it, so they can be
 * repeated, and the id stays reserved for killing the group until the destructor runs.
 */
#include "base/os/child_process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/epoll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>

#include "base/os/error.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"

// Debian 12's header forgets to say that these are C functions.
extern "C" {
#include <sys/pidfd.h>
}

namespace lumeris::os {
namespace {

struct Pipe {
  static Result<Pipe> New() {
    std::array<int, 2> ends{};
    // Without O_CLOEXEC, another program started meanwhile could inherit the writing end, and the
    // reader would see no end of file while that program lives.
    if (pipe2(ends.data(), O_CLOEXEC) < 0) {
      return LastError("pipe");
    }
    Pipe pipe{Descriptor(ends[0]), Descriptor(ends[1])};
    // Only our end stops blocking, so Read can try both streams; the child's writes still block as
    // programs expect.
    fcntl(ends[0], F_SETFL, O_NONBLOCK);
    fcntl(ends[0], F_SETPIPE_SZ, 1 << 20);  // A talkative child must not stall while its reader is busy.
    return pipe;
  }

  Descriptor Ours;
  Descriptor Childs;
};

/// The texts as the system takes them.
std::vector<char*> Pointers(const std::vector<std::string>& texts) {
  // The pointers lead into `texts`, which must outlive them; the null at the end is how the system
  // finds the end of the list.
  std::vector<char*> pointers;
  for (const std::string& text : texts) {
    pointers.push_back(const_cast<char*>(text.c_str()));
  }
  pointers.push_back(nullptr);
  return pointers;
}

/// How the child differs from us: its standard streams, no other descriptor, a process group of its own, and all
/// signals as a new program expects them.
class Differences {
 public:
  Differences(int input, int output, int errors) {
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
    posix_spawn_file_actions_adddup2(&files, errors, STDERR_FILENO);
    // Has to follow the duplications, since it closes the descriptors they copy from.
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);

    posix_spawnattr_init(&attributes);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    // Zero makes the child the leader of a new group whose id is its own, which KillGroup relies
    // on.
    posix_spawnattr_setpgroup(&attributes, 0);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    // The empty set above unblocks all signals. The full one restores their default actions, since
    // a signal that we ignore would otherwise stay ignored in the new program.
    sigfillset(&signals);
    posix_spawnattr_setsigdefault(&attributes, &signals);
  }
  Differences(const Differences&) = delete;
  Differences& operator=(const Differences&) = delete;
  ~Differences() {
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
  }

  posix_spawn_file_actions_t files;
  posix_spawnattr_t attributes;
};

}  // namespace

Result<std::unique_ptr<ChildProcess>> ChildProcess::Start(const ChildCommand& command) {
  // Our copies of the writing ends close when Start returns, so that the streams can come to an
  // end. With merged errors nobody else holds this pipe's writing end, and Read soon finds it
  // finished.
  Pipe output = TRY(Pipe::New());
  Pipe errors = TRY(Pipe::New());
  const Differences differences(command.Input, output.Childs.Get(),
                                (command.MergeErrors ? output : errors).Childs.Get());
  const std::string& path = command.Arguments.at(0);
  pid_t id = 0;
  const int failure = posix_spawnp(&id, path.c_str(), &differences.files, &differences.attributes,
                                   Pointers(command.Arguments).data(), Pointers(command.Environment).data());
  if (failure != 0) {
    return errors::Of(SystemError{"start", path, failure});
  }

  Descriptor handle(pidfd_open(id, 0));
  if (!handle) {
    const Error reason = LastError("pidfd_open");
    // No ChildProcess exists yet whose destructor would do this.
    kill(id, SIGKILL);
    waitpid(id, nullptr, 0);
    return reason;
  }
  // The constructor is private, out of reach for make_unique. From here on, a failed return
  // destroys `child` and so kills the program.
  std::unique_ptr<ChildProcess> child(new ChildProcess(id, command.SparesDescendants, std::move(handle),
                                                       std::move(output.Ours), std::move(errors.Ours)));
  child->watched = Descriptor(epoll_create1(EPOLL_CLOEXEC));
  for (const int source : {child->handle.Get(), child->output.Get(), child->errors.Get()}) {
    // The event carries no data, because Read tries both streams whichever woke it.
    epoll_event event{.events = EPOLLIN, .data = {}};
    if (epoll_ctl(child->watched.Get(), EPOLL_CTL_ADD, source, &event) < 0) {
      return LastError("epoll");
    }
  }
  return child;
}

ChildProcess::~ChildProcess() {
  if (!sparesDescendants || !HasEnded()) {
    KillGroup();
  }
  siginfo_t ignored;
  // Collects the process, waiting for the end that the kill brings. This has to come after
  // KillGroup, as the id may be given away afterwards.
  waitid(P_PIDFD, static_cast<id_t>(handle.Get()), &ignored, WEXITED);
}

// Only the destructor collects the process. Until then nobody else can get its id, which is also that of the group.
void ChildProcess::KillGroup() const {
  kill(-id, SIGKILL);
}

Result<std::optional<ChildProcess::Output>> ChildProcess::Read(const Context& ctx) {
  while (true) {
    TRY(ctx.Check());
    const bool ended = HasEnded();  // Asked first, since it may write its last words meanwhile.
    for (int turn = 0; turn < 2; ++turn) {
      // Begins with the stream that did not deliver the last piece: after one from standard error,
      // standard output is tried first. Two fruitless turns leave the flag as it was.
      lastWereErrors = !lastWereErrors;
      Descriptor& source = lastWereErrors ? errors : output;
      std::string text(16 * 1024, '\0');
      const ssize_t count = source ? read(source.Get(), text.data(), text.size()) : 0;
      if (count > 0) {
        text.resize(static_cast<size_t>(count));
        return Output{.IsError = lastWereErrors, .Text = std::move(text)};
      }
      // Zero is the end of the stream, while a negative count leaves it open for the next round.
      // Closing it also removes it from epoll, which would otherwise keep reporting the hang-up
      // and never let Read sleep.
      if (count == 0) {
        source = Descriptor();
      }
    }
    // Does not insist on the end of both streams, since a descendant may still hold them open.
    if (ended) {
      return std::nullopt;
    }
    TRY(tasks::WaitForDescriptor(ctx, watched.Get(), POLLIN));
  }
}

bool ChildProcess::HasEnded() const {
  pollfd state{handle.Get(), POLLIN, 0};
  return poll(&state, 1, 0) > 0;
}

Result<int> ChildProcess::Wait(const Context& ctx) const {
  TRY(tasks::WaitForDescriptor(ctx, handle.Get(), POLLIN));
  siginfo_t end{};
  // WNOWAIT leaves the exit status in place for later calls and for the destructor.
  if (waitid(P_PIDFD, static_cast<id_t>(handle.Get()), &end, WEXITED | WNOWAIT) < 0) {
    return LastError("waitid");
  }
  // An exit with status 3 gives 3; an end by SIGKILL, number 9, gives 137.
  return end.si_code == CLD_EXITED ? end.si_status : 128 + end.si_status;
}

bool ChildProcess::WasEndedBySignal() const {
  siginfo_t end{};
  // While the process still runs, WNOHANG returns at once and `end` stays zeroed, which gives
  // false.
  waitid(P_PIDFD, static_cast<id_t>(handle.Get()), &end, WEXITED | WNOWAIT | WNOHANG);
  return end.si_code == CLD_KILLED || end.si_code == CLD_DUMPED;
}

void ChildProcess::Signal(int number) const {
  pidfd_send_signal(handle.Get(), number, nullptr, 0);
}

bool ChildProcess::Stop(Duration timeout) const {
  Signal(SIGTERM);
  const Result<short> ended = tasks::WaitForDescriptor({}, handle.Get(), POLLIN, tasks::DeadlineAfter(timeout));
  // SIGTERM went to the child alone, so the group is killed even if the child ended in time. The
  // answer comes from the wait before it.
  KillGroup();
  return ended.Ok() && *ended != 0;
}

}  // namespace lumeris::os
