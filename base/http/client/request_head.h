#pragma once

#include <string>

#include "base/http/client/route.h"
#include "base/http/transport.h"
#include "base/http/wire/framing.h"

namespace lumeris::http::client {

/// A request's head as it is sent, and what it commits the exchange to.
struct RequestHead {
  /// Fails for a request that can't travel.
  static Result<RequestHead> Of(const Request& request, const Route& route, const TransportOptions& options);

  bool HasBody() const { return Framing != wire::Framing(); }

  std::string Bytes;
  wire::Framing Framing;
  /// The body waits for the server's go-ahead.
  bool ExpectsContinue = false;
  /// The transport has asked for gzip itself, and so has to unpack it.
  bool AsksForGzip = false;
  /// No other exchange may follow on the connection.
  bool Closes = false;
};

}  // namespace lumeris::http::client
