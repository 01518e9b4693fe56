#pragma once

#include <optional>
#include <string>

#include "base/os/file.h"
#include "suite/linelog/line_writer.h"

/// What the administration tools tell the person who runs them, and their log files.
namespace lumeris::clilog {

/// Whether a tool has a person to talk to.
enum class Mode { Console, Background };

/// An entry is a line, or more when its text has line feeds. Entries for the file are lost until it is open, and that
/// is told on standard error. Safe to use from any thread once it is open.
class CliLogger {
 public:
  /// Appends to the file, which is made if need be; its folder must exist. In the background nothing reaches the
  /// console from now on.
  Result<> Open(const std::string& path, Mode wanted);

  /// Writes the last entry.
  void Close() const;

  /// On standard output, and as information in the file.
  template <class... Args>
  void Stdout(text::FormatFor<Args...> format, const Args&... args) const {
    Show(stdoutLogger, linelog::Level::Info, text::Format(format, args...));
  }

  /// On standard error, and as an error in the file.
  template <class... Args>
  void Stderr(text::FormatFor<Args...> format, const Args&... args) const {
    Show(stderrLogger, linelog::Level::Error, text::Format(format, args...));
  }

  /// Only in the file.
  template <class... Args>
  void PutInfoLog(text::FormatFor<Args...> format, const Args&... args) const {
    Put(linelog::Level::Info, text::Format(format, args...));
  }

  template <class... Args>
  void PutErrLog(text::FormatFor<Args...> format, const Args&... args) const {
    Put(linelog::Level::Error, text::Format(format, args...));
  }

  /// Any text, as it stands, in the file.
  void Put(linelog::Level level, std::string_view text) const;

 private:
  void Show(const linelog::LineWriter& console, linelog::Level level, std::string_view text) const;

  Mode mode = Mode::Console;
  linelog::StreamSink standardOutput{stdout};
  linelog::StreamSink standardError{stderr};
  const linelog::LineWriter stdoutLogger{standardOutput};
  const linelog::LineWriter stderrLogger{standardError};
  std::optional<os::File> file;
  std::optional<linelog::LineWriter> fileLogger;
};

}  // namespace lumeris::clilog
