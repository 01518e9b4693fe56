/*
 * Tests line reading on an anonymous file in the place of standard input, and hidden reading on a
 * pseudoterminal. For the latter, Asking forks a child that reads a secret while the test plays
 * the user at the other end. The tests wait for the echo to go before they type, then wait for the
 * child's end before they read its screen.
 */
#include "base/os/standard_input.h"

#include <pty.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <csignal>

#include "base/io/io.h"
#include "base/os/file.h"
#include "base/testkit/expect.h"

namespace lumeris::os {
namespace {

/// Puts another file in the place of standard input.
class Redirected {
 public:
  // Keeps a duplicate of the former standard input, which the destructor puts back.
  explicit Redirected(std::string_view content) : before(dup(STDIN_FILENO)) {
    File file = MUST(File::CreateAnonymous());
    MUST(file.Write(content));
    // Writing has moved the offset to the end, and descriptor 0 will share that offset.
    MUST(file.SeekTo(0));
    dup2(file.GetDescriptor(), STDIN_FILENO);
  }
  ~Redirected() { dup2(before.Get(), STDIN_FILENO); }

 private:
  const Descriptor before;
};

TEST(StandardInput, GivesLineByLine) {
  // Longer than the 4096 bytes of one read, so these lines must be pieced together.
  const std::string longest(5000, 'x');
  const Redirected input("first\r\n\n" + longest + "\n" + longest + "y\nlast");
  StandardInput lines;
  EXPECT_TRUE(StandardInput::IsPiped());
  EXPECT_EQ(MUST(lines.ReadLine(longest.size())), "first\r\n");
  EXPECT_EQ(MUST(lines.ReadLine(longest.size())), "\n");
  EXPECT_EQ(MUST(lines.ReadLine(longest.size())), longest + "\n");
  // The line has 5001 bytes, one too many. It stays buffered, and the next call gets it with a
  // higher limit.
  EXPECT_FAILS(lines.ReadLine(longest.size()), io::ErrTooLarge);
  EXPECT_EQ(MUST(lines.ReadLine(longest.size() + 1)), longest + "y\n");
  EXPECT_EQ(MUST(lines.ReadLine(longest.size())), "last");
  EXPECT_EQ(MUST(lines.ReadLine(longest.size())), "");
  // A file has no terminal settings, so it fails before anything is read.
  EXPECT_FAILS(lines.ReadHiddenLine(10), testing::HasSubstr("tcgetattr"));
}

/// A process that asks for a secret at a terminal of its own, says what it got, and waits to be read.
class Asking {
 public:
  Asking() {
    std::fflush(nullptr);  // Or the process may write it again.
    int ours = -1;
    // In the child, standard input, output and error are now the new terminal; the parent holds
    // the other end.
    id = forkpty(&ours, nullptr, nullptr, nullptr);
    if (id == 0) {
      StandardInput lines;
      std::ignore = write(STDOUT_FILENO, "?", 1);
      const std::string line = lines.ReadHiddenLine(100).Or("failed");
      std::ignore = write(STDOUT_FILENO, line.data(), line.size());
      // Ends the child without the test program's exit handlers. The status also tells that a
      // terminal does not count as piped.
      _exit(StandardInput::IsPiped() ? 1 : 0);
    }
    terminal = Descriptor(ours);
  }

  // Typed any earlier, the text would be echoed and spoil what the test expects on the screen.
  void AwaitSilence() const { EXPECT_SOON(ShowsWhatIsTyped(), false); }

  bool ShowsWhatIsTyped() const {
    termios settings{};
    tcgetattr(terminal.Get(), &settings);
    return (settings.c_lflag & ECHO) != 0;
  }

  void Type(std::string_view text) const { std::ignore = write(terminal.Get(), text.data(), text.size()); }

  int Wait() const {
    int status = 0;
    waitpid(id, &status, 0);
    return status;
  }

  /// All that the process has written. The kernel may hand it over in parts.
  std::string Screen() const {
    std::string text;
    std::array<char, 100> part{};
    ssize_t count = 0;
    // Once the child has closed its side, Linux reports an error rather than 0; either ends the
    // loop.
    while ((count = read(terminal.Get(), part.data(), part.size())) > 0) {
      text.append(part.data(), static_cast<size_t>(count));
    }
    return text;
  }

 private:
  pid_t id = 0;
  Descriptor terminal;
};

TEST(StandardInput, HidesASecret) {
  const Asking process;
  process.AwaitSilence();
  process.Type("secret\n");
  EXPECT_EQ(process.Wait(), 0);
  // The terminal writes a line feed as "\r\n". With the echo on, "secret" would appear twice.
  EXPECT_EQ(process.Screen(), "?secret\r\n") << "once, written by the process";
  EXPECT_TRUE(process.ShowsWhatIsTyped());
}

TEST(StandardInput, InterruptionBringsTheEchoBack) {
  const Asking process;
  process.AwaitSilence();
  // Byte 3 is Ctrl-C, which the terminal turns into SIGINT in the midst of the line.
  process.Type("sec\x03");
  const int status = process.Wait();
  EXPECT_TRUE(WIFSIGNALED(status));
  EXPECT_EQ(WTERMSIG(status), SIGINT);
  EXPECT_TRUE(process.ShowsWhatIsTyped());
}

}  // namespace
}  // namespace lumeris::os
