#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/grpc/metadata.h"
#include "base/grpc/status.h"
#include "base/grpc/wire.h"
#include "base/http/server.h"
#include "base/protobuf/protobuf.h"

namespace lumeris::grpc {

/// One call while its method runs. For one task at a time.
class ServerCall {
 public:
  /// The call that a method's context belongs to; null for any other context. Not for use after the method's return.
  static ServerCall* Of(const Context& ctx);

  /// Ends at the caller's deadline, and when the caller cancels or leaves.
  const Context& Ctx() const { return ctx; }
  /// Like "/package.Service/Method".
  std::string_view FullMethod() const { return request.URL.Path; }
  /// What came with the request.
  grpc::Metadata Metadata() const { return wire::MetadataOf(request.Header); }

  /// Adds to what goes ahead of the first message. Fails when that has gone.
  Result<> SetHeader(const grpc::Metadata& metadata);
  /// Like `SetHeader`, and sends all of it now.
  Result<> SendHeader(const grpc::Metadata& metadata);
  /// Adds to what goes with the status.
  void SetTrailer(const grpc::Metadata& metadata) { wire::AddMetadata(trailer, metadata); }

  /// In a stream, it waits until the caller has room for the message, however long that is, and fails when the caller
  /// has cancelled or left. The answer to a unary call is kept until the call has succeeded.
  Result<> SendMsg(const protobuf::Message& message);

 private:
  friend class Server;

  ServerCall(http::ResponseWriter& writer, const http::Request& request, size_t maxSendSize)
      : writer(writer), request(request), maxSendSize(maxSendSize) {}

  Result<> Write(const wire::Frame& frame);
  Result<> Flush();
  void Finish(const Result<>& outcome);

  http::ResponseWriter& writer;
  const http::Request& request;
  const size_t maxSendSize;
  Context ctx;
  bool streams = false;
  bool hasHeader = false;
  bool headerSent = false;
  std::optional<wire::Frame> answer;
  http::Header trailer;
};

/// What a streaming method sends through.
template <class Response>
class Sender {
 public:
  explicit Sender(ServerCall& call) : call(call) {}

  Result<> Send(const Response& response) { return call.SendMsg(response); }

  const Context& Ctx() const { return call.Ctx(); }
  /// For the metadata.
  ServerCall& Call() const { return call; }

 private:
  ServerCall& call;
};

/// Made by `Unary` or `Streaming`.
struct Method {
  std::string Name;
  bool Streams = false;
  const protobuf::Message* EmptyRequest = nullptr;
  std::function<Result<>(ServerCall&, const protobuf::Message& request)> Run;
};

// The implementation must outlive the server, and is called from many tasks at once. Its error becomes the call's
// status; see `Status` and `CodeOf`.

template <class Implementation, class Request, class Response>
Method Unary(std::string name, Implementation& implementation,
             Result<Response> (Implementation::*method)(const Context&, const Request&)) {
  const auto run = [&implementation, method](ServerCall& call, const protobuf::Message& request) -> Result<> {
    return call.SendMsg(TRY((implementation.*method)(call.Ctx(), static_cast<const Request&>(request))));
  };
  return {std::move(name), false, &Request::default_instance(), run};
}

template <class Implementation, class Request, class Response>
Method Streaming(std::string name, Implementation& implementation,
                 Result<> (Implementation::*method)(const Request&, Sender<Response>&)) {
  const auto run = [&implementation, method](ServerCall& call, const protobuf::Message& request) {
    Sender<Response> sender(call);
    return (implementation.*method)(static_cast<const Request&>(request), sender);
  };
  return {std::move(name), true, &Request::default_instance(), run};
}

/// Stands around every method, unary or streaming, whose request could be read. `proceed` runs the rest of the chain
/// under the call's context or one derived from it.
using ServerInterceptor = std::function<Result<>(ServerCall& call, const protobuf::Message& request,
                                                 const std::function<Result<>(const Context&)>& proceed)>;

struct ServerOptions {
  /// The largest messages, in bytes.
  size_t MaxReceiveSize = protobuf::MaxSize;
  size_t MaxSendSize = protobuf::MaxSize;
  /// The outermost first.
  std::vector<ServerInterceptor> Interceptors;
  /// Hears of methods that throw, which is `Internal` to their callers. The default logger when null.
  const logging::Logger* Log = nullptr;
};

/// Answers calls, each on a task of its own; those of methods that nobody has registered with `Unimplemented`. It
/// trusts its clients: nothing limits how many calls they make or cancel, nor how long they leave a stream unread.
class Server {
 public:
  static Result<std::unique_ptr<Server>> New(ServerOptions options = {});

  /// `service` is like "package.Service". Only before `Serve`; throws when a method is registered twice.
  void Register(std::string_view service, std::vector<Method> serviceMethods);

  // `Serve`, `Shutdown`, `Close` and the destructor do the same as those of `http::Server`.
  Result<> Serve(net::Listener& listener) { return transport->Serve(listener); }
  Result<> Shutdown(const Context& ctx) { return transport->Shutdown(ctx); }
  void Close() { transport->Close(); }

 private:
  explicit Server(ServerOptions options) : options(std::move(options)) {}

  void Handle(http::ResponseWriter& writer, http::Request& request) const;
  Result<> Dispatch(ServerCall& call) const;
  Result<> Proceed(size_t step, const Method& method, ServerCall& call, const protobuf::Message& request) const;

  const ServerOptions options;
  std::map<std::string, Method, std::less<>> methods;
  std::unique_ptr<http::Server> transport;
};

}  // namespace lumeris::grpc
