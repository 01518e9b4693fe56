/*
 * Carries many gRPC calls over one HTTP/2 connection by driving an nghttp2 session. A caller
 * submits a request with `Open` and then waits on its stream in `Receive` or `AwaitHeader`, while
 * the event loop, through `Advance`, reads the socket and feeds the session, whose callbacks fill
 * the stream and wake the reader. One mutex guards the session and the streams; `Flush` lets go of
 * it during a write. A call ends in `Settle`, which stores its outcome and takes it out of
 * `streams`, and `Break` does this to all that are left when the connection ends.
 */
#include "base/grpc/connection.h"

#include <nghttp2/nghttp2.h>

#include <array>

#include "base/http/status.h"
#include "base/http/wire/http2.h"
#include "base/net/errors.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"

namespace lumeris::grpc {
namespace {

using http::wire::AsText;
using http::wire::Check;

/// What a server may send on a stream ahead of its reader.
constexpr uint32_t StreamWindow = 4 << 20;
/// The connection's window holds nobody back: it is given back as bytes arrive.
constexpr int32_t ConnectionWindow = 1 << 30;
/// For the head and the trailer of a call together.
constexpr size_t MaxFieldBytes = 1 << 20;

Error Unavailable(const Error& reason) {
  return Status(Code::Unavailable, errors::Format("the connection was lost: %w", reason));
}

Code CodeOfReset(uint32_t code) {
  switch (code) {
    case NGHTTP2_REFUSED_STREAM:
      return Code::Unavailable;
    case NGHTTP2_CANCEL:
      return Code::Canceled;
    case NGHTTP2_ENHANCE_YOUR_CALM:
      return Code::ResourceExhausted;
    case NGHTTP2_INADEQUATE_SECURITY:
      return Code::PermissionDenied;
    default:
      return Code::Internal;
  }
}

Code CodeOfHTTPStatus(uint64_t status) {
  switch (status) {
    case http::StatusBadRequest:
      return Code::Internal;
    case http::StatusUnauthorized:
      return Code::Unauthenticated;
    case http::StatusForbidden:
      return Code::PermissionDenied;
    case http::StatusNotFound:
      return Code::Unimplemented;
    case http::StatusTooManyRequests:
    case http::StatusBadGateway:
    case http::StatusServiceUnavailable:
    case http::StatusGatewayTimeout:
      return Code::Unavailable;
    default:
      return Code::Unknown;
  }
}

/// What stands in the way, such as a proxy, answers in plain HTTP.
Result<> CheckHead(const http::Header& head) {
  const uint64_t status = text::ParseUint(head.Get(":status"), 10, 16).Or(0);
  if (const std::string_view type = head.Get("Content-Type"); status != http::StatusOK || !wire::IsContentType(type)) {
    return Status(CodeOfHTTPStatus(status),
                  text::Format("the answer is not gRPC: HTTP status %d, type %q", status, type));
  }
  return {};
}

}  // namespace

/// The library calls these from within our calls, so with the mutex held. It may still speak of calls that are over.
struct Connection::Callbacks {
  static Connection& Of(void* self) { return *static_cast<Connection*>(self); }

  // Hands the library the next piece of the request, the prefix first. `sent` counts only bytes of
  // the body. With a 5-byte prefix, a body of 20,000 bytes and room for 16,384, the first call
  // copies 5 + 16,379 bytes and the second the other 3,621, which ends the request.
  static ssize_t ProvideRequest(nghttp2_session* /*library*/, int32_t id, uint8_t* buffer, size_t size, uint32_t* flags,
                                nghttp2_data_source* /*source*/, void* self) {
    Stream* stream = Of(self).Find(id);
    if (stream == nullptr) {
      return NGHTTP2_ERR_DEFERRED;  // Its reset is on the way.
    }
    auto& [prefix, body] = stream->request;
    char* const room = reinterpret_cast<char*>(buffer);
    const size_t ofPrefix = prefix.copy(room, size);
    prefix.erase(0, ofPrefix);
    const size_t ofBody = body.copy(room + ofPrefix, size - ofPrefix, stream->sent);
    stream->sent += ofBody;
    if (prefix.empty() && stream->sent == body.size()) {
      *flags |= NGHTTP2_DATA_FLAG_EOF;
      stream->sentAll = true;
      std::string().swap(body);
    }
    return static_cast<ssize_t>(ofPrefix + ofBody);
  }

  static int OnField(nghttp2_session* /*library*/, const nghttp2_frame* frame, const uint8_t* name, size_t nameSize,
                     const uint8_t* value, size_t valueSize, uint8_t /*flags*/, void* self) {
    Stream* stream = Of(self).Find(frame->hd.stream_id);
    if (stream == nullptr) {
      return 0;
    }
    // The overhead makes many tiny or empty fields count as well. The sum is not reset between
    // blocks.
    stream->fieldBytes += nameSize + valueSize + http::wire::FieldOverhead;
    if (stream->fieldBytes > MaxFieldBytes) {
      Of(self).Abort(*stream, Status(Code::ResourceExhausted, "the answer's metadata is too large"));
    } else {
      stream->arriving.Add(AsText(name, nameSize), AsText(value, valueSize));
    }
    return 0;
  }

  static int OnData(nghttp2_session* library, uint8_t /*flags*/, int32_t id, const uint8_t* data, size_t size,
                    void* self) {
    if (Stream* stream = Of(self).Find(id)) {
      Of(self).TakeData(*stream, AsText(data, size));
    }
    // Bytes for a call that is over are given back too, or cancelled calls would slowly use up the
    // window that all share.
    return nghttp2_session_consume_connection(library, size);
  }

  static int OnFrameReceived(nghttp2_session* /*library*/, const nghttp2_frame* frame, void* self) {
    if (frame->hd.type == NGHTTP2_GOAWAY) {
      Of(self).takesCalls = false;
    }
    Stream* stream = Of(self).Find(frame->hd.stream_id);
    // The library reports a frame after its fields or data, so a stream's last bytes have been fed
    // to it before its verdict is made.
    if (stream != nullptr && (frame->hd.type == NGHTTP2_HEADERS || http::wire::EndsStream(*frame))) {
      Of(self).TakeFields(*stream, http::wire::EndsStream(*frame));
    }
    return 0;
  }

  static int OnFrameNotSent(nghttp2_session* /*library*/, const nghttp2_frame* frame, int reason, void* self) {
    if (Stream* stream = Of(self).Find(frame->hd.stream_id); stream != nullptr && frame->hd.type == NGHTTP2_HEADERS) {
      const Code code = reason == NGHTTP2_ERR_FRAME_SIZE_ERROR ? Code::ResourceExhausted : Code::Unavailable;
      Of(self).Settle(*stream, Status(code, text::Format("the call was not sent: %s", nghttp2_strerror(reason))));
    }
    return 0;
  }

  static int OnStreamClosed(nghttp2_session* /*library*/, int32_t id, uint32_t code, void* self) {
    if (Stream* stream = Of(self).Find(id)) {
      const std::string message = text::Format("the stream was reset: %s", nghttp2_http2_strerror(code));
      Of(self).Settle(*stream, Status(CodeOfReset(code), message));
    }
    return 0;
  }

  static nghttp2_session* NewSession(Connection& self) {
    const auto callbacks = http::wire::NewCallbacks();
    nghttp2_session_callbacks_set_on_header_callback(callbacks.get(), OnField);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks.get(), OnData);
    nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks.get(), OnFrameReceived);
    nghttp2_session_callbacks_set_on_frame_not_send_callback(callbacks.get(), OnFrameNotSent);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks.get(), OnStreamClosed);
    nghttp2_session* library = nullptr;
    MUST(Check(nghttp2_session_client_new2(&library, callbacks.get(), &self, http::wire::NewOptions().get())));
    return library;
  }
};

Result<std::shared_ptr<Connection>> Connection::Start(std::unique_ptr<net::Conn> socket, const Context& open) {
  const auto self = std::make_shared<Connection>(std::move(socket));
  const std::array<nghttp2_settings_entry, 2> settings{{
      {NGHTTP2_SETTINGS_ENABLE_PUSH, 0},
      {NGHTTP2_SETTINGS_INITIAL_WINDOW_SIZE, StreamWindow},
  }};
  TRY(Check(nghttp2_submit_settings(self->library, NGHTTP2_FLAG_NONE, settings.data(), settings.size())));
  TRY(Check(nghttp2_session_set_local_window_size(self->library, NGHTTP2_FLAG_NONE, 0, ConnectionWindow)));
  TRY(TRY(net::EventLoops::ForClients())->Add(self->outbox.Descriptor(), self));
  // The callback holds a plain reference. A shared pointer would form a cycle with `closing`, and
  // the connection would stay alive until the channel closes.
  self->closing = open.OnDone([&connection = *self] { connection.Close(Status(Code::Canceled, ErrChannelClosed)); });
  return self;
}

Connection::Connection(std::unique_ptr<net::Conn> socket)
    : outbox(std::move(socket)), library(Callbacks::NewSession(*this)) {}

Connection::~Connection() {
  closing = {};
  nghttp2_session_del(library);
}

void Connection::Close(const Error& reason) {
  const Lock lock(mutex);
  Break(reason);
}

Result<> Connection::Open(const Fields& fields, const std::shared_ptr<Stream>& stream) {
  const std::vector<nghttp2_nv> pairs = http::wire::AsPairs(fields);
  const nghttp2_data_provider provider{.read_callback = Callbacks::ProvideRequest};
  Lock lock(mutex);
  if (broken) {
    return *broken;
  }
  // Only queues the request. The library asks for the body during `Flush`, by stream id, so the
  // stream must be in the map before that.
  stream->id = nghttp2_submit_request(library, nullptr, pairs.data(), pairs.size(), &provider, nullptr);
  if (stream->id < 0) {
    return Status(Code::Unavailable, Check(stream->id).Err());
  }
  // Stops long before the stream ids run out, for other callers may have been promised this connection already.
  constexpr int32_t LastWelcomeID = 1 << 30;
  // A client's ids are odd and rise by two, so this is first true at the 536,870,913th call, with
  // about as many ids still to spare.
  if (stream->id > LastWelcomeID) {
    takesCalls = false;
  }
  streams.emplace(stream->id, stream);
  Flush(lock);
  return {};
}

Result<std::optional<std::string>> Connection::Receive(Stream& stream) {
  // A unary call is ready only with its outcome, because a status that follows the message may
  // still fail it. A stream is ready with each message.
  const auto ready = [&stream] { return stream.outcome || (!stream.unary && stream.messages.Count() > 0); };
  Lock lock(mutex);
  if (!ready()) {
    stream.readerWaits = true;
    // All that is owed goes back, for the bytes held may be the start of a message larger than the
    // window: one of 5 MiB would otherwise stall after 4 MiB.
    ReturnWindow(stream, stream.windowOwed);
    Flush(lock);
    TRY(tasks::WaitUntil(Context::Background(), lock, stream.changed, ready));
    stream.readerWaits = false;
  }
  // A stream hands out the messages it has stored before it reports a failure; a failed unary call
  // reports only the failure.
  if (stream.outcome && (stream.unary || stream.messages.Count() == 0)) {
    TRY(*stream.outcome);
    return stream.messages.Take();
  }
  std::optional<std::string> message = stream.messages.Take();
  // Only the bytes still stored stay owed: with 300 owed and 100 held, 200 go back. `std::min`
  // keeps this from going below zero when some of the held bytes were given back early.
  ReturnWindow(stream, stream.windowOwed - std::min(stream.windowOwed, stream.messages.Held()));
  Flush(lock);
  return message;
}

Result<Metadata> Connection::AwaitHeader(Stream& stream) {
  Lock lock(mutex);
  TRY(tasks::WaitUntil(Context::Background(), lock, stream.changed, [&] { return stream.hasHead || stream.outcome; }));
  if (!stream.hasHead) {
    TRY(*stream.outcome);
  }
  return wire::MetadataOf(stream.Head);
}

void Connection::Cancel(Stream& stream, const Error& reason) {
  const Lock lock(mutex);
  if (!stream.outcome) {
    // Drops what is stored, so that the reader's next step meets the reason and not an old
    // message.
    stream.messages = wire::MessageReader(0);
    Abort(stream, reason);
    Wake();
  }
}

void Connection::Advance() {
  // What a server said before it left counts for more than a write that failed over that.
  const Result<> delivered = outbox.Deliver();
  const Result<> received = TakeInput();
  Lock lock(mutex);
  if (!received || !delivered) {
    Break(Unavailable(received ? delivered.Err() : received.Err()));
  }
  Flush(lock);
  // While another task is writing, the session can look finished before its last bytes are out;
  // that task then wakes the loop again.
  if (!flushing && nghttp2_session_want_read(library) == 0 && nghttp2_session_want_write(library) == 0) {
    Break(Status(Code::Unavailable, "the server has ended the connection, or does not keep to HTTP/2"));
  } else if (!takesCalls && streams.empty()) {
    Break(Status(Code::Unavailable, "the connection takes no more calls"));
  }
  if (broken) {
    StopWatching();
    outbox.Close();
  } else {
    // A socket is nearly always writable, so watching without a backlog would keep the loop
    // turning.
    WatchForWritable(outbox.HasBacklog());
  }
}

/// Fails when the connection has ended.
Result<> Connection::TakeInput() {
  std::array<char, 128 * 1024> input;
  for (;;) {
    const Result<size_t> count = outbox.ReadNow(input);
    if (count.Is(net::ErrWouldBlock)) {
      return {};
    }
    if (TRY(count) == 0) {
      return errors::New("the server has closed it");
    }
    Lock lock(mutex);
    if (broken) {
      return {};
    }
    const ssize_t taken = nghttp2_session_mem_recv(library, reinterpret_cast<const uint8_t*>(input.data()), *count);
    // A positive count of bytes becomes 0, so that `Check` sees only error codes.
    TRY(Check(static_cast<int>(std::min<ssize_t>(taken, 0))));
    Flush(lock);
    if (outbox.HasBacklog()) {
      lock.unlock();
      outbox.Deliver().Ignore();  // The next turn meets the failure again.
    }
  }
}

// The caller writes a few batches. The rest is left to the loop, or a busy connection would never let the caller go.
void Connection::Flush(Lock& lock) {
  // One writer at a time keeps the batches in order while the mutex is released. Frames queued by
  // others meanwhile are picked up by the writer's next round. As the lock may be dropped here,
  // callers must look at shared state afresh afterwards.
  if (std::exchange(flushing, true)) {
    return;
  }
  int batches = 0;
  for (; batches < http::wire::BatchesPerFlush && !broken && !outbox.HasBacklog(); batches++) {
    const Result<std::string> output = http::wire::TakeOutput(library);
    if (!output) {
      Break(Unavailable(output.Err()));
    }
    if (!output || output->empty()) {
      break;
    }
    lock.unlock();
    const Result<> written = outbox.Write(Context::Background(), *output);
    lock.lock();
    if (!written) {
      // The loop reads what the server has sent until then, meets the end, and fails the other calls.
      takesCalls = false;
      outbox.CloseWrite();
      break;
    }
  }
  flushing = false;
  const bool isOver = !broken && nghttp2_session_want_read(library) == 0;
  // The loop must take over what remains, watch for room, or close. Without a batch written there
  // is no wake, or the loop's own flush against a standing backlog would wake it again and again.
  if (batches == http::wire::BatchesPerFlush || (batches > 0 && (outbox.HasBacklog() || isOver))) {
    Wake();
  }
}

void Connection::Break(const Error& reason) {
  if (broken) {
    return;
  }
  broken = reason;
  takesCalls = false;
  while (!streams.empty()) {
    Settle(*streams.begin()->second, reason);
  }
  Wake();
}

// Null once a call is settled, and for frames of the connection itself, whose id is 0.
Stream* Connection::Find(int32_t id) {
  const auto found = streams.find(id);
  return found != streams.end() ? found->second.get() : nullptr;
}

// The window comes back when the reader takes a message. While it waits for one, the window comes back at once, since
// that message may be larger than the window.
void Connection::TakeData(Stream& stream, std::string_view bytes) {
  const bool isAwaited = stream.readerWaits && stream.messages.Count() == 0;
  if (Result<> fed = stream.messages.Feed(bytes); !fed) {
    Abort(stream, std::move(fed));
    return;
  }
  // Catches a second message as soon as it starts. One whole message with nothing after it gives 1
  // > 1 and passes; a further byte makes `Finish` fail, and 1 > 0 aborts.
  if (stream.unary && stream.messages.Count() > (stream.messages.Finish() ? 1 : 0)) {
    Abort(stream, Status(Code::Internal, "the answer has more than one message"));
    return;
  }
  stream.windowOwed += bytes.size();
  if (isAwaited) {
    ReturnWindow(stream, bytes.size());
  }
  if (!stream.unary && stream.messages.Count() > 0) {
    stream.changed.notify_all();
  }
}

// `count` must be at most `windowOwed`, as the callers ensure. A settled stream gets nothing back,
// since nothing more is read for it.
void Connection::ReturnWindow(Stream& stream, size_t count) {
  if (count > 0 && !stream.outcome) {
    stream.windowOwed -= count;
    nghttp2_session_consume_stream(library, stream.id, count);
  }
}

/// A block of fields is complete, or the stream ends without one.
void Connection::TakeFields(Stream& stream, bool last) {
  http::Header fields = std::exchange(stream.arriving, {});
  if (last) {
    stream.Trailer = std::move(fields);
    // The status may come before the request is out.
    stream.sentAll ? Settle(stream, Verdict(stream)) : Abort(stream, Verdict(stream));
    return;
  }
  // Informational answers such as 100 come ahead of the real head and are dropped.
  if (fields.Get(":status").starts_with('1')) {
    return;
  }
  if (Result<> checked = CheckHead(fields); !checked) {
    Abort(stream, std::move(checked));
    return;
  }
  stream.Head = std::move(fields);
  stream.hasHead = true;
  if (!stream.unary) {
    stream.changed.notify_all();
  }
}

Result<> Connection::Verdict(const Stream& stream) const {
  const std::optional<Result<>> status = wire::StatusOf(stream.Trailer);
  if (!status) {
    // When no head came, the only block of fields is judged as one, so a bare HTTP 503 becomes
    // `Unavailable` and not `Internal`.
    TRY(stream.hasHead ? Result<>() : CheckHead(stream.Trailer));
    return Status(Code::Internal, "the answer ended without a status");
  }
  TRY(*status);
  TRY(stream.messages.Finish());
  if (stream.unary && stream.messages.Count() == 0) {
    return Status(Code::Internal, "the answer has no message");
  }
  return {};
}

// Needs the mutex held. Afterwards no callback finds the stream, which keeps the outcome from
// being overwritten. The erase comes last because the map may hold the final reference.
void Connection::Settle(Stream& stream, Result<> outcome) {
  stream.outcome = std::move(outcome);
  stream.changed.notify_all();
  streams.erase(stream.id);
}

/// Settles a call of which the server would go on to send or expect more.
void Connection::Abort(Stream& stream, Result<> outcome) {
  nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream.id, NGHTTP2_CANCEL);
  Settle(stream, std::move(outcome));
}

}  // namespace lumeris::grpc
