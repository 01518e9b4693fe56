#include "base/grpc/connection.h"

#include <nghttp2/nghttp2.h>

#include "base/http/wire/http2.h"
#include "base/io/io.h"
#include "base/net/errors.h"

namespace lumeris::grpc {
namespace {

using http::wire::AsText;

constexpr size_t MaxBodySize = (4 << 20) + 5;

Error SessionError(ssize_t code) {
  return errors::Format("grpc: %s", nghttp2_strerror(static_cast<int>(code)));
}

}  // namespace

/// Frames of any stream but the current one are left over from earlier calls, and are ignored.
struct Connection::Callbacks {
  static Stream* Current(void* connection, int32_t id) {
    Stream& stream = static_cast<Connection*>(connection)->stream;
    return id != 0 && id == stream.ID ? &stream : nullptr;
  }

  static ssize_t ReadRequest(nghttp2_session*, int32_t id, uint8_t* buffer, size_t size, uint32_t* flags,
                             nghttp2_data_source*, void* connection) {
    Stream* stream = Current(connection, id);
    if (stream == nullptr || stream->IsAnswered) {
      // The server has answered before it had the whole request. This resets the stream.
      return NGHTTP2_ERR_TEMPORAL_CALLBACK_FAILURE;
    }
    const size_t count = stream->Request.copy(reinterpret_cast<char*>(buffer), size, stream->Sent);
    stream->Sent += count;
    if (stream->Sent == stream->Request.size()) {
      *flags |= NGHTTP2_DATA_FLAG_EOF;
    }
    return static_cast<ssize_t>(count);
  }

  static int OnField(nghttp2_session*, const nghttp2_frame* frame, const uint8_t* nameBytes, size_t nameSize,
                     const uint8_t* value, size_t valueSize, uint8_t, void* connection) {
    if (Stream* stream = Current(connection, frame->hd.stream_id)) {
      const std::string_view name = AsText(nameBytes, nameSize);
      if (name == ":status") {
        stream->Reply.HTTPStatus = AsText(value, valueSize);
      } else if (name == "grpc-status") {
        stream->Reply.Status = AsText(value, valueSize);
      } else if (name == "grpc-message") {
        stream->Reply.Message = AsText(value, valueSize);
      }
    }
    return 0;
  }

  static int OnData(nghttp2_session*, uint8_t, int32_t id, const uint8_t* data, size_t size, void* connection) {
    if (Stream* stream = Current(connection, id)) {
      if (stream->Reply.Body.size() + size > MaxBodySize) {
        stream->Failure = errors::Format("grpc: %w", Error(io::ErrTooLarge));
      } else {
        stream->Reply.Body += AsText(data, size);
      }
    }
    return 0;
  }

  static int OnFrame(nghttp2_session*, const nghttp2_frame* frame, void* connection) {
    if (Stream* stream = Current(connection, frame->hd.stream_id);
        stream != nullptr && http::wire::EndsStream(*frame)) {
      stream->IsAnswered = true;
    }
    return 0;
  }

  static int OnStreamClosed(nghttp2_session*, int32_t id, uint32_t code, void* connection) {
    if (Stream* stream = Current(connection, id); stream != nullptr && !stream->IsAnswered) {
      stream->Failure = errors::Format("grpc: the stream was reset: %s", nghttp2_http2_strerror(code));
    }
    return 0;
  }
};

Connection::Connection(std::unique_ptr<net::Conn> conn) : conn(std::move(conn)) {
  nghttp2_session_callbacks* callbacks = nullptr;
  if (nghttp2_session_callbacks_new(&callbacks) != 0) {
    throw std::bad_alloc();
  }
  nghttp2_session_callbacks_set_on_header_callback(callbacks, Callbacks::OnField);
  nghttp2_session_callbacks_set_on_data_chunk_recv_callback(callbacks, Callbacks::OnData);
  nghttp2_session_callbacks_set_on_frame_recv_callback(callbacks, Callbacks::OnFrame);
  nghttp2_session_callbacks_set_on_stream_close_callback(callbacks, Callbacks::OnStreamClosed);
  const int created = nghttp2_session_client_new(&session, callbacks, this);
  nghttp2_session_callbacks_del(callbacks);

  const nghttp2_settings_entry noPush{NGHTTP2_SETTINGS_ENABLE_PUSH, 0};
  if (created != 0 || nghttp2_submit_settings(session, NGHTTP2_FLAG_NONE, &noPush, 1) != 0) {
    nghttp2_session_del(session);
    throw std::bad_alloc();
  }
}

Connection::~Connection() {
  nghttp2_session_del(session);
}

bool Connection::IsUsable(const Context& ctx) {
  while (!ctx.IsDone()) {
    if (const Result<> received = Receive(conn->ReadNow(input)); !received) {
      return received.Is(net::ErrWouldBlock) && nghttp2_session_check_request_allowed(session) != 0;
    }
  }
  return false;
}

Result<Reply> Connection::Exchange(const Context& ctx, const Fields& fields, std::string body) {
  const std::vector<nghttp2_nv> pairs = http::wire::AsPairs(fields);
  const nghttp2_data_provider provider{.read_callback = Callbacks::ReadRequest};
  const int32_t id = nghttp2_submit_request(session, nullptr, pairs.data(), pairs.size(), &provider, nullptr);
  if (id < 0) {
    return SessionError(id);
  }
  stream = {.ID = id, .Request = std::move(body)};
  while (!stream.IsAnswered && !stream.Failure) {
    TRY(ctx.Check());
    TRY(Flush(ctx));
    if (!stream.Failure) {
      TRY(Receive(conn->Read(ctx, input)));
    }
  }
  Stream ended = std::exchange(stream, {});
  if (ended.Failure) {
    return *ended.Failure;
  }
  return std::move(ended.Reply);
}

Result<> Connection::Flush(const Context& ctx) {
  while (true) {
    const uint8_t* bytes = nullptr;
    const ssize_t size = nghttp2_session_mem_send(session, &bytes);
    if (size < 0) {
      return SessionError(size);
    }
    if (size == 0) {
      break;
    }
    TRY(conn->Write(ctx, AsText(bytes, static_cast<size_t>(size))));
  }
  if (nghttp2_session_want_read(session) == 0) {
    return errors::New("grpc: the server does not keep to HTTP/2, or has ended the connection");
  }
  return {};
}

Result<> Connection::Receive(Result<size_t> count) {
  if (TRY(count) == 0) {
    return errors::New("grpc: the server closed the connection", io::ErrUnexpectedEOF);
  }
  const ssize_t taken = nghttp2_session_mem_recv(session, reinterpret_cast<const uint8_t*>(input.data()), *count);
  if (taken < 0) {
    return SessionError(taken);
  }
  return {};
}

}  // namespace lumeris::grpc
