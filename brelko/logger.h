#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/sql/value.h"
#include "base/text/format.h"

namespace lumeris::io {
class Writer;
}

namespace lumeris::brelko {

enum class LogLevel { Debug, Info, Warning, Error, Off, Unknown };

/// Where the ORM reports the SQL that it sends and a few events of mapping, caching and schema synchronisation.
/// `Write` is called from any thread; the setters belong to configuration time.
class ILogger {
 public:
  virtual ~ILogger() = default;

  /// Gets every message, unformatted: filtering by level is the logger's own business.
  virtual void Write(LogLevel level, std::string_view format, std::span<const text::Arg> values) = 0;

  virtual LogLevel Level() const = 0;
  virtual void SetLevel(LogLevel level) = 0;

  /// Whether this logger wants SQL lines.
  virtual bool IsShowSQL() const = 0;
  virtual void ShowSQL(bool show = true) = 0;

  void Debugf(std::string_view format, const auto&... values) { formatted(LogLevel::Debug, format, {values...}); }
  void Infof(std::string_view format, const auto&... values) { formatted(LogLevel::Info, format, {values...}); }
  void Warnf(std::string_view format, const auto&... values) { formatted(LogLevel::Warning, format, {values...}); }
  void Errorf(std::string_view format, const auto&... values) { formatted(LogLevel::Error, format, {values...}); }

  /// The values one after the other, with a space between two of which neither is a text.
  void Debug(const auto&... values) { plain(LogLevel::Debug, {values...}); }
  void Info(const auto&... values) { plain(LogLevel::Info, {values...}); }
  void Warn(const auto&... values) { plain(LogLevel::Warning, {values...}); }
  void Error(const auto&... values) { plain(LogLevel::Error, {values...}); }

 private:
  void formatted(LogLevel level, std::string_view format, std::initializer_list<text::Arg> values) {
    Write(level, format, values);
  }
  void plain(LogLevel level, std::initializer_list<text::Arg> values);
};

/// Writes the line of one statement, with the values of its arguments; `took` when execution times are shown.
/// The caller has checked that SQL is to be logged.
void LogStatement(ILogger& logger, std::string_view sql, std::span<const sql::Value> args,
                  std::optional<Duration> took = std::nullopt);

class DiscardLogger final : public ILogger {
 public:
  void Write(LogLevel /*level*/, std::string_view /*format*/, std::span<const text::Arg> /*values*/) override {}
  LogLevel Level() const override { return LogLevel::Unknown; }
  void SetLevel(LogLevel /*level*/) override {}
  bool IsShowSQL() const override { return false; }
  void ShowSQL(bool /*show*/ = true) override {}
};

/// Writes whole lines such as "[brelko] [info]  2024/03/05 07:08:09.123456 message" to a stream.
class SimpleLogger final : public ILogger {
 public:
  /// What stands between the level and the message.
  enum Flags { Date = 1, ClockTime = 2, Microseconds = 4 };

  /// `out` outlives the logger.
  SimpleLogger(io::Writer& out, std::string prefix, int flags, LogLevel level)
      : out(out), prefix(std::move(prefix)), flags(flags), threshold(level) {}

  void Write(LogLevel level, std::string_view format, std::span<const text::Arg> values) override;
  LogLevel Level() const override { return threshold; }
  void SetLevel(LogLevel level) override { threshold = level; }
  bool IsShowSQL() const override { return showSQL; }
  void ShowSQL(bool show = true) override { showSQL = show; }

 private:
  std::mutex writing;
  io::Writer& out;
  std::string prefix;
  int flags;
  LogLevel threshold;
  bool showSQL = false;
};

/// The logger of a new engine: the standard output, from the info level up.
std::shared_ptr<ILogger> NewDefaultLogger();

}  // namespace lumeris::brelko
