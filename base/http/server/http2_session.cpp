/*
 * Serves one HTTP/2 connection by feeding arriving bytes to nghttp2 and posting the frames it
 * produces. Advance runs on the event loop; its parse triggers the callbacks, which fill a Stream
 * and start a task once the request's head is complete. The task takes the body with Read and
 * answers through Send and SendLast, sharing one mutex with the loop and waiting on its stream's
 * condition variable. A request counts as unfinished until its task has ended and its stream has
 * closed, in either order; idleness and shutdown are judged by that count.
 */
#include "base/http/server/http2_session.h"

#include <nghttp2/nghttp2.h>

#include <algorithm>
#include <array>

#include "base/http/wire/head.h"
#include "base/http/wire/http2.h"
#include "base/net/errors.h"
#include "base/tasks/wait.h"

namespace lumeris::http::server {
namespace {

using wire::AsPairs;
using wire::AsText;
using wire::BatchesPerFlush;
using wire::Check;
using wire::EndsStream;

constexpr errors::Named ErrStreamClosed{"http2: stream closed"};

/// The task of a stream that the client has reset may run on, so there may be more tasks than streams.
constexpr size_t TasksPerStream = 2;
/// What a client may send ahead of the handlers' reading.
constexpr uint32_t StreamWindow = 1 << 20;
// Four full stream windows of 1 MiB. Handlers that leave that much unread on four streams stop the
// uploads of all others.
constexpr int32_t ConnectionWindow = 4 << 20;
/// A few compressed bytes can stand for a huge head, so all requests of a connection share room for this many.
constexpr size_t LargestHeadsHeld = 4;
/// Frames that pile up for a client that asks and does not read.
constexpr size_t MaxQueuedFrames = 10'000;

bool OpensRequest(const nghttp2_frame& frame) {
  return frame.hd.type == NGHTTP2_HEADERS && frame.headers.cat == NGHTTP2_HCAT_REQUEST;
}

}  // namespace

/// The library calls these from within our calls, so with the mutex held.
struct HTTP2Session::Callbacks {
  static HTTP2Session& Of(void* self) { return *static_cast<HTTP2Session*>(self); }

  static int OnBeginHeaders(nghttp2_session* /*library*/, const nghttp2_frame* frame, void* self) {
    if (OpensRequest(*frame)) {
      const int32_t id = frame->hd.stream_id;
      Of(self).streams.emplace(id, std::make_shared<Stream>(id, Of(self).connection.Presence()));
    }
    return 0;
  }

  static int OnHeader(nghttp2_session* /*library*/, const nghttp2_frame* frame, const uint8_t* name, size_t nameSize,
                      const uint8_t* value, size_t valueSize, uint8_t /*flags*/, void* self) {
    // A request's trailer is passed over. By then the task owns `Fields` and reads it without the
    // mutex, so adding to it here would be a race.
    if (Stream* stream = Of(self).Find(frame->hd.stream_id); stream != nullptr && OpensRequest(*frame)) {
      Of(self).AddField(*stream, AsText(name, nameSize), AsText(value, valueSize));
    }
    return 0;
  }

  static int OnData(nghttp2_session* library, uint8_t /*flags*/, int32_t id, const uint8_t* data, size_t size,
                    void* self) {
    Stream* stream = Of(self).Find(id);
    // Nobody will read these bytes, so they go back to the connection's window at once, or the
    // other streams would run out of it. The stream's own window is not refilled.
    if (stream == nullptr || !stream->running) {
      return nghttp2_session_consume_connection(library, size);
    }
    stream->received += AsText(data, size);
    stream->changed.notify_all();
    return 0;
  }

  static int OnFrameReceived(nghttp2_session* /*library*/, const nghttp2_frame* frame, void* self) {
    const auto found = Of(self).streams.find(frame->hd.stream_id);
    if (found == Of(self).streams.end()) {
      return 0;
    }
    // Comes before `Start`, which derives `HasBody` from `receivedAll`: a HEADERS frame that also
    // ends the stream must start a request without a body.
    if (EndsStream(*frame)) {
      found->second->receivedAll = true;
      found->second->changed.notify_all();
    }
    if (OpensRequest(*frame)) {
      Of(self).Start(found->second);
    }
    return 0;
  }

  static int OnFrameSent(nghttp2_session* library, const nghttp2_frame* frame, void* self) {
    Stream* stream = Of(self).Find(frame->hd.stream_id);
    if (stream == nullptr || !EndsStream(*frame)) {
      return 0;
    }
    stream->sentAll = true;
    // The answer is complete: the rest of the request is not wanted.
    return stream->receivedAll ? 0
                               : nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream->ID, NGHTTP2_NO_ERROR);
  }

  // An answer whose head can't be sent would otherwise leave both sides waiting.
  static int OnFrameNotSent(nghttp2_session* library, const nghttp2_frame* frame, int /*reason*/, void* self) {
    if (frame->hd.type != NGHTTP2_HEADERS || Of(self).Find(frame->hd.stream_id) == nullptr) {
      return 0;
    }
    return nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, frame->hd.stream_id, NGHTTP2_INTERNAL_ERROR);
  }

  static int OnStreamClosed(nghttp2_session* /*library*/, int32_t id, uint32_t /*code*/, void* self) {
    if (const auto node = Of(self).streams.extract(id)) {
      Of(self).CloseStream(node.mapped());
    }
    return 0;
  }

  static ssize_t ProvideData(nghttp2_session* library, int32_t id, uint8_t* buffer, size_t size, uint32_t* flags,
                             nghttp2_data_source* /*source*/, void* self) {
    Stream* stream = Of(self).Find(id);
    // Once deferred, the library stops asking for this stream until `Offer` resumes it. No bytes
    // but a pending end is a different case and goes on below, to end the stream.
    if (stream == nullptr || !stream->HasUnsent()) {
      return NGHTTP2_ERR_DEFERRED;
    }
    // Takes what fits: of 40,000 bytes with room for 16,384, 23,616 stay in `unsent` and the
    // sender is not woken yet.
    const size_t count = stream->unsent.copy(reinterpret_cast<char*>(buffer), size);
    stream->unsent.remove_prefix(count);
    stream->lastSent = Of(self).lastDataSent = tasks::Clock::System().Monotonic();
    if (!stream->unsent.empty()) {
      return static_cast<ssize_t>(count);
    }
    stream->changed.notify_all();
    if (std::exchange(stream->endPending, false)) {
      *flags |= NGHTTP2_DATA_FLAG_EOF;
      // With a trailer the data is at its end but the stream is not: the second flag leaves
      // END_STREAM to the HEADERS frame submitted here.
      if (const std::vector<nghttp2_nv> pairs = AsPairs(stream->trailer); !pairs.empty()) {
        *flags |= NGHTTP2_DATA_FLAG_NO_END_STREAM;
        if (nghttp2_submit_trailer(library, id, pairs.data(), pairs.size()) != 0) {
          return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
        }
      }
    }
    return static_cast<ssize_t>(count);
  }

  // `self` is still under construction. Its `connection` is set already, being declared before
  // `library`, and the library merely stores the pointer for later callbacks, when the other
  // members exist.
  static nghttp2_session* NewSession(HTTP2Session& self) {
    const auto owner = wire::NewCallbacks();
    nghttp2_session_callbacks* callbacks = owner.get();
    nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks, OnBeginHeaders);
    nghttp2_session_callbacks_set_on_header_callback(callbacks, OnHeader);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, OnData);
    nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, OnFrameReceived);
    nghttp2_session_callbacks_set_on_frame_send_callback(callbacks, OnFrameSent);
    nghttp2_session_callbacks_set_on_frame_not_send_callback(callbacks, OnFrameNotSent);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, OnStreamClosed);

    // The library sends a client away that resets more streams than a burst of 1,000 and 33 a second. One that may
    // have many open must also be able to cancel that many.
    const uint64_t streams = self.connection.GetSite().Options().MaxStreams;
    // For 1,000 streams this gives a burst of 4,000 and 125 a second; for 100, the limits stay at
    // 1,000 and 33.
    const auto options = wire::NewOptions();
    nghttp2_option_set_stream_reset_rate_limit(options.get(), std::max<uint64_t>(1000, 4 * streams),
                                               std::max<uint64_t>(33, streams / 8));

    nghttp2_session* library = nullptr;
    MUST(Check(nghttp2_session_server_new2(&library, callbacks, &self, options.get())));
    return library;
  }
};

std::unique_ptr<Protocol> NewHTTP2(Connection& connection) {
  return std::make_unique<HTTP2Session>(connection);
}

HTTP2Session::HTTP2Session(Connection& connection) : connection(connection), library(Callbacks::NewSession(*this)) {
  const std::array<nghttp2_settings_entry, 3> settings{{
      {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, connection.GetSite().Options().MaxStreams},
      {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, StreamWindow},
      {NGHTTP2_SETTINGS_MAX_HEADER_LIST_SIZE, static_cast<uint32_t>(connection.GetSite().Options().MaxHeaderBytes)},
  }};
  broken = nghttp2_submit_settings(library, NGHTTP2_FLAG_NONE, settings.data(), settings.size()) != 0 ||
           nghttp2_session_set_local_window_size(library, NGHTTP2_FLAG_NONE, 0, ConnectionWindow) != 0;
}

HTTP2Session::~HTTP2Session() {
  nghttp2_session_del(library);
}

Next HTTP2Session::Advance() {
  net::BufferedReader& input = connection.Input();
  for (;;) {
    const Connection::Arrival arrival = connection.Receive();
    Lock lock(mutex);
    const std::string_view bytes = input.Buffered();
    // A negative result is fatal. An ordinary protocol error is not: the library queues a GOAWAY
    // and wants no more input, so `NextStep` still sends that and then finds the connection over.
    if (broken || arrival == Connection::Arrival::End ||
        nghttp2_session_mem_recv(library, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()) < 0 ||
        nghttp2_session_get_outbound_queue_size(library) > MaxQueuedFrames) {
      Break();
      return Next::Close;
    }
    input.Consume(bytes.size());
    if (const Next next = NextStep(lock); next != Next::Wait || arrival == Connection::Arrival::Nothing) {
      return next;
    }
  }
}

void HTTP2Session::GiveUp() {
  const Lock lock(mutex);
  Break();
}

Next HTTP2Session::NextStep(Lock& lock) {
  if (connection.GetSite().IsStopping() && !std::exchange(goingAway, true)) {
    nghttp2_submit_goaway(library, NGHTTP2_FLAG_NONE, nghttp2_session_get_last_proc_stream_id(library),
                          NGHTTP2_NO_ERROR, nullptr, 0);
  }
  // The flag holds which way the timeout was last switched, so it is switched only when
  // `unfinished` leaves or reaches 0. Restarting it at every call would let pings keep an idle
  // connection open.
  if (unfinished > 0 && std::exchange(timingIdleness, false)) {
    connection.SuspendReadTimeout();
  } else if (unfinished == 0 && !std::exchange(timingIdleness, true)) {
    connection.RestartReadTimeout();
  }
  // Comes before `Flush`, so that the resets go out in the same round.
  ResetStalledStreams();
  Flush(lock);
  if (!IsOver()) {
    connection.WakeBy(nextStallCheck);
    return Next::Wait;
  }
  Break();
  return Next::Linger;
}

// After a GOAWAY with no request left, further input is not waited for. While a task is flushing
// the answer is no; that task asks again at the end of its `Flush` and wakes the loop if need be.
bool HTTP2Session::IsOver() const {
  const bool wantsToRead = nghttp2_session_want_read(library) != 0 && !(goingAway && unfinished == 0);
  return !flushing && (broken || (!wantsToRead && nghttp2_session_want_write(library) == 0));
}

// The caller writes a few batches. The rest is left to the loop, or a busy connection would never let the caller go.
void HTTP2Session::Flush(Lock& lock) {
  // One thread writes at a time, which keeps the batches in order. Others may leave at once: the
  // writer takes the mutex again after each batch and finds what they queued.
  if (std::exchange(flushing, true)) {
    return;
  }
  int batches = 0;
  for (; batches < BatchesPerFlush && !broken && !connection.HasBacklog(); batches++) {
    const Result<std::string> output = wire::TakeOutput(library);
    if (output && output->empty()) {
      break;
    }
    // Streams may close and `unsent` may change while the mutex is free, so callers can't rely on
    // what they saw before `Flush`.
    lock.unlock();
    const bool posted = output && connection.Post(*output);
    lock.lock();
    if (!posted) {
      Break();
    }
  }
  flushing = false;
  // At the limit there may be more to send, and the loop has to come for it. `IsOver` can be true
  // only now that `flushing` is off.
  if (batches == BatchesPerFlush || IsOver()) {
    connection.Wake();
  }
}

// A stream whose own window is open only waits for its turn, which is no stall while the connection moves. Whether a
// backlog moves is for the connection to judge.
void HTTP2Session::ResetStalledStreams() {
  const Instant now = tasks::Clock::System().Monotonic();
  if (now < nextStallCheck) {
    return;
  }
  nextStallCheck = Never;
  const Instant connectionMoved = connection.HasBacklog() ? now : lastDataSent;
  for (const auto& [id, stream] : streams) {
    if (!stream->HasUnsent()) {
      continue;
    }
    const bool isOpen = nghttp2_session_get_stream_remote_window_size(library, id) > 0;
    // With a stall limit of 10 s, a stream last served 12 s ago is reset if its window is shut. If
    // its window is open and another stream sent something 3 s ago, it has 7 s left.
    const Instant moved = isOpen ? std::max(stream->lastSent, connectionMoved) : stream->lastSent;
    if (const Instant deadline = connection.GetSite().StallDeadline(moved); deadline > now) {
      nextStallCheck = std::min(nextStallCheck, deadline);
    } else {
      // This only queues the frame. The stream closes when that is sent, so the map does not
      // change under the loop.
      nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, id, NGHTTP2_CANCEL);
    }
  }
}

Stream* HTTP2Session::Find(int32_t id) {
  const auto found = streams.find(id);
  return found != streams.end() ? found->second.get() : nullptr;
}

void HTTP2Session::AddField(Stream& stream, std::string_view name, std::string_view value) {
  const size_t limit = connection.GetSite().Options().MaxHeaderBytes;
  const size_t size = name.size() + value.size() + wire::FieldOverhead;
  // Once set, the flag stays, so a small field after a large one can't slip in and leave a head
  // with gaps. The task still starts and can answer with an error. With a limit of 10,000, one
  // head may hold 10,000 and all heads together 40,000.
  stream.HeadTooLarge |= stream.headSize + size > limit || headBytesHeld + size > LargestHeadsHeld * limit ||
                         stream.Fields.size() >= wire::MaxFields;
  if (!stream.HeadTooLarge) {
    stream.headSize += size;
    headBytesHeld += size;
    stream.Fields.Add(name, value);
  }
}

void HTTP2Session::Start(const std::shared_ptr<Stream>& stream) {
  if (const Duration timeout = connection.GetSite().Options().ReadTimeout; timeout > 0s) {
    stream->ReadDeadline = tasks::DeadlineAfter(timeout);
  }
  stream->HasBody = !stream->receivedAll;
  // `owner` and `stream` keep both objects alive through the last `Flush`. The task may start
  // before this function returns, but its calls on the session need the mutex and so find the
  // flags and counters below already set.
  auto serve = [this, owner = connection.shared_from_this(), stream] {
    ServeStream(connection, *this, *stream);
    Lock lock(mutex);
    FinishTask(*stream);
    Flush(lock);
  };
  const size_t maxTasks = TasksPerStream * connection.GetSite().Options().MaxStreams;
  // REFUSED_STREAM tells the client that nothing was done and the request may be repeated. With
  // `MaxStreams` at 100, 200 tasks may run and the next request is refused.
  if (goingAway || running >= maxTasks || !connection.GetSite().StartTask(std::move(serve))) {
    nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream->ID, NGHTTP2_REFUSED_STREAM);
    return;
  }
  stream->started = stream->running = true;
  running++;
  unfinished++;
}

// The answer may still be partly unsent. The stream then stays in the map, and `CloseStream`
// retires the request; if the stream closed first, that is done here. Either way it happens once.
void HTTP2Session::FinishTask(Stream& stream) {
  stream.running = false;
  Release(stream);
  running--;
  if (stream.closed) {
    Retire();
  }
}

void HTTP2Session::Retire() {
  if (--unfinished == 0 && connection.GetSite().Options().ReadTimeout > 0s) {
    connection.Wake();  // It is idle from now on.
  }
}

void HTTP2Session::CloseStream(const std::shared_ptr<Stream>& stream) {
  stream->closed = true;
  stream->changed.notify_all();
  if (!stream->started) {
    Release(*stream);
  } else if (!stream->running) {
    Retire();
  } else if (!stream->sentAll) {
    // Cancelled by another task, for those who listen to the context take locks of their own, and ours.
    connection.GetSite().StartTask([stream] { stream->Scope.Cancel(); });
  }
}

/// Gives back the stream's share of what the connection may hold.
void HTTP2Session::Release(Stream& stream) {
  // Exchanging for zero keeps a second call from giving anything back twice. Only the unread part
  // counts, since `Read` has reported the rest: of 10 bytes held with 4 read, 6 are consumed here.
  headBytesHeld -= std::exchange(stream.headSize, 0);
  nghttp2_session_consume_connection(library,
                                     std::exchange(stream.received, {}).size() - std::exchange(stream.readUpTo, 0));
}

// The contexts of the requests end with the connection's.
void HTTP2Session::Break() {
  broken = true;
  for (const auto& [id, stream] : std::exchange(streams, {})) {
    stream->closed = true;
    stream->changed.notify_all();
  }
}

Result<size_t> HTTP2Session::Read(const Context& ctx, Stream& stream, std::span<char> buffer) {
  const auto ready = [&stream] { return !stream.received.empty() || stream.receivedAll || stream.closed; };
  CancelScope limited;  // Destroyed after `lock`: it then waits for its timer, whose listener takes the mutex.
  Lock lock(mutex);
  if (!ready()) {
    // The stall limit starts anew with each wait, while `ReadDeadline` was fixed in `Start` for
    // the whole body. Both show as a timeout unless the caller's own context has ended.
    limited = ctx.WithDeadline(std::min(stream.ReadDeadline, connection.GetSite().StallDeadline()));
    TRY_OR(tasks::WaitUntil(limited, lock, stream.changed, ready), ctx.IsDone() ? error : Error(net::ErrTimeout));
  }
  if (stream.received.empty()) {
    return stream.receivedAll ? Result<size_t>(size_t{0}) : ErrStreamClosed;
  }
  const size_t count = stream.received.copy(buffer.data(), buffer.size(), stream.readUpTo);
  stream.readUpTo += count;
  // Drops the read part once it is at least half, so an erase never moves more than it removes. Of
  // 10 bytes, nothing moves after 4 are read; after 5, the other 5 do. A fully read buffer is
  // emptied too, so `received.empty()` means that nothing is unread.
  if (2 * stream.readUpTo >= stream.received.size()) {
    stream.received.erase(0, std::exchange(stream.readUpTo, 0));
  }
  nghttp2_session_consume(library, stream.ID, count);
  Flush(lock);
  return count;
}

Result<> HTTP2Session::SendInterimHead(Stream& stream, const FieldList& fields) {
  const std::vector<nghttp2_nv> pairs = AsPairs(fields);
  Lock lock(mutex);
  if (stream.closed) {
    return ErrStreamClosed;
  }
  TRY(Check(
      nghttp2_submit_headers(library, NGHTTP2_FLAG_NONE, stream.ID, nullptr, pairs.data(), pairs.size(), nullptr)));
  Flush(lock);
  return {};
}

// `unsent` points into the caller's `data`, so this may return only when everything is copied or
// the stream is closed and off the map. Hence the wait without a deadline: a client that takes
// nothing has its stream closed by `ResetStalledStreams`.
Result<> HTTP2Session::Send(Stream& stream, const FieldList& head, std::string_view data) {
  Lock lock(mutex);
  TRY(Offer(lock, stream, head, data));
  TRY(tasks::WaitUntil(Context::Background(), lock, stream.changed,
                       [&stream] { return stream.unsent.empty() || stream.closed; }));
  return stream.unsent.empty() ? Result<>() : ErrStreamClosed;
}

Result<> HTTP2Session::SendLast(Stream& stream, const FieldList& head, std::string_view data, FieldList trailer) {
  Lock lock(mutex);
  stream.trailer = std::move(trailer);
  stream.endPending = true;
  TRY(Offer(lock, stream, head, data));
  // The rest still lies in the caller's buffer. It is copied, and the view moved to the copy,
  // before the mutex is released, so `ProvideData` never sees a buffer that is gone.
  stream.leftBehind = stream.unsent;
  stream.unsent = stream.leftBehind;
  return {};
}

/// Sends what can be sent at once, and sees to it that the rest will not wait for ever.
Result<> HTTP2Session::Offer(Lock& lock, Stream& stream, const FieldList& head, std::string_view data) {
  if (stream.closed) {
    return ErrStreamClosed;
  }
  if (head.empty()) {
    nghttp2_session_resume_data(library, stream.ID);
  } else {
    // A head with nothing after it ends the stream itself, with no DATA frame. `endPending` is
    // tested last so that it is cleared only in that case; otherwise `ProvideData` needs it.
    const bool headEndsIt = data.empty() && stream.trailer.empty() && std::exchange(stream.endPending, false);
    const std::vector<nghttp2_nv> pairs = AsPairs(head);
    const nghttp2_data_provider provider{{}, Callbacks::ProvideData};
    TRY(Check(
        nghttp2_submit_response(library, stream.ID, pairs.data(), pairs.size(), headEndsIt ? nullptr : &provider)));
  }
  stream.unsent = data;
  stream.lastSent = tasks::Clock::System().Monotonic();
  Flush(lock);

  const Instant deadline = stream.HasUnsent() ? connection.GetSite().StallDeadline(stream.lastSent) : Never;
  // The loop's timer is set for a later check or for none, so the loop must run again to set it
  // earlier.
  if (deadline < nextStallCheck) {
    nextStallCheck = deadline;
    connection.Wake();
  }
  return {};
}

void HTTP2Session::Reset(Stream& stream) {
  Lock lock(mutex);
  if (!stream.closed) {
    nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream.ID, NGHTTP2_INTERNAL_ERROR);
    Flush(lock);
  }
}

}  // namespace lumeris::http::server
