#include "pkg/cmd/tessaly-cli/logger/cli_logger.h"

#include <algorithm>

#include "base/os/console.h"
#include "base/os/paint.h"

namespace lumeris::cli::logger {

using logging::Level;

Result<> CLILogger::Log(log::Record record) {
  const Level level = log::LevelOf(record).value_or(Level::Info);
  if (level == Level::Debug && !debugMode) {
    return {};
  }
  std::string words;
  for (size_t i = 0; i + 1 < record.size(); i += 2) {
    const std::string key = text::Format("%v", record[i]);
    if (key == "msg") {
      words = text::Format("%v", record[i + 1]);
    } else if (!words.empty()) {
      words += text::Format("%v%v", record[i], record[i + 1]);
    }
  }
  switch (level) {
    case Level::Debug:
      os::Print("%s", os::Paint(os::Color::BrightBlue, words + "\n\n"));
      break;
    case Level::Info:
      os::Print("%s %s\n\n", os::Paint(os::Color::Green, "✔"), words);
      break;
    default:
      os::Print("%s\n\n", words);
  }
  return {};
}

}  // namespace lumeris::cli::logger
