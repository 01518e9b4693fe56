#pragma once

#include <string>

#include "base/errors/error.h"

namespace lumeris::net {

/// A deadline of the connection or the time limit of a dial has passed.
inline constexpr errors::Named ErrTimeout{"i/o timeout"};
/// The connection or listener was closed on this side.
inline constexpr errors::Named ErrClosed{"use of closed network connection"};
/// The failure of calls that never wait, when they would have to.
inline constexpr errors::Named ErrWouldBlock{"operation would block"};
/// The name has no address.
inline constexpr errors::Named ErrNoSuchHost{"no such host"};

/// The payload of every failed network operation: `error.As<net::OpError>()`.
struct OpError {
  std::string Op;    ///< "dial", "listen", "accept", "read" or "write".
  std::string Net;   ///< "tcp", "udp", "unix" or "unixgram".
  std::string Addr;  ///< May be empty.
  Error Err;

  /// Reads like "dial tcp 127.0.0.1:9: connect: connection refused".
  std::string Text() const;
  Error Cause() const { return Err; }
};

Error NewOpError(std::string_view operation, std::string_view network, std::string_view address, Error cause);

/// Whether time ran out: that of a connection, of a dial or of the context.
bool IsTimeout(const Error& error);

}  // namespace lumeris::net
