#pragma once

#include <memory>
#include <optional>

#include "base/http/handler.h"
#include "base/net/tls_config.h"

namespace lumeris::logging {
class Logger;
}

namespace lumeris::net {
class Listener;
}

namespace lumeris::http {

namespace server {
class Site;
}

/// What `Serve` returns after `Shutdown` or `Close`.
inline constexpr errors::Named ErrServerClosed{"http: Server closed"};
/// A handler's write would go beyond the "Content-Length" that it set.
inline constexpr errors::Named ErrContentLength{"http: wrote more than the declared Content-Length"};
/// A handler writes after it has taken the connection.
inline constexpr errors::Named ErrHijacked{"http: connection has been hijacked"};
/// The request's body is read after the handler has returned or taken the connection.
inline constexpr errors::Named ErrBodyClosed{"http: invalid Read on closed Body"};

struct ServerOptions {
  /// The time that a client has for a whole request from its first byte on, for the TLS handshake, and for being idle
  /// between requests. No limit when zero.
  Duration ReadTimeout{};
  /// How long a client may take no byte of an answer, or send no byte of a request's body, before that stream or
  /// connection is ended. No limit when zero, and none on connections that handlers took over.
  Duration StallTimeout = 60s;
  /// The largest request line and header together.
  size_t MaxHeaderBytes = size_t{1} << 20;
  /// When present, every connection speaks TLS. HTTP/2 is on offer when its `NextProtos` hold "h2".
  std::optional<net::TLSConfig> TLS{};
  /// Without TLS: a client that opens with the preface of HTTP/2 is served in that.
  bool PlainHTTP2 = false;
  /// The requests that a client may have open on one HTTP/2 connection.
  uint32_t MaxStreams = 250;
  /// The number of event loops; 0 is one for every second core.
  unsigned Loops = 0;
  /// Hears of failed handlers and handshakes; the default logger when null. Must outlive the server.
  const logging::Logger* Log = nullptr;
};

/// Serves HTTP/1.1 and HTTP/2. Handlers are plain blocking code, and a connection costs a thread only while one runs
/// for it: what a handler leaves unsent when it returns rests with the connection. All methods may be called from any
/// thread.
///
/// Beyond what `ResponseWriter` promises:
/// - An answer gets a "Date", and a "Content-Length" when it is small and not flushed. A "Content-Type" set to the
///   empty text keeps the answer without one. CR, LF and NUL in a header value go out as spaces.
/// - A status of 1xx other than 101 is sent at once, ahead of the real one. "100 Continue" goes to a client that
///   waits for it when the body is first read.
/// - The body may be read by another task while the answer is written. The request's context ends when the client
///   leaves or the handler returns, and with it any such read.
/// - An exception that leaves the handler is logged and answered with 500. Where part of an answer is out already,
///   after the abort signal, and when a body falls short of its declared length, the connection (HTTP/2: the stream)
///   is broken off instead.
class Server {
 public:
  /// Fails when the TLS settings are unusable.
  static Result<std::unique_ptr<Server>> New(Handler handler, ServerOptions options = {});
  /// Closes, and waits for the handlers that still run. Every `Serve` must have returned.
  ~Server();

  /// Takes connections until the server is stopped or the listener fails, and then closes the listener. Never
  /// succeeds: after a stop it returns `ErrServerClosed`, at once, while requests may still be running.
  Result<> Serve(net::Listener& listener);

  /// Stops gracefully: listeners and idle connections close at once, the others when their requests are answered.
  /// Returns when all have closed, or fails when the context ends first. Connections that handlers took over are not
  /// waited for.
  Result<> Shutdown(const Context& ctx);

  /// Stops at once: closes listeners and connections and ends the contexts of all requests, and
  /// every `DetachedScope`. Does not wait.
  void Close();

 private:
  explicit Server(std::unique_ptr<server::Site> site);

  std::unique_ptr<server::Site> site;
};

/// For a handler's work that goes on when its client leaves: the values of the request's context, until the server of
/// the request is closed.
class DetachedScope : public CancelScope {
 public:
  explicit DetachedScope(const Context& request);
  DetachedScope(const DetachedScope&) = delete;
  DetachedScope& operator=(const DetachedScope&) = delete;

 private:
  Subscription closing;
};

/// The fields that follow the body of an answer, for the handler to fill before it returns. `writer` must be the one
/// that the server gave it. HTTP/1.1 carries them unless the handler sets a "Content-Length"; HTTP/1.0 never does.
Header& TrailerOf(ResponseWriter& writer);

}  // namespace lumeris::http
