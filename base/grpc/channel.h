#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"
#include "base/grpc/metadata.h"
#include "base/grpc/status.h"
#include "base/net/network.h"
#include "base/protobuf/protobuf.h"
#include "base/tasks/mutex.h"

namespace lumeris::grpc {

class Connection;

struct CallOptions {
  /// Goes with the request.
  grpc::Metadata Metadata;
  /// When not null, these get what the server has sent before and after its messages, once the call has ended.
  grpc::Metadata* Header = nullptr;
  grpc::Metadata* Trailer = nullptr;
};

/// A call that is about to begin, for interceptors to change.
struct OutgoingCall {
  Context Ctx;
  const std::string_view Method;
  grpc::Metadata Metadata;
  /// Called on the caller's task, the last one first, when the caller learns the outcome or gives the stream up.
  std::vector<std::move_only_function<void(const Result<>&)>> OnEnd;
};

/// Sees every call of a channel, unary or streaming. Its error fails the call before anything is sent.
using ClientInterceptor = std::function<Result<>(OutgoingCall& call)>;

struct ChannelOptions {
  /// The largest messages, in bytes.
  size_t MaxReceiveSize = protobuf::MaxSize;
  size_t MaxSendSize = protobuf::MaxSize;
  /// In the order in which they are called.
  std::vector<ClientInterceptor> Interceptors;
};

/// The answers of one call, for one task at a time. Destroying it cancels the call. When nobody reads, the server is
/// held back after a few MiB, for as long as it takes and without harm to other calls.
class ClientStream {
 public:
  ClientStream(ClientStream&&) noexcept;
  ClientStream& operator=(ClientStream&&) noexcept;
  ~ClientStream();

  /// Waits for the next message. After the last comes `io::ErrEOF`, or the status with which the call failed.
  Result<> RecvMsg(protobuf::Message& message);

  /// Waits for what the server sends ahead of its messages. Fails when the call does before that.
  Result<Metadata> Header();
  /// Empty until `RecvMsg` has failed.
  Metadata Trailer() const;

  const Context& Ctx() const;

 private:
  friend class Channel;
  class Call;

  explicit ClientStream(std::unique_ptr<Call> call);

  std::unique_ptr<Call> call;
};

/// A stream whose messages are of one type.
template <class Response>
class Receiver : public ClientStream {
 public:
  explicit Receiver(ClientStream stream) : ClientStream(std::move(stream)) {}

  Result<Response> Recv() {
    Response response;
    TRY(RecvMsg(response));
    return response;
  }
};

/// The way to one server, for any number of calls at once from any thread. It connects at the first call, and again at
/// the first after the connection has gone. Its connection rests on the event loop that all channels share.
///
/// A method is named like "/package.Service/Method". The server learns the context's deadline, and at once of its end.
/// Every failure is a `StatusError`: one that the context caused has the context's error as its cause, and a connection
/// that is lost or can't be had is `Unavailable`. No call is repeated.
class Channel {
 public:
  /// `address` is "host:port", or the path of a Unix socket.
  Channel(net::Network network, std::string address, ChannelOptions options = {});
  ~Channel() { Close(); }

  /// Fails the calls that are under way, and all later ones, with `Canceled`. Streams may outlive the channel.
  void Close() { open.Cancel(); }

  template <class Response>
  Result<Response> Unary(const Context& ctx, std::string_view method, const protobuf::Message& request,
                         const CallOptions& callOptions = {}) {
    Response response;
    TRY(Invoke(ctx, method, request, response, callOptions));
    return response;
  }

  /// Does not wait for the server, whose refusal comes with the first `Recv`.
  template <class Response>
  Result<Receiver<Response>> Streaming(const Context& ctx, std::string_view method, const protobuf::Message& request,
                                       const CallOptions& callOptions = {}) {
    return Receiver<Response>(TRY(Open(ctx, method, request, callOptions, /*unary=*/false)));
  }

 private:
  Result<> Invoke(const Context& ctx, std::string_view method, const protobuf::Message& request,
                  protobuf::Message& response, const CallOptions& callOptions);
  Result<ClientStream> Open(const Context& ctx, std::string_view method, const protobuf::Message& request,
                            const CallOptions& callOptions, bool unary);
  Result<> Begin(ClientStream::Call& call, const protobuf::Message& request, bool unary);
  Result<std::shared_ptr<Connection>> Connect(const Context& ctx);
  std::shared_ptr<Connection> Usable();

  const net::Network network;
  const std::string address;
  const ChannelOptions options;
  const CancelScope open = Context::Background().WithCancel();

  tasks::Mutex dialling;
  std::mutex mutex;
  std::shared_ptr<Connection> connection;
};

}  // namespace lumeris::grpc
