#pragma once

#include <cstdio>
#include <functional>
#include <mutex>

#include "base/io/io.h"
#include "base/logging/logger.h"

namespace lumeris::tasks {
class Clock;
}

/// The logs of the suite's small programs, which are lines for people: "2024/05/21 09:41:35 [INFO]  status ok".
namespace lumeris::linelog {

enum class Level { Info, Warn, Error, Fatal };

/// What a line of this level has before its text: "[INFO]  ". All are eight characters long.
std::string_view Tag(Level level);

/// Puts the local date and time before each text and hands the line to the sink in one piece, one line at a time. Safe
/// to use from any thread. What the sink refuses is lost.
class LineWriter {
 public:
  /// Sink and clock must outlive it.
  explicit LineWriter(io::Writer& sink);
  LineWriter(io::Writer& sink, const tasks::Clock& clock) : sink(sink), clock(clock) {}

  /// A line feed is added unless the text ends with one.
  void Write(std::string_view text) const;
  void Write(Level level, std::string_view text) const;

  template <class... Args>
  void Print(Level level, text::FormatFor<Args...> format, const Args&... args) const {
    Write(level, text::Format(format, args...));
  }

 private:
  void WriteLine(std::string_view tag, std::string_view text) const;

  io::Writer& sink;
  const tasks::Clock& clock;
  mutable std::mutex mutex;
};

/// Standard output or standard error as a sink.
class StreamSink final : public io::Writer {
 public:
  explicit StreamSink(std::FILE* stream) : stream(stream) {}

  Result<> Write(std::string_view data) override;

 private:
  std::FILE* const stream;
};

/// Passes lines on with their control characters in percent form. So whatever a browser has sent, it makes no second
/// line.
class OneLineSink final : public io::Writer {
 public:
  explicit OneLineSink(io::Writer& next) : next(next) {}

  Result<> Write(std::string_view line) override;

 private:
  io::Writer& next;
};

/// Takes the lines of code that several programs share, for each program to show in its own way. Called from any
/// thread.
using Report = std::function<void(Level level, std::string_view text)>;

/// Reports the warnings and errors of base/ as lines: "Connection lost peer=192.0.2.1".
class ReportLogger final : public logging::Logger {
 public:
  explicit ReportLogger(Report report) : report(std::move(report)) {}

  bool Enabled(logging::Level level) const override { return level >= logging::Level::Warn; }
  void Write(logging::Level level, std::string_view message, std::span<const text::Arg> pairs) const override;

 private:
  const Report report;
};

}  // namespace lumeris::linelog
