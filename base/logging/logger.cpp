/*
 * Holds the process-wide logger as an atomic pointer, with a fallback that prints warnings and
 * errors to standard error while none is set.
 */
#include "base/logging/logger.h"

#include <array>
#include <atomic>
#include <cstdio>

namespace lumeris::logging {
namespace {

class StandardErrorLogger final : public Logger {
 public:
  bool Enabled(Level level) const override { return level >= Level::Warn; }

  void Write(Level, std::string_view message, std::span<const text::Arg> pairs) const override {
    std::string line(message);
    for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
      text::AppendFormatted(line, " %v=%v", pairs.subspan(i, 2));
    }
    line += '\n';
    // One call for the whole line keeps lines from several threads apart. Its result is ignored,
    // as logging must not fail its caller.
    std::fwrite(line.data(), 1, line.size(), stderr);
  }
};

std::atomic<const Logger*> chosen = nullptr;

}  // namespace

std::string_view String(Level level) {
  constexpr std::array<std::string_view, 4> Names = {"debug", "info", "warn", "error"};
  return Names[static_cast<size_t>(level)];
}

const Logger& Default() {
  // Never destroyed: tasks may still log while the process ends.
  static const Logger* const fallback = new StandardErrorLogger;
  const Logger* logger = chosen.load();
  return logger != nullptr ? *logger : *fallback;
}

// References that Default gave out earlier still lead to the previous logger.
void SetDefault(const Logger& logger) {
  chosen = &logger;
}

}  // namespace lumeris::logging
