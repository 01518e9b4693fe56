/*
 * Reads standard input in blocks of up to 4096 bytes and hands it out by lines; what lies beyond a
 * line stays in `buffered` for the next call. ReadHiddenLine puts a ReadLine between
 * Silence::Begin and Silence::End, which switch the echo and divert the ending signals. What they
 * restore is static, because a signal handler is given no object.
 */
#include "base/os/standard_input.h"

#include <sys/stat.h>
#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <csignal>

#include "base/io/io.h"
#include "base/os/error.h"
#include "base/tasks/wait.h"

namespace lumeris::os {
namespace {

/// Keeps the terminal from showing what is typed. There is one at a time, for there is one terminal.
class Silence {
 public:
  static Result<> Begin() {
    if (tcgetattr(STDIN_FILENO, &before) < 0) {
      return LastError("tcgetattr");
    }
    // The handlers stand before the echo goes, so a signal in between cannot leave the terminal
    // silent.
    for (size_t i = 0; i < Endings.size(); i++) {
      sigaction(Endings[i], nullptr, &handlers[i]);
      // A signal that the process ignores, as under nohup, stays ignored.
      if (handlers[i].sa_handler != SIG_IGN) {
        struct sigaction action{};
        action.sa_handler = EndBySignal;
        sigaction(Endings[i], &action, nullptr);
      }
    }
    termios silent = before;
    silent.c_lflag &= ~static_cast<tcflag_t>(ECHO);
    if (tcsetattr(STDIN_FILENO, TCSANOW, &silent) < 0) {
      // Taken before End, whose calls may change errno.
      const Error reason = LastError("tcsetattr");
      End();
      return reason;
    }
    return {};
  }

  static void End() {
    tcsetattr(STDIN_FILENO, TCSANOW, &before);
    for (size_t i = 0; i < Endings.size(); i++) {
      sigaction(Endings[i], &handlers[i], nullptr);
    }
  }

 private:
  /// Only calls what a signal handler may call.
  static void EndBySignal(int number) {
    // End puts the former handler back first, so the raised signal reaches that one and not this
    // function again.
    End();
    raise(number);
  }

  static constexpr std::array Endings = {SIGINT, SIGTERM, SIGQUIT, SIGHUP};
  static inline termios before;
  static inline std::array<struct sigaction, Endings.size()> handlers;
};

Result<std::string> ReadSome() {
  std::string text(4096, '\0');
  ssize_t count = -1;
  tasks::AboutToWait();
  while ((count = read(STDIN_FILENO, text.data(), text.size())) < 0) {
    if (errno != EINTR) {
      return LastError("read", "standard input");
    }
  }
  text.resize(static_cast<size_t>(count));
  return text;
}

}  // namespace

bool StandardInput::IsPiped() {
  struct stat info{};
  return fstat(STDIN_FILENO, &info) == 0 && !S_ISCHR(info.st_mode);
}

Result<std::string> StandardInput::ReadLine(size_t limit) {
  size_t end = 0;
  // The search goes on where the new block starts. At most `limit` bytes without a line feed call
  // for more; one byte beyond proves the line too long.
  while ((end = buffered.find('\n', end)) == std::string::npos && buffered.size() <= limit) {
    const std::string more = TRY(ReadSome());
    if (more.empty()) {
      break;
    }
    end = buffered.size();
    buffered += more;
  }
  const size_t length = std::min(end, buffered.size());
  // Nothing is erased here, so the same line can be read again with a higher limit.
  if (length > limit) {
    return io::ErrTooLarge;
  }
  std::string line = buffered.substr(0, length + 1);
  buffered.erase(0, length + 1);
  return line;
}

Result<std::string> StandardInput::ReadHiddenLine(size_t limit) {
  TRY(Silence::Begin());
  // No TRY here: the echo must come back also when reading fails.
  Result<std::string> line = ReadLine(limit);
  Silence::End();
  return line;
}

}  // namespace lumeris::os
