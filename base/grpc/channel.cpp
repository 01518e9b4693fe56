/*
 * The caller's side of gRPC over one shared connection, which is dialled when a call first needs
 * it and replaced when it takes no more calls. `Open` runs the interceptors, encodes the request,
 * finds a connection and attaches a stream to the call. Receiving then goes through `ClientStream`
 * to its `Call`. Success, failure and abandonment all end in `Report`, which keeps the outcome,
 * fills in the caller's header and trailer and tells the listeners.
 */
#include "base/grpc/channel.h"

#include <ranges>

#include "base/grpc/connection.h"
#include "base/http/wire/head.h"
#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/text/strings.h"

namespace lumeris::grpc {
namespace {

Fields RequestFields(const OutgoingCall& call, std::string_view authority) {
  Fields fields = {{":method", "POST"},
                   {":scheme", "http"},
                   {":path", std::string(call.Method)},
                   {":authority", std::string(authority)},
                   {"content-type", std::string(wire::ContentType)},
                   {"te", "trailers"}};
  // The field carries the time that is left, not a point in time, so it is worked out as the
  // request goes out. Without a deadline it is left out.
  if (const Instant deadline = call.Ctx.Deadline(); deadline != Never) {
    fields.emplace_back("grpc-timeout", wire::FormatTimeout(deadline - tasks::Clock::System().Monotonic()));
  }
  http::Header more;
  wire::AddMetadata(more, call.Metadata);
  for (const auto& [name, value] : more) {
    // HTTP/2 demands lower-case field names.
    http::wire::AppendFieldValue(fields.emplace_back(text::AsciiLower(name), "").second, value);
  }
  return fields;
}

Error StatusOfContext(const Error& error) {
  return Status(CodeOf(error), error);
}

}  // namespace

/// The caller's side of a call: what ties it to its context, and who is to hear of its end.
class ClientStream::Call {
 public:
  Call(const Context& ctx, std::string_view method, const CallOptions& options)
      : Outgoing{ctx, method, options.Metadata}, header(options.Header), trailer(options.Trailer) {}

  ~Call() {
    // A call that is dropped before its end counts as cancelled, so that its stream is released
    // and its listeners still hear of an end.
    if (!ending) {
      // What the options point to may be gone by now.
      header = trailer = nullptr;
      std::ignore = End(StatusOfContext(ErrCanceled));
    }
  }

  void Attach(std::shared_ptr<Connection> carrier, std::shared_ptr<Stream> opened) {
    connection = std::move(carrier);
    stream = std::move(opened);
    // Comes last, because the function uses both members set above and the context may be done
    // already.
    cancellation =
        Outgoing.Ctx.OnDone([this] { connection->Cancel(*stream, StatusOfContext(Outgoing.Ctx.Check().Err())); });
  }

  /// False at the end of a call that succeeded.
  Result<bool> Receive(protobuf::Message& message) {
    // A call that has ended keeps giving the same answer: its error, or false after success.
    if (ending) {
      TRY(*ending);
      return false;
    }
    const std::optional<std::string> bytes = TRY_OR(connection->Receive(*stream), End(error));
    if (bytes) {
      TRY_OR(wire::Decode(*bytes, message), End(error));
    } else {
      End();
    }
    return bytes.has_value();
  }

  Result<Metadata> AwaitHeader() { return connection->AwaitHeader(*stream); }
  Metadata Trailer() const { return ending ? wire::MetadataOf(stream->Trailer) : Metadata(); }

  void End() { Report({}); }

  /// Returns the error that the caller is to see.
  Error End(Error error) {
    // The server's timer may ring before ours. That is no other failure than the context's own.
    const Code code = CodeOf(error);
    // Gives the caller one error for an expired deadline, whichever side noticed first. With a
    // deadline at 5 s, a server's DeadlineExceeded read at 5.01 s becomes the context's own, while
    // one read at 4.9 s stays as it is. A cancellation by the caller is left alone.
    if ((code == Code::DeadlineExceeded || code == Code::Canceled) && !error.Is(ErrCanceled) &&
        Outgoing.Ctx.Deadline() <= tasks::Clock::System().Monotonic()) {
      error = StatusOfContext(ErrDeadlineExceeded);
    }
    // There is no stream when the call failed before `Attach`.
    if (stream) {
      connection->Cancel(*stream, error);
    }
    Report(error);
    return error;
  }

  OutgoingCall Outgoing;

 private:
  void Report(const Result<>& outcome) {
    // Set before the listeners run, and it also keeps the destructor from reporting a second end.
    ending = outcome;
    if (header != nullptr) {
      *header = stream ? wire::MetadataOf(stream->Head) : Metadata();
    }
    if (trailer != nullptr) {
      *trailer = stream ? wire::MetadataOf(stream->Trailer) : Metadata();
    }
    // In reverse, so that the interceptor that registered last hears first, as with nested calls.
    for (auto& listener : std::views::reverse(Outgoing.OnEnd)) {
      listener(outcome);
    }
    Outgoing.OnEnd.clear();
  }

  Metadata* header;
  Metadata* trailer;
  std::optional<Result<>> ending;
  std::shared_ptr<Connection> connection;
  std::shared_ptr<Stream> stream;
  // Declared last and so destroyed first, while the connection and stream that its function uses
  // still exist.
  Subscription cancellation;
};

ClientStream::ClientStream(std::unique_ptr<Call> call) : call(std::move(call)) {}
ClientStream::ClientStream(ClientStream&&) noexcept = default;
ClientStream& ClientStream::operator=(ClientStream&&) noexcept = default;
ClientStream::~ClientStream() = default;

Result<> ClientStream::RecvMsg(protobuf::Message& message) {
  return TRY(call->Receive(message)) ? Result<>() : io::ErrEOF;
}

Result<Metadata> ClientStream::Header() {
  return call->AwaitHeader();
}

Metadata ClientStream::Trailer() const {
  return call->Trailer();
}

const Context& ClientStream::Ctx() const {
  return call->Outgoing.Ctx;
}

Channel::Channel(net::Network network, std::string address, ChannelOptions options)
    : network(network), address(std::move(address)), options(std::move(options)) {}

// A unary stream gives its message only when it has ended well, and with exactly one.
Result<> Channel::Invoke(const Context& ctx, std::string_view method, const protobuf::Message& request,
                         protobuf::Message& response, const CallOptions& callOptions) {
  ClientStream stream = TRY(Open(ctx, method, request, callOptions, /*unary=*/true));
  TRY(stream.RecvMsg(response));
  // No further receive is needed to learn the outcome, so success is reported here.
  stream.call->End();
  return {};
}

Result<ClientStream> Channel::Open(const Context& ctx, std::string_view method, const protobuf::Message& request,
                                   const CallOptions& callOptions, bool unary) {
  auto call = std::make_unique<ClientStream::Call>(ctx, method, callOptions);
  // Even a call that never got a stream is ended properly, since interceptors may have registered
  // listeners before the failure.
  TRY_OR(Begin(*call, request, unary), call->End(error));
  return ClientStream(std::move(call));
}

Result<> Channel::Begin(ClientStream::Call& call, const protobuf::Message& request, bool unary) {
  OutgoingCall& outgoing = call.Outgoing;
  for (const ClientInterceptor& intercept : options.Interceptors) {
    TRY_OR(intercept(outgoing), error.As<StatusError>() != nullptr ? error : Status(CodeOf(error), error));
  }
  // Checked after the interceptors, which may have taken a while.
  TRY_OR(outgoing.Ctx.Check(), StatusOfContext(error));
  // Encoded before connecting, so a request over the size limit fails without dialling.
  wire::Frame frame = TRY(wire::Encode(request, options.MaxSendSize));
  std::shared_ptr<Connection> carrier = TRY(Connect(outgoing.Ctx));

  auto stream = std::make_shared<Stream>(std::move(frame), unary, options.MaxReceiveSize);
  // The path of a Unix socket would be no proper authority.
  TRY(carrier->Open(RequestFields(outgoing, network == net::Network::Unix ? "localhost" : address), stream));
  call.Attach(std::move(carrier), std::move(stream));
  return {};
}

// Only the pointer is copied under the lock. The connection is questioned without it, so other
// calls needn't wait for the answer.
std::shared_ptr<Connection> Channel::Usable() {
  std::unique_lock lock(mutex);
  std::shared_ptr<Connection> current = connection;
  lock.unlock();
  return current && current->TakesCalls() ? current : nullptr;
}

Result<std::shared_ptr<Connection>> Channel::Connect(const Context& ctx) {
  if (std::shared_ptr<Connection> current = Usable()) {
    return current;
  }
  // Ends with the caller's context or with the channel, whichever comes first. `failure` then
  // tells the two apart, the caller's context taking precedence; anything else is Unavailable.
  const CancelScope attempt = ctx.WithCancel();
  const Subscription closing = open.OnDone([&attempt] { attempt.Cancel(); });
  const auto failure = [&](const Error& error) {
    if (ctx.IsDone()) {
      return StatusOfContext(ctx.Check().Err());
    }
    return open.IsDone() ? Status(Code::Canceled, ErrChannelClosed) : Status(Code::Unavailable, error);
  };

  // One call dials at a time, and those that wait can still be cancelled. `mutex` stays free
  // meanwhile.
  const auto alone = TRY_OR(dialling.Lock(attempt), failure(error));
  // Asked again, because another call may have connected while this one waited.
  if (std::shared_ptr<Connection> current = Usable()) {
    return current;
  }
  TRY_OR(attempt.Check(), failure(error));
  std::unique_ptr<net::Conn> socket = TRY_OR(net::Dial(attempt, network, address), failure(error));
  // Tied to the channel's scope and not to `attempt`, because the connection outlives the call
  // that dialled it.
  std::shared_ptr<Connection> fresh = TRY_OR(Connection::Start(std::move(socket), open), failure(error));
  const std::lock_guard lock(mutex);
  // Calls on the previous connection share its ownership and can go on using it.
  connection = fresh;
  return fresh;
}

}  // namespace lumeris::grpc
