#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/http/header.h"
#include "base/http/server/connection.h"

struct nghttp2_session;

namespace lumeris::http::server {

class HTTP2Session;

using FieldList = std::vector<std::pair<std::string, std::string>>;

/// One request on an HTTP/2 connection.
struct Stream {
  Stream(int32_t id, const Context& parent) : ID(id), Scope(parent.WithCancel()) {}

  const int32_t ID;
  /// Ends when the client gives the stream up.
  const CancelScope Scope;

  // Complete when the stream's task starts, and from then on that task's own.
  http::Header Fields;  ///< With the pseudo-fields.
  bool HeadTooLarge = false;
  bool HasBody = false;
  Instant ReadDeadline = Never;

 private:
  friend class HTTP2Session;

  // Guarded by the session's mutex.
  std::condition_variable changed;
  size_t headSize = 0;
  bool started = false;
  bool running = false;
  bool closed = false;
  std::string received;
  size_t readUpTo = 0;
  bool receivedAll = false;
  std::string_view unsent;  // The bytes of the task that waits in `Send`, or of `leftBehind`.
  std::string leftBehind;
  FieldList trailer;
  bool endPending = false;
  bool sentAll = false;
  Instant lastSent;  // Or when it last began to have something to send.

  bool HasUnsent() const { return !unsent.empty() || endPending; }
};

/// The task of a stream: makes a request of it and has that answered.
void ServeStream(Connection& connection, HTTP2Session& session, Stream& stream);

/// The framing, header compression and flow control of one HTTP/2 connection. Input is read on the event loop, and
/// each request gets a task. Whoever has something to send writes to the connection directly unless somebody else is
/// at it; the mutex is never held meanwhile. While the connection has a backlog, frames stay with the library.
class HTTP2Session final : public Protocol {
 public:
  explicit HTTP2Session(Connection& connection);
  ~HTTP2Session() override;

  Next Advance() override;
  void GiveUp() override;

  // The functions for the task of a stream. They fail once the stream is closed.

  /// Waits for more of the request's body; 0 at its end.
  Result<size_t> Read(const Context& ctx, Stream& stream, std::span<char> buffer);
  Result<> SendInterimHead(Stream& stream, const FieldList& fields);
  /// Sends the head, where there is one, and then the data. Waits until the client's windows have let that pass.
  Result<> Send(Stream& stream, const FieldList& head, std::string_view data);
  /// Ends the answer, and does not wait: what the client has no room for stays with the stream.
  Result<> SendLast(Stream& stream, const FieldList& head, std::string_view data, FieldList trailer);
  void Reset(Stream& stream);

 private:
  struct Callbacks;
  using Lock = std::unique_lock<std::mutex>;

  // The functions from here on are called with the mutex held.
  Next NextStep(Lock& lock);
  void Flush(Lock& lock);
  std::string TakeOutput();
  bool IsOver() const;

  Result<> Offer(Lock& lock, Stream& stream, const FieldList& head, std::string_view data);
  void ResetStalledStreams();

  Stream* Find(int32_t id);
  void AddField(Stream& stream, std::string_view name, std::string_view value);
  void Start(const std::shared_ptr<Stream>& stream);
  void FinishTask(Stream& stream);
  void CloseStream(const std::shared_ptr<Stream>& stream);
  void Release(Stream& stream);
  void Retire();
  void Break();

  Connection& connection;
  std::mutex mutex;
  nghttp2_session* library = nullptr;
  std::unordered_map<int32_t, std::shared_ptr<Stream>> streams;
  size_t running = 0;
  size_t unfinished = 0;  // Requests whose task runs or whose stream is open.
  Instant lastDataSent;
  Instant nextStallCheck = Never;
  size_t headBytesHeld = 0;
  bool flushing = false;
  bool goingAway = false;
  bool broken = false;
  bool timingIdleness = true;
};

}  // namespace lumeris::http::server
