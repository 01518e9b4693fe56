#pragma once

// Internal: the HTTP/2 connection of a channel.

#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/net/conn.h"

struct nghttp2_session;

namespace lumeris::grpc {

using Fields = std::vector<std::pair<std::string, std::string>>;

/// What a call needs of a response's head, body and trailers.
struct Reply {
  std::string HTTPStatus;
  std::string Status;
  std::string Message;
  std::string Body;
};

/// Carries one exchange after the other, on the caller's task. After a failure it is of no more use.
class Connection {
 public:
  explicit Connection(std::unique_ptr<net::Conn> conn);
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;
  ~Connection();

  /// Takes in what the server has sent meanwhile, without waiting, and tells whether it still accepts requests.
  bool IsUsable(const Context& ctx);

  Result<Reply> Exchange(const Context& ctx, const Fields& fields, std::string body);

 private:
  struct Callbacks;

  struct Stream {
    int32_t ID = 0;
    std::string Request;
    size_t Sent = 0;
    grpc::Reply Reply;
    bool IsAnswered = false;
    std::optional<Error> Failure;
  };

  Result<> Flush(const Context& ctx);
  /// Hands the outcome of a read into `input` to the session.
  Result<> Receive(Result<size_t> count);

  const std::unique_ptr<net::Conn> conn;
  nghttp2_session* session = nullptr;
  std::vector<char> input = std::vector<char>(16 * 1024);
  Stream stream;
};

}  // namespace lumeris::grpc
