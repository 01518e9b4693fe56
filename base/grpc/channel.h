#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"

/// Unary gRPC calls over HTTP/2 without transport security.
namespace lumeris::grpc {

/// The payload of the error when the server answers a call with a status other than OK.
struct StatusError {
  int Code = 0;
  std::string Message;

  /// Reads like "gRPC status 14 (UNAVAILABLE): try later".
  std::string Text() const;
};

class Connection;

/// The way to one server, for one task at a time. It connects at the first call, keeps the connection for the next, and
/// replaces one that has broken or that the server has closed. Between calls it costs no thread.
class Channel {
 public:
  /// "host:port".
  explicit Channel(std::string address);
  ~Channel();

  /// Sends an encoded message to a method such as "/package.Service/Method" and answers the server's, of at most 4 MiB.
  /// The context's deadline is passed on. A call is never repeated.
  Result<std::string> Call(const Context& ctx, std::string_view method, std::string_view request);

 private:
  const std::string address;
  std::unique_ptr<Connection> connection;
};

}  // namespace lumeris::grpc
