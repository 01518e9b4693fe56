#include "base/http/server/http2_session.h"

#include <nghttp2/nghttp2.h>

#include <array>

#include "base/http/wire/head.h"
#include "base/http/wire/http2.h"
#include "base/net/errors.h"
#include "base/tasks/wait.h"

namespace lumeris::http::server {
namespace {

using wire::AsPairs;
using wire::AsText;
using wire::EndsStream;

constexpr errors::Named ErrStreamClosed{"http2: stream closed"};

constexpr uint32_t MaxStreams = 250;
/// The task of a stream that the client has reset may run on, and counts against this instead.
constexpr size_t MaxTasks = 2 * MaxStreams;
/// What a client may send ahead of the handlers' reading.
constexpr uint32_t StreamWindow = 1 << 20;
constexpr int32_t ConnectionWindow = 4 << 20;
/// A few compressed bytes can stand for a huge head, so all requests of a connection share room for this many.
constexpr size_t LargestHeadsHeld = 4;
constexpr size_t FieldOverhead = 32;
/// Frames that pile up for a client that asks and does not read.
constexpr size_t MaxQueuedFrames = 10'000;
constexpr size_t OutputBatchSize = 64 * 1024;

Result<> Check(int code) {
  if (code != 0) {
    return errors::Format("http2: %s", nghttp2_strerror(code));
  }
  return {};
}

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
    if (Stream* stream = Of(self).Find(frame->hd.stream_id); stream != nullptr && OpensRequest(*frame)) {
      Of(self).AddField(*stream, AsText(name, nameSize), AsText(value, valueSize));
    }
    return 0;
  }

  static int OnData(nghttp2_session* library, uint8_t /*flags*/, int32_t id, const uint8_t* data, size_t size,
                    void* self) {
    Stream* stream = Of(self).Find(id);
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

  static ssize_t ProvideData(nghttp2_session* /*library*/, int32_t id, uint8_t* buffer, size_t size, uint32_t* flags,
                             nghttp2_data_source* /*source*/, void* self) {
    Stream* stream = Of(self).Find(id);
    if (stream == nullptr || (stream->unsent.empty() && !stream->endPending)) {
      return NGHTTP2_ERR_DEFERRED;
    }
    const size_t count = stream->unsent.copy(reinterpret_cast<char*>(buffer), size);
    stream->unsent.remove_prefix(count);
    if (stream->unsent.empty()) {
      *flags |= std::exchange(stream->endPending, false) ? NGHTTP2_DATA_FLAG_EOF : NGHTTP2_DATA_FLAG_NONE;
      stream->changed.notify_all();
    }
    return static_cast<ssize_t>(count);
  }

  static nghttp2_session* NewSession(HTTP2Session& self) {
    nghttp2_session_callbacks* callbacks = nullptr;
    MUST(Check(nghttp2_session_callbacks_new(&callbacks)));
    const std::shared_ptr<void> callbacksOwner(callbacks, nghttp2_session_callbacks_del);
    nghttp2_session_callbacks_set_on_begin_headers_callback(callbacks, OnBeginHeaders);
    nghttp2_session_callbacks_set_on_header_callback(callbacks, OnHeader);
    nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, OnData);
    nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, OnFrameReceived);
    nghttp2_session_callbacks_set_on_frame_send_callback(callbacks, OnFrameSent);
    nghttp2_session_callbacks_set_on_frame_not_send_callback(callbacks, OnFrameNotSent);
    nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, OnStreamClosed);

    nghttp2_option* options = nullptr;
    MUST(Check(nghttp2_option_new(&options)));
    const std::shared_ptr<void> optionsOwner(options, nghttp2_option_del);
    nghttp2_option_set_no_auto_window_update(options, 1);
    nghttp2_option_set_no_closed_streams(options, 1);

    nghttp2_session* library = nullptr;
    MUST(Check(nghttp2_session_server_new2(&library, callbacks, &self, options)));
    return library;
  }
};

std::unique_ptr<Protocol> NewHTTP2(Connection& connection) {
  return std::make_unique<HTTP2Session>(connection);
}

HTTP2Session::HTTP2Session(Connection& connection) : connection(connection), library(Callbacks::NewSession(*this)) {
  const std::array<nghttp2_settings_entry, 3> settings{{
      {NGHTTP2_SETTINGS_MAX_CONCURRENT_STREAMS, MaxStreams},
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
    if (broken || arrival == Connection::Arrival::End ||
        nghttp2_session_mem_recv(library, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()) < 0 ||
        nghttp2_session_get_outbound_queue_size(library) > MaxQueuedFrames) {
      Break();
      return Next::Close;
    }
    input.Consume(bytes.size());
    if (const Next next = Sequel(lock); next != Next::Wait || arrival == Connection::Arrival::Nothing) {
      return next;
    }
  }
}

Next HTTP2Session::Sequel(Lock& lock) {
  if (connection.GetSite().IsStopping() && !std::exchange(goingAway, true)) {
    nghttp2_submit_goaway(library, NGHTTP2_FLAG_NONE, nghttp2_session_get_last_proc_stream_id(library),
                          NGHTTP2_NO_ERROR, nullptr, 0);
  }
  if (running > 0 && std::exchange(timingIdleness, false)) {
    connection.SuspendReadTimeout();
  } else if (running == 0 && !std::exchange(timingIdleness, true)) {
    connection.RestartReadTimeout();
  }
  Flush(lock);
  if (!IsOver()) {
    return Next::Wait;
  }
  Break();
  return Next::Linger;
}

bool HTTP2Session::IsOver() const {
  const bool libraryIsDone = nghttp2_session_want_read(library) == 0 && nghttp2_session_want_write(library) == 0;
  return !flushing && (broken || libraryIsDone || (goingAway && running == 0));
}

// The caller writes one batch. What has piled up meanwhile goes to a task, or a busy connection would never let the
// caller go.
void HTTP2Session::Flush(Lock& lock) {
  if (flushing) {
    return;
  }
  flushing = true;
  WriteOut(lock, TakeOutput());
  std::string rest = TakeOutput();
  if (rest.empty()) {
    EndFlush();
    return;
  }
  auto writeRest = [this, owner = connection.shared_from_this(), output = std::move(rest)]() mutable {
    Lock held(mutex);
    for (; !output.empty(); output = TakeOutput()) {
      WriteOut(held, output);
    }
    EndFlush();
  };
  if (!connection.GetSite().StartTask(std::move(writeRest))) {
    Break();
    EndFlush();
  }
}

std::string HTTP2Session::TakeOutput() {
  std::string output;
  while (!broken && output.size() < OutputBatchSize) {
    const uint8_t* bytes = nullptr;
    const ssize_t size = nghttp2_session_mem_send(library, &bytes);
    if (size == 0) {
      break;
    }
    if (size < 0) {
      Break();
    } else {
      output += AsText(bytes, static_cast<size_t>(size));
    }
  }
  return output;
}

void HTTP2Session::WriteOut(Lock& lock, std::string_view output) {
  if (output.empty()) {
    return;
  }
  lock.unlock();
  const Result<> sent = connection.Send(output);
  lock.lock();
  if (!sent) {
    Break();
  }
}

void HTTP2Session::EndFlush() {
  flushing = false;
  if (IsOver()) {
    connection.Wake();
  }
}

Stream* HTTP2Session::Find(int32_t id) {
  const auto found = streams.find(id);
  return found != streams.end() ? found->second.get() : nullptr;
}

void HTTP2Session::AddField(Stream& stream, std::string_view name, std::string_view value) {
  const size_t limit = connection.GetSite().Options().MaxHeaderBytes;
  const size_t size = name.size() + value.size() + FieldOverhead;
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
  auto serve = [this, owner = connection.shared_from_this(), stream] {
    ServeStream(connection, *this, *stream);
    Lock lock(mutex);
    FinishTask(*stream);
    Flush(lock);
  };
  if (goingAway || running >= MaxTasks || !connection.GetSite().StartTask(std::move(serve))) {
    nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream->ID, NGHTTP2_REFUSED_STREAM);
    return;
  }
  stream->started = stream->running = true;
  running++;
}

void HTTP2Session::FinishTask(Stream& stream) {
  stream.running = false;
  Release(stream);
  if (--running == 0 && connection.GetSite().Options().ReadTimeout > 0s) {
    connection.Wake();  // It is idle from now on.
  }
}

void HTTP2Session::CloseStream(const std::shared_ptr<Stream>& stream) {
  stream->closed = true;
  stream->changed.notify_all();
  if (!stream->started) {
    Release(*stream);
  } else if (stream->running && !stream->sentAll) {
    // Not from here: those who listen to the context take locks of their own, and ours.
    connection.GetSite().StartTask([stream] { stream->Scope.Cancel(); });
  }
}

/// Gives back the stream's share of what the connection may hold.
void HTTP2Session::Release(Stream& stream) {
  headBytesHeld -= std::exchange(stream.headSize, 0);
  nghttp2_session_consume_connection(library, std::exchange(stream.received, {}).size());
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
  const CancelScope limited = ctx.WithDeadline(stream.ReadDeadline);
  Lock lock(mutex);
  const Result<> waited = tasks::WaitUntil(limited, lock, stream.changed, [&stream] {
    return !stream.received.empty() || stream.receivedAll || stream.closed;
  });
  if (!waited) {
    return ctx.IsDone() ? waited.Err() : Error(net::ErrTimeout);
  }
  if (stream.received.empty()) {
    return stream.receivedAll ? Result<size_t>(size_t{0}) : ErrStreamClosed;
  }
  const size_t count = stream.received.copy(buffer.data(), buffer.size());
  stream.received.erase(0, count);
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

Result<> HTTP2Session::Send(Stream& stream, const FieldList& head, std::string_view data, bool last) {
  const std::vector<nghttp2_nv> pairs = AsPairs(head);
  Lock lock(mutex);
  if (stream.closed) {
    return ErrStreamClosed;
  }
  const bool headEndsIt = !head.empty() && data.empty() && last;
  if (head.empty()) {
    nghttp2_session_resume_data(library, stream.ID);
  } else {
    const nghttp2_data_provider provider{{}, Callbacks::ProvideData};
    TRY(Check(
        nghttp2_submit_response(library, stream.ID, pairs.data(), pairs.size(), headEndsIt ? nullptr : &provider)));
  }
  stream.unsent = data;
  stream.endPending = last && !headEndsIt;
  Flush(lock);

  const auto taken = [&stream] { return stream.unsent.empty() && !stream.endPending; };
  TRY(tasks::WaitUntil(Context::Background(), lock, stream.changed, [&] { return taken() || stream.closed; }));
  return taken() ? Result<>() : ErrStreamClosed;
}

void HTTP2Session::Reset(Stream& stream) {
  Lock lock(mutex);
  if (!stream.closed) {
    nghttp2_submit_rst_stream(library, NGHTTP2_FLAG_NONE, stream.ID, NGHTTP2_INTERNAL_ERROR);
    Flush(lock);
  }
}

}  // namespace lumeris::http::server
