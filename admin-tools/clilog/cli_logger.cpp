/*
 * Turns each message into an entry that ends in a line feed and writes it to the log file, or to
 * standard error while no file is open. Messages for the user go through `Show`, which in console
 * mode writes them there first and then hands them to the same `Put`.
 */
#include "admin-tools/clilog/cli_logger.h"

#include <fcntl.h>

#include "base/text/strings.h"

namespace lumeris::clilog {
namespace {

/// An entry ends with a line feed of its own, also after one in its text.
std::string Line(std::string_view text) {
  return text::Concat(text, "\n");
}

}  // namespace

Result<> CliLogger::Open(const std::string& path, Mode wanted) {
  file = TRY(os::File::Open(path, O_WRONLY | O_CREAT | O_APPEND, 0644));
  fileLogger.emplace(*file);
  // A failed open returns before this, so the mode stays as it was.
  mode = wanted;
  PutInfoLog("TZRM61000-I Logger successfully initialized");
  return {};
}

void CliLogger::Close() const {
  PutInfoLog("TZRM61001-I Logger will terminate");
}

void CliLogger::Put(linelog::Level level, std::string_view text) const {
  if (fileLogger) {
    fileLogger->Write(level, Line(text));
  } else {
    stderrLogger.Write(
        Line(text::Concat("TZRM61002-E An internal error occurred, logger is not initialized. msg:", text)));
  }
}

void CliLogger::Show(const linelog::LineWriter& console, linelog::Level level, std::string_view text) const {
  if (mode == Mode::Console) {
    console.Write(Line(text));
  }
  Put(level, text);
}

}  // namespace lumeris::clilog
