#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/logging/logger.h"

namespace lumeris::errutil {

/// The level at which a failure is logged. `Unset` logs as an error.
enum class LogLevel : uint8_t { Unset, Debug, Info, Warn, Error, Never };

/// Writes records to one logger at one level, or nowhere.
class LogFunction {
 public:
  LogFunction(const logging::Logger& logger, std::optional<logging::Level> level) : logger(logger), level(level) {}

  template <class... Pairs>
  void operator()(std::string_view message, const Pairs&... pairs) const {
    if (level) {
      logger.Log(*level, message, pairs...);
    }
  }

 private:
  const logging::Logger& logger;
  std::optional<logging::Level> level;
};

/// `errutil::LogFunc(failure.LogLevel, logger)("Request failed", "error", error);`
LogFunction LogFunc(LogLevel level, const logging::Logger& logger);

/// Why something failed, in words that decide the HTTP status and the log level. The text must be a literal.
class CoreStatus {
 public:
  constexpr CoreStatus() = default;
  constexpr explicit CoreStatus(std::string_view text) : text(text) {}

  constexpr std::string_view String() const { return text; }

  /// 500 for a text that is none of the statuses below.
  constexpr int HTTPStatus() const;

  /// The server's own faults are errors; the client's are only of interest when debugging.
  constexpr errutil::LogLevel LogLevel() const;

  constexpr bool operator==(const CoreStatus&) const = default;

 private:
  std::string_view text;
};

inline constexpr CoreStatus StatusUnknown;
inline constexpr CoreStatus StatusInternal{"Internal server error"};
inline constexpr CoreStatus StatusTimeout{"Timeout"};
inline constexpr CoreStatus StatusNotFound{"Not found"};
inline constexpr CoreStatus StatusUnauthorized{"Unauthorized"};
inline constexpr CoreStatus StatusForbidden{"Forbidden"};
inline constexpr CoreStatus StatusTooManyRequests{"Too many requests"};
inline constexpr CoreStatus StatusBadRequest{"Bad request"};
inline constexpr CoreStatus StatusValidationFailed{"Validation failed"};
inline constexpr CoreStatus StatusNotImplemented{"Not implemented"};

namespace detail {

struct StatusMeaning {
  CoreStatus status;
  int httpStatus;
  LogLevel level;
};

inline constexpr StatusMeaning StatusMeanings[] = {
    {StatusUnknown, 500, LogLevel::Error},          {StatusInternal, 500, LogLevel::Error},
    {StatusTimeout, 504, LogLevel::Debug},          {StatusNotFound, 404, LogLevel::Debug},
    {StatusUnauthorized, 401, LogLevel::Debug},     {StatusForbidden, 403, LogLevel::Debug},
    {StatusTooManyRequests, 429, LogLevel::Debug},  {StatusBadRequest, 400, LogLevel::Debug},
    {StatusValidationFailed, 400, LogLevel::Debug}, {StatusNotImplemented, 501, LogLevel::Debug},
};

constexpr StatusMeaning MeaningOf(CoreStatus status) {
  for (const StatusMeaning& meaning : StatusMeanings) {
    if (meaning.status == status) {
      return meaning;
    }
  }
  return {status, 500, LogLevel::Unset};
}

}  // namespace detail

constexpr int CoreStatus::HTTPStatus() const {
  return detail::MeaningOf(*this).httpStatus;
}

constexpr LogLevel CoreStatus::LogLevel() const {
  return detail::MeaningOf(*this).level;
}

}  // namespace lumeris::errutil
