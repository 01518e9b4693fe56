#include "plugin-sdk/backend/log/log.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <utility>
#include <vector>

#include "base/logging/forms.h"
#include "base/tasks/clock.h"
#include "base/time/time.h"

namespace lumeris::backend::log {
namespace {

Level Numbered(logging::Level level) {
  return static_cast<Level>(std::to_underlying(Level::Debug) + std::to_underlying(level));
}

/// A value that JSON cannot hold, such as NaN, must not cost the record: it then goes with all its values as texts.
std::string JSONLine(std::span<const text::Arg> record) {
  if (Result<std::string> line = logging::FormatJSON(record)) {
    return std::move(*line);
  }
  std::vector<std::string> texts;
  for (const text::Arg& value : record) {
    texts.push_back(logging::TextOf(value));
  }
  return logging::FormatJSON(std::vector<text::Arg>(texts.begin(), texts.end())).Or("");
}

class StructuredLogger final : public Logger {
 public:
  explicit StructuredLogger(Level level)
      : lowest(level >= Level::Trace && level <= Level::Error ? std::max(level, Level::Debug) : Level::NoLevel) {}

  Level Lowest() const { return lowest; }

  bool Enabled(logging::Level level) const override { return lowest != Level::NoLevel && Numbered(level) >= lowest; }

  void Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const override {
    const Time now = tasks::Clock::System().Now();
    const std::string_view levelName = String(level);
    // These three come last, so that no pair of the same name takes their place.
    std::vector<text::Arg> record(pairs.begin(), pairs.end());
    record.resize(pairs.size() + pairs.size() % 2);
    record.insert(record.end(), {"timestamp", now, "level", levelName, "msg", message});
    const std::string line = JSONLine(record);
    std::fwrite(line.data(), 1, line.size(), stderr);
  }

 private:
  const Level lowest;
};

std::atomic<const Logger*> chosen = nullptr;

}  // namespace

std::unique_ptr<Logger> NewWithLevel(Level level) {
  return std::make_unique<StructuredLogger>(level);
}

std::unique_ptr<Logger> New() {
  return NewWithLevel(Level::Debug);
}

Level LevelOf(const Logger& logger) {
  const auto* structured = dynamic_cast<const StructuredLogger*>(&logger);
  return structured != nullptr ? structured->Lowest() : Level::NoLevel;
}

const Logger& DefaultLogger() {
  // Never destroyed: tasks may still log while the process ends.
  static const Logger* const initial = New().release();
  const Logger* logger = chosen.load();
  return logger != nullptr ? *logger : *initial;
}

void SetDefaultLogger(const Logger& logger) {
  chosen = &logger;
}

}  // namespace lumeris::backend::log
