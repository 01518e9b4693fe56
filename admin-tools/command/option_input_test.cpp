/*
 * Checks the questions at a real pseudo-terminal, since piped input would take another path. A
 * child process asks, and the parent collects what appears on the screen.
 */
#include "admin-tools/command/option_input.h"

#include <pty.h>
#include <sys/wait.h>
#include <unistd.h>
#include <utmp.h>

#include "base/os/console.h"
#include "base/testkit/expect.h"

namespace lumeris::command {
namespace {

/// The screen of a process that runs `ask` at a terminal of its own, where all was typed before it began.
std::string ScreenOf(std::string_view typed, void (*ask)()) {
  int descriptor = -1;
  int itsEnd = -1;
  openpty(&descriptor, &itsEnd, nullptr, nullptr, nullptr);
  const os::Descriptor terminal(descriptor);
  std::ignore = write(descriptor, typed.data(), typed.size());
  const int id = fork();
  if (id == 0) {
    // Makes the terminal the child's standard input, output and error, so `IsPiped` sees no pipe.
    login_tty(itsEnd);
    ask();
    // Leaves without running the exit handlers that were copied from the test process.
    _exit(0);
  }
  // While the parent held this end open, the read below would not finish after the child's end.
  close(itsEnd);
  std::string screen;
  std::string piece(1000, '\0');
  for (ssize_t count = 0; (count = read(descriptor, piece.data(), piece.size())) > 0;) {
    screen.append(piece, 0, static_cast<size_t>(count));
  }
  waitpid(id, nullptr, 0);
  return screen;
}

TEST(OptionInput, AsksAtTheTerminal) {
  // "\x04" is Ctrl-D: at the start of a line it ends the input, which is an error, while the blank
  // line before it is a valid empty answer.
  const std::string screen = ScreenOf("ann\nsecret\n\n\x04", [] {
    os::StandardInput input;
    const auto ask = [&input](std::string_view name, Echo echo) {
      const Result<std::string> answer = ReadStringOptionFromStdIn(input, name, name, echo);
      os::Print("[%s]\n", answer ? *answer : std::string(answer.Err().Text()));
    };
    ask("Username", Echo::On);
    ask("Password", Echo::Off);
    ask("Nothing", Echo::On);
    ask("End", Echo::On);
  });
  EXPECT_TRUE(
      screen.ends_with("Username:[ann]\r\nPassword:\r\n[secret]\r\nNothing:[]\r\nEnd:[TZRM61007-E Input End is "
                       "invalid]\r\n"))
      << screen;
}

}  // namespace
}  // namespace lumeris::command
