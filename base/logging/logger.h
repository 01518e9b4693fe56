#pragma once

#include <initializer_list>
#include <span>
#include <string_view>

#include "base/text/format.h"

namespace lumeris::logging {

enum class Level : uint8_t { Debug, Info, Warn, Error };

/// "debug", "info", "warn" or "error".
std::string_view String(Level level);

/// What everything below the programs writes to; each program decides where the records go.
///
///   logger.Warn("Connection lost", "peer", address, "error", error);
///
/// After the message come keys and values in turn. Logging never fails its caller, and is safe from any thread.
class Logger {
 public:
  virtual ~Logger() = default;

  virtual bool Enabled(Level level) const = 0;
  virtual void Write(Level level, std::string_view message, std::span<const text::Arg> pairs) const = 0;

  template <class... Pairs>
  void Log(Level level, std::string_view message, const Pairs&... pairs) const {
    static_assert(sizeof...(pairs) % 2 == 0, "every key needs a value");
    if (Enabled(level)) {
      const std::initializer_list<text::Arg> list{text::Arg(pairs)...};
      Write(level, message, list);
    }
  }

  template <class... Pairs>
  void Debug(std::string_view message, const Pairs&... pairs) const {
    Log(Level::Debug, message, pairs...);
  }

  template <class... Pairs>
  void Info(std::string_view message, const Pairs&... pairs) const {
    Log(Level::Info, message, pairs...);
  }

  template <class... Pairs>
  void Warn(std::string_view message, const Pairs&... pairs) const {
    Log(Level::Warn, message, pairs...);
  }

  template <class... Pairs>
  void Error(std::string_view message, const Pairs&... pairs) const {
    Log(Level::Error, message, pairs...);
  }
};

/// The logger of code that was handed none, such as the guard of a task. It writes warnings and errors to standard
/// error until the program sets its own.
const Logger& Default();

/// `logger` must live as long as the process.
void SetDefault(const Logger& logger);

}  // namespace lumeris::logging
