#include "base/testkit/process.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <csignal>

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/tasks/wait.h"
#include "base/text/path.h"

namespace lumeris::testkit {
namespace {

constexpr Duration Patience = 2min;

std::vector<std::string> WithEnvironment(const Command& command) {
  std::vector<std::string> words{"/usr/bin/env"};
  if (!command.Directory.empty()) {
    words.push_back("--chdir=" + command.Directory);
  }
  for (const auto& [name, value] : command.Environment) {
    words.push_back(name + "=" + value);
  }
  words.insert(words.end(), command.Arguments.begin(), command.Arguments.end());
  return words;
}

/// In the child, where only system calls are safe.
[[noreturn]] void Become(char* const* arguments, int input, int output) {
  prctl(PR_SET_PDEATHSIG, SIGKILL);
  sigset_t none;
  sigemptyset(&none);
  sigprocmask(SIG_SETMASK, &none, nullptr);
  dup2(input, STDIN_FILENO);
  dup2(output, STDOUT_FILENO);
  dup2(output, STDERR_FILENO);
  execv(arguments[0], arguments);
  _exit(127);
}

}  // namespace

Process::Process(const Command& command) {
  os::File input = MUST(os::File::CreateAnonymous());
  MUST(input.Write(command.Input));
  MUST(input.SeekTo(0));

  std::array<int, 2> ends{};
  if (pipe2(ends.data(), O_CLOEXEC) < 0) {
    errors::Fail(os::LastError("pipe"));
  }
  pipe = os::Descriptor(ends[0]);
  const os::Descriptor childEnd(ends[1]);
  fcntl(pipe.Get(), F_SETPIPE_SZ, 1 << 20);  // A talkative server must not stall while the test does something else.

  std::vector<std::string> words = WithEnvironment(command);
  std::vector<char*> arguments;
  for (std::string& word : words) {
    arguments.push_back(word.data());
  }
  arguments.push_back(nullptr);

  id = fork();
  if (id == 0) {
    Become(arguments.data(), input.GetDescriptor(), childEnd.Get());
  }
  if (id < 0) {
    errors::Fail(os::LastError("fork"));
  }
}

Process::~Process() {
  if (id > 0) {
    Signal(SIGKILL);
    waitpid(id, nullptr, 0);
  }
}

void Process::Signal(int number) const {
  if (id > 0) {
    kill(id, number);
  }
}

bool Process::ReadMore() {
  if (MUST(tasks::WaitForDescriptor({}, pipe.Get(), POLLIN, tasks::DeadlineAfter(Patience))) == 0) {
    errors::Fail("the program hangs; its output so far:\n%s", output);
  }
  std::array<char, 16 * 1024> chunk;
  const ssize_t count = read(pipe.Get(), chunk.data(), chunk.size());
  output.append(chunk.data(), std::max<ssize_t>(count, 0));
  return count > 0;
}

std::string Process::AwaitOutput(std::string_view text) {
  while (output.find(text, searchFrom) == std::string::npos) {
    if (!ReadMore()) {
      errors::Fail("the program ended without writing %q; its output:\n%s", text, output);
    }
  }
  searchFrom = output.find(text, searchFrom) + text.size();
  return output;
}

Outcome Process::Wait() {
  while (ReadMore()) {
  }
  int status = 0;
  if (id <= 0 || waitpid(std::exchange(id, 0), &status, 0) < 0) {
    errors::Fail("the program was already waited for");
  }
  return {WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status), output};
}

Outcome Run(const Command& command) {
  return Process(command).Wait();
}

std::string BuiltProgram(std::string_view name) {
  return std::string(path::Dir(MUST(os::RealPath("/proc/self/exe")))) + "/" + std::string(name);
}

}  // namespace lumeris::testkit
