#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>

#include "base/http/proxy/forward_proxy.h"
#include "base/http/round_tripper.h"
#include "base/net/dial.h"
#include "base/net/tls_config.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::http {

/// Opens a connection to "host:port", which is the proxy's where there is one. Called from many tasks at once.
using DialFunc = std::function<Result<std::unique_ptr<net::Conn>>(const Context& ctx, std::string_view address)>;

DialFunc DialTCP(net::DialOptions options);

/// The payload of the error when one of a transport's own time limits runs out. `net::IsTimeout` holds for it.
struct TimeoutError {
  std::string_view Message;

  std::string_view Text() const { return Message; }
  Error Cause() const;
};

/// Unless it says otherwise, a limit of zero is no limit.
struct TransportOptions {
  DialFunc Dial = DialTCP({.Timeout = 30s, .KeepAlive = 30s});
  /// Null: always connect directly.
  ProxyFunc Proxy = ProxyFromEnvironment();
  /// Also for a proxy that is itself reached over TLS, but with the proxy's host in place of `ServerName`.
  net::TLSConfig TLS{};

  Duration TLSHandshakeTimeout = 10s;
  /// From the end of the request to the end of the response's head.
  Duration ResponseHeaderTimeout{};
  /// How long a body is held back for the go-ahead that "Expect: 100-continue" asks for. Zero sends it at once.
  Duration ExpectContinueTimeout = 1s;
  Duration IdleConnTimeout = 90s;

  /// Connecting, busy and idle ones together. Requests beyond it wait their turn.
  int64_t MaxConnsPerHost = 0;
  int64_t MaxIdleConns = 100;
  /// Zero means 2.
  int64_t MaxIdleConnsPerHost = 0;
  size_t MaxResponseHeaderBytes = size_t{10} << 20;

  /// Every request gets a connection of its own.
  bool DisableKeepAlives = false;
  /// Never asks for gzip by itself.
  bool DisableCompression = false;

  /// Measures the times above; the system's when null.
  tasks::Clock* Clock = nullptr;
};

/// The round tripper that talks to the network: HTTP/1.1 over a pool of connections of its own, so keep it for as long
/// as its options hold. An exchange runs on the caller's task, and idle connections cost no thread.
///
/// - When the request's context ends, so does every wait for it, the reading of the body included, with `ErrCanceled`
///   or `ErrDeadlineExceeded`.
/// - A header with CR, LF or NUL in it fails the request before anything is sent. "Host", "Content-Length" and
///   "Transfer-Encoding" come from the request's fields, never from its header. A "User-Agent" is added unless there
///   is one; an empty one is left out.
/// - A body that is large or has no `GetBody` is streamed by another task, while the response may already come. One
///   read of it can still be under way when the exchange is over, so it must own what it reads from. A `ContentLength`
///   of 0 beside such a body counts as unknown.
/// - Without "Accept-Encoding" and "Range" it asks for gzip, and unpacks it: the response then has no
///   "Content-Encoding" and no length.
/// - When a connection from the pool turns out dead, a request that is safe to repeat (GET, HEAD, OPTIONS, TRACE or one
///   with an "Idempotency-Key", which is not sent when it is empty) is sent once more on a new one.
Sender NewTransport(TransportOptions options = {});

/// The process's shared transport with the default options.
const Sender& DefaultTransport();

}  // namespace lumeris::http
