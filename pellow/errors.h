#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/errors/error.h"

namespace lumeris::pellow {

/// An error that the server reported: `error.As<pellow::ServerError>()`.
struct ServerError {
  int32_t Number = 0;
  uint8_t State = 0;
  uint8_t Class = 0;
  std::string Message;
  std::string ServerName;
  std::string ProcName;
  int32_t LineNo = 0;

  std::string Text() const { return "mssql: " + Message; }
};

/// What the server sent breaks the protocol. The connection can't be used after it.
struct StreamError {
  std::string Message;
  std::optional<Error> Reason;

  const std::string& Text() const { return Message; }
  const std::optional<Error>& Cause() const { return Reason; }
};

template <class... Args>
Error BrokenStream(text::FormatFor<Args...> format, const Args&... args) {
  return errors::Of(StreamError{"Invalid TDS stream: " + text::Format(format, args...)});
}

}  // namespace lumeris::pellow
