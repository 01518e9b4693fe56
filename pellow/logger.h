#pragma once

#include <memory>
#include <string_view>

#include "base/text/format.h"

namespace lumeris::pellow {

class Logger {
 public:
  virtual ~Logger() = default;

  /// One record, which may end in a line break. Called from any thread.
  virtual void Print(std::string_view record) = 0;
};

/// Writes to standard error, a line for each record, when there is no logger.
class OptionalLogger {
 public:
  OptionalLogger() = default;
  explicit OptionalLogger(std::shared_ptr<Logger> logger) : logger(std::move(logger)) {}

  template <class... Args>
  void Printf(text::FormatFor<Args...> format, const Args&... args) const {
    Println(text::Format(format, args...));
  }
  void Println(std::string_view record) const;

 private:
  std::shared_ptr<Logger> logger;
};

}  // namespace lumeris::pellow
