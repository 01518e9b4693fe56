#pragma once

#include <functional>
#include <memory>
#include <string_view>

#include "base/errors/result.h"
#include "base/http/header.h"
#include "base/http/request.h"
#include "base/http/status.h"
#include "base/io/io.h"

namespace lumeris::net {
class Conn;
}

namespace lumeris::http {

inline constexpr errors::Named ErrNotHijackable{"the ResponseWriter doesn't support the Hijacker interface"};

/// The abort signal. A handler that throws with this error, or one that wraps it, gets no answer made for it:
/// the server closes the connection (HTTP/2: the stream), so that an answer cut short does not look complete.
inline constexpr errors::Named ErrAbortHandler{"http: abort Handler"};

/// Where a handler puts its answer: first the header, then the status, then the body. It is used by one task at a
/// time, and only until the handler returns.
///
/// `Write` sends status 200 first when none was sent. What is written for HEAD, or with a status that allows no
/// body, is dropped. A missing "Content-Type" is sniffed from the first bytes.
class ResponseWriter : public io::Writer {
 public:
  /// The answer's header. Changes after `WriteHeader` have no effect.
  virtual http::Header& Header() = 0;

  /// Fixes the status and the header. Only the first call counts.
  virtual void WriteHeader(int status) = 0;

  /// Sends what was written so far, rather than when a buffer is full.
  virtual void Flush() {}

  /// Takes the connection away from the server, which writes no answer to it. Bytes that the server had read ahead
  /// come out of the connection first.
  virtual Result<std::unique_ptr<net::Conn>> Hijack();
};

/// Answers one request. Called from many tasks at once.
using Handler = std::function<void(ResponseWriter&, Request&)>;

/// Throws with the abort signal.
[[noreturn]] void Abort();

}  // namespace lumeris::http
