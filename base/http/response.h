#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/http/header.h"
#include "base/http/request.h"
#include "base/io/io.h"

namespace lumeris::net {
class Conn;
}

namespace lumeris::http {

/// An answer as a client received it. Dropping it, with or without reading the body, ends the exchange.
struct Response {
  int StatusCode = 0;
  /// The status line after the protocol, as it came: "404 Not Found".
  std::string Status;
  std::string Proto = "HTTP/1.1";
  http::Header Header;
  /// Never null in an answer that a client hands out. It is read from the connection as the caller asks for it.
  std::unique_ptr<io::Reader> Body;
  int64_t ContentLength = UnknownLength;
  /// Only with status 101: the connection, which now speaks the other protocol and belongs to the caller.
  std::shared_ptr<net::Conn> Upgraded;
};

}  // namespace lumeris::http
