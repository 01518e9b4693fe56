#pragma once

#include <functional>
#include <string_view>

#include "base/http/handler.h"
#include "base/http/round_tripper.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::http {

/// What a director has decided about a request.
enum class Direction {
  Forward,
  Answered,  ///< The director has answered the client itself, and nothing is sent upstream.
};

/// A handler that passes a request on to another server and its response back, both bodies as streams. It follows no
/// redirect, tunnels protocol upgrades, and breaks the upstream exchange off when the client leaves.
///
/// Hop-by-hop fields are removed both ways. Those of the request go before the director runs, so a client can't take
/// away what the director adds by naming it in "Connection". A response that breaks off upstream is broken off for
/// the client too (see `Abort`).
///
/// A plain value that keeps nothing between requests, and serves many at once.
struct ReverseProxy {
  using DirectorFunc = std::function<Direction(Request& outgoing)>;
  using ModifyResponseFunc = std::function<Result<>(Response& response)>;

  /// Points the copy of the incoming request at its target. Its `Host` stays the incoming one unless changed here.
  DirectorFunc Director{};
  /// `DefaultTransport` when null.
  Sender Transport{};

  /// Optional: sees the response before the client does, and may replace any of it. Whoever replaces the body sets
  /// `ContentLength`. A failure goes to the error handler.
  ModifyResponseFunc ModifyResponse{};

  /// Answers when there is no response to pass on. Without one, the error is logged and the answer is 502.
  std::function<void(ResponseWriter& writer, const Request& outgoing, const Error& error)> ErrorHandler{};

  /// Gets a line for a failure that `ErrorHandler` is not told of; the default logger does when null.
  std::function<void(std::string_view line)> ErrorLog{};

  /// How long data from upstream may wait for more before the client gets it. Zero passes each piece on at once.
  Duration FlushInterval{};
  /// Measures `FlushInterval`, and how long a tunnel outlasts its client; the system's when null.
  tasks::Clock* Clock = nullptr;

  /// Whether the client's address is appended to "X-Forwarded-For" after the director.
  bool AppendsForwardedFor = true;

  void ServeHTTP(ResponseWriter& writer, const Request& request) const;
};

/// Removes the fields that speak of one connection only, and those that "Connection" names.
void RemoveHopByHop(Header& header);

/// The host of the request's `RemoteAddr`, or all of it when it has no port.
std::string RemoteHost(const Request& request);

}  // namespace lumeris::http
