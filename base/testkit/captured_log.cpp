#include "base/testkit/captured_log.h"

#include <array>

namespace lumeris::testkit {

void CapturedLog::Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const {
  constexpr std::array names{"debug", "info", "warn", "error"};
  std::string line = text::Format("%s %s", names.at(static_cast<size_t>(level)), message);
  for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
    text::AppendFormatted(line, " %v=%v", pairs.subspan(i, 2));
  }
  const std::lock_guard lock(mutex);
  lines.push_back(std::move(line));
}

std::vector<std::string> CapturedLog::Lines() const {
  const std::lock_guard lock(mutex);
  return lines;
}

}  // namespace lumeris::testkit
