#pragma once

// Internal: the HTTP/2 connection of a channel.

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/grpc/wire.h"
#include "base/net/event_loops.h"
#include "base/net/outbox.h"

struct nghttp2_session;

namespace lumeris::grpc {

inline constexpr errors::Named ErrChannelClosed{"the channel is closed"};

using Fields = std::vector<std::pair<std::string, std::string>>;

/// One call on a connection.
struct Stream {
  Stream(wire::Frame request, bool unary, size_t maxReceiveSize)
      : request(std::move(request)), unary(unary), messages(maxReceiveSize) {}

  // Others may read `Head` and `Trailer` once the call is over. An answer that is only a status has no head.
  http::Header Head;
  http::Header Trailer;

 private:
  friend class Connection;

  // Guarded by the connection's mutex.
  int32_t id = 0;
  wire::Frame request;
  size_t sent = 0;
  bool sentAll = false;

  const bool unary;
  http::Header arriving;  // The block of fields that is being read.
  size_t fieldBytes = 0;
  bool hasHead = false;
  wire::MessageReader messages;
  size_t windowOwed = 0;
  bool readerWaits = false;
  std::optional<Result<>> outcome;
  std::condition_variable changed;
};

/// Carries any number of calls. Input is read on the event loop, which keeps the connection until it ends. Whoever has
/// something to send writes it unless somebody else is at it; the mutex is never held meanwhile, and no write waits.
/// Safe to use from any thread. All errors of calls are statuses.
class Connection final : public net::Watcher {
 public:
  /// It is closed when `open` ends.
  static Result<std::shared_ptr<Connection>> Start(std::unique_ptr<net::Conn> socket, const Context& open);
  explicit Connection(std::unique_ptr<net::Conn> socket);
  ~Connection() override;

  /// False once it is lost, or is only finishing the calls that it has.
  bool TakesCalls() const { return takesCalls; }

  Result<> Open(const Fields& fields, const std::shared_ptr<Stream>& stream);

  // Only the end of the call ends the waits of `Receive` and `AwaitHeader`: the caller's context must cancel the call.

  /// The next message; nothing after the last of a call that succeeded.
  Result<std::optional<std::string>> Receive(Stream& stream);
  Result<Metadata> AwaitHeader(Stream& stream);

  /// Ends the call with `reason`, unless it is over, and drops what was not read. Quick.
  void Cancel(Stream& stream, const Error& reason);

 private:
  struct Callbacks;
  using Lock = std::unique_lock<std::mutex>;

  void Advance() override;
  Result<> TakeInput();
  void Close(const Error& reason);

  // The functions from here on are called with the mutex held.
  void Flush(Lock& lock);
  void Break(const Error& reason);
  Stream* Find(int32_t id);
  void TakeData(Stream& stream, std::string_view bytes);
  void TakeFields(Stream& stream, bool last);
  Result<> Verdict(const Stream& stream) const;
  void ReturnWindow(Stream& stream, size_t count);
  void Settle(Stream& stream, Result<> outcome);
  void Abort(Stream& stream, Result<> outcome);

  net::Outbox outbox;
  std::atomic<bool> takesCalls = true;

  std::mutex mutex;
  nghttp2_session* library = nullptr;
  std::unordered_map<int32_t, std::shared_ptr<Stream>> streams;  // The calls without an outcome.
  bool flushing = false;
  std::optional<Error> broken;

  Subscription closing;
};

}  // namespace lumeris::grpc
