/*
 * Answers gRPC calls on top of an HTTP/2 server. `Handle` turns away whatever is not gRPC, puts a
 * `ServerCall` on its stack and lets `Dispatch` find the method, apply the deadline, read the one
 * request and pass it through the interceptors to the method. An error or an exception on that way
 * becomes the outcome that `Finish` writes as the status. Along the way the call's `ctx` is
 * replaced by derived ones, and `headerSent` decides whether metadata and status can still go into
 * the header.
 */
#include "base/grpc/server.h"

#include <google/protobuf/message.h>

#include <array>

#include "base/errors/guard.h"
#include "base/http/reply.h"
#include "base/logging/logger.h"
#include "base/text/strings.h"

namespace lumeris::grpc {
namespace {

constexpr ContextKey<ServerCall*> CallKey;

/// As good as no limit.
constexpr uint32_t MaxCalls = 1 << 30;

/// The one message of a request's body.
Result<std::string> ReadRequest(const http::Request& request, size_t limit) {
  if (const std::string_view encoding = request.Header.Get("Grpc-Encoding");
      !encoding.empty() && encoding != "identity") {
    return Status(Code::Unimplemented, text::Format("the compression %q is not supported", encoding));
  }
  wire::MessageReader reader(limit);
  std::array<char, 64 * 1024> buffer;
  // Reads on after the first message, for only the end of the body shows that no second one
  // follows. Without a body the count stays 0 and fails below.
  while (request.Body && reader.Count() <= 1) {
    const size_t count = TRY(request.Body->Read(buffer));
    if (count == 0) {
      TRY(reader.Finish());
      break;
    }
    TRY(reader.Feed({buffer.data(), count}));
  }
  if (reader.Count() != 1) {
    return Status(Code::Internal, "a request must have exactly one message");
  }
  return *reader.Take();
}

}  // namespace

ServerCall* ServerCall::Of(const Context& ctx) {
  ServerCall* const* call = ctx.Value(CallKey);
  return call != nullptr ? *call : nullptr;
}

Result<> ServerCall::SetHeader(const grpc::Metadata& metadata) {
  if (headerSent) {
    return Status(Code::Internal, "the header has been sent already");
  }
  // `Finish` needs to know this even if nothing was sent: these fields then go in a header of
  // their own, apart from the trailer.
  hasHeader |= !metadata.empty();
  wire::AddMetadata(writer.Header(), metadata);
  return {};
}

Result<> ServerCall::SendHeader(const grpc::Metadata& metadata) {
  TRY(SetHeader(metadata));
  return Flush();
}

Result<> ServerCall::SendMsg(const protobuf::Message& message) {
  wire::Frame frame = TRY(wire::Encode(message, maxSendSize));
  if (!streams) {
    // Nothing has gone out yet, so an interceptor that fails after `proceed` can still turn the
    // call into a mere status.
    answer = std::move(frame);
    return {};
  }
  // A failed write only yields `Canceled`; the context also tells when the deadline has passed.
  TRY_OR(ctx.Check(), Status(CodeOf(error), error));
  TRY(Write(frame));
  return Flush();
}

Result<> ServerCall::Write(const wire::Frame& frame) {
  headerSent = true;
  TRY_OR(writer.Write(frame.Prefix), Status(Code::Canceled, error));
  TRY_OR(writer.Write(frame.Body), Status(Code::Canceled, error));
  return {};
}

// The empty frame adds nothing to the body, but sets `headerSent`, which is how `SendHeader`
// closes the header to later additions.
Result<> ServerCall::Flush() {
  writer.Flush();
  return Write({});  // Only a write tells whether the flush has failed.
}

void ServerCall::Finish(const Result<>& outcome) {
  // Comes before the choice below, because writing the answer sets `headerSent` and so moves the
  // status to the trailer.
  if (outcome && answer) {
    Write(*answer).Ignore();  // Nobody is left to be told.
  }
  wire::AddStatus(trailer, outcome);
  if (headerSent || hasHeader) {
    http::TrailerOf(writer) = std::move(trailer);
  } else {
    writer.Header().SetAll(trailer);
  }
}

Result<std::unique_ptr<Server>> Server::New(ServerOptions options) {
  std::unique_ptr<Server> self(new Server(std::move(options)));
  const http::ServerOptions transportOptions{
      .StallTimeout = 0s, .PlainHTTP2 = true, .MaxStreams = MaxCalls, .Loops = 1, .Log = self->options.Log};
  // The handler keeps the bare address of the server. `transport` is the last member and so is
  // destroyed before the methods and options that handlers read.
  self->transport = TRY(http::Server::New(std::bind_front(&Server::Handle, self.get()), transportOptions));
  return self;
}

// Handlers look methods up without a lock, so the map must not change while they run.
void Server::Register(std::string_view service, std::vector<Method> serviceMethods) {
  for (Method& method : serviceMethods) {
    const std::string path = text::Concat("/", service, "/", method.Name);
    if (!methods.emplace(path, std::move(method)).second) {
      errors::Fail("grpc: %s is registered twice", path);
    }
  }
}

void Server::Handle(http::ResponseWriter& writer, http::Request& request) const {
  if (request.Proto != "HTTP/2.0" || request.Method != "POST" ||
      !wire::IsContentType(request.Header.Get("Content-Type"))) {
    http::ReplyError(writer, "Only gRPC is spoken here", http::StatusUnsupportedMediaType);
    return;
  }
  writer.Header().Set("Content-Type", wire::ContentType);
  writer.Header().Set("Grpc-Accept-Encoding", "identity");
  ServerCall call(writer, request, options.MaxSendSize);
  Result<> outcome;
  // `guarded` fails only when something is thrown; a returned error lands in `outcome`. What was
  // thrown goes to the log, and the caller gets a fixed text.
  if (const Result<> guarded = errors::Guard([&] { outcome = Dispatch(call); }); !guarded) {
    const logging::Logger& log = options.Log != nullptr ? *options.Log : logging::Default();
    log.Error("Call failed", "method", call.FullMethod(), "error", guarded.Err(), "stack",
              guarded.Err().As<errors::Caught>()->Stack);
    outcome = Status(Code::Internal, "the method failed unexpectedly");
  }
  call.Finish(outcome);
}

Result<> Server::Dispatch(ServerCall& call) const {
  const auto found = methods.find(call.FullMethod());
  if (found == methods.end()) {
    return Status(Code::Unimplemented, text::Format("unknown method %s", call.FullMethod()));
  }
  const Method& method = found->second;
  call.streams = method.Streams;

  call.ctx = call.request.Context.With(CallKey, &call);
  // Declared out here so that the timeout's scope lasts until the method has returned.
  CancelScope limited;
  if (const http::Header& fields = call.request.Header; fields.Has("Grpc-Timeout")) {
    limited = call.ctx.WithTimeout(TRY(wire::ParseTimeout(fields.Get("Grpc-Timeout"))));
    call.ctx = limited;
  }

  // Made from the method's own prototype, which is what makes the casts to `Request` in `Unary`
  // and `Streaming` valid.
  const std::unique_ptr<protobuf::Message> request(method.EmptyRequest->New());
  TRY(wire::Decode(TRY(ReadRequest(call.request, options.MaxReceiveSize)), *request));
  return Proceed(0, method, call, *request);
}

// Each `proceed` goes one step deeper: with two interceptors, steps 0 and 1 run them and step 2
// runs the method.
Result<> Server::Proceed(size_t step, const Method& method, ServerCall& call, const protobuf::Message& request) const {
  if (step == options.Interceptors.size()) {
    return method.Run(call, request);
  }
  return options.Interceptors[step](call, request, [&](const Context& ctx) {
    // The copy is needed because `ctx` may refer to `call.ctx` itself, as in
    // `proceed(call.Ctx())`, and the exchange moves from that first.
    const Context outer = std::exchange(call.ctx, Context(ctx));
    Result<> outcome = Proceed(step + 1, method, call, request);
    call.ctx = outer;
    return outcome;
  });
}

}  // namespace lumeris::grpc
