#pragma once

#include <memory>

#include "base/http/response.h"
#include "base/http/wire/framing.h"
#include "base/net/buffered_reader.h"

namespace lumeris::http::client {

/// The connection broke, or was closed, before the first byte of a response.
inline constexpr errors::Named ErrNoResponse{"http: connection ended without a response"};

/// A connection to a server, with what was read ahead on it.
struct Connection {
  explicit Connection(std::unique_ptr<net::Conn> conn) : Conn(std::move(conn)), Input(*Conn) {}

  std::unique_ptr<net::Conn> Conn;
  net::BufferedReader Input;
};

struct ResponseHead {
  /// Without a body yet.
  http::Response Response;
  wire::Framing Framing;
  /// Whether another exchange may follow on the connection.
  bool KeepsAlive = false;
};

/// Reads the next head, which may be an interim one, in answer to a request with `method`.
Result<ResponseHead> ReadResponseHead(const Context& ctx, net::BufferedReader& input, std::string_view method,
                                      size_t limit);

}  // namespace lumeris::http::client
