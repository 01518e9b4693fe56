#pragma once

#include "base/grpc/channel.h"
#include "base/grpc/server.h"
#include "plugin-sdk/backend/pluginv2/backend.pb.h"

/// The protocol between the host and a plug-in's process; backend.proto explains its messages and methods. This header
/// is heavy: keep it out of other headers.
///
/// Clients may be used from many tasks at once, and as long as their channel lives. Their errors are gRPC statuses;
/// `Unimplemented` tells that the plug-in does not offer the service.
namespace lumeris::backend::pluginv2 {

using namespace ::pluginv2;
// One by one, or the records of `backend` with the same names would hide them.
using ::pluginv2::CallResourceRequest;
using ::pluginv2::CallResourceResponse;
using ::pluginv2::CheckHealthRequest;
using ::pluginv2::CheckHealthResponse;
using ::pluginv2::CollectMetricsRequest;
using ::pluginv2::CollectMetricsResponse;
using ::pluginv2::PublishStreamRequest;
using ::pluginv2::PublishStreamResponse;
using ::pluginv2::QueryDataRequest;
using ::pluginv2::QueryDataResponse;
using ::pluginv2::RunStreamRequest;
using ::pluginv2::StreamPacket;
using ::pluginv2::SubscribeStreamRequest;
using ::pluginv2::SubscribeStreamResponse;

/// The name of an enumeration's value in backend.proto, or else its number.
template <class Enum>
  requires google::protobuf::is_proto_enum<Enum>::value
std::string String(Enum value) {
  const auto* known = google::protobuf::GetEnumDescriptor<Enum>()->FindValueByNumber(value);
  return known != nullptr ? known->name() : std::to_string(value);
}

using Resource_CallResourceClient = grpc::Receiver<CallResourceResponse>;
using Resource_CallResourceServer = grpc::Sender<CallResourceResponse>;
using Stream_RunStreamClient = grpc::Receiver<StreamPacket>;
using Stream_RunStreamServer = grpc::Sender<StreamPacket>;

struct ResourceClient {
  Result<Resource_CallResourceClient> CallResource(const Context& ctx, const CallResourceRequest& request,
                                                   const grpc::CallOptions& options = {}) const;

  grpc::Channel& Channel;
};

struct DataClient {
  Result<QueryDataResponse> QueryData(const Context& ctx, const QueryDataRequest& request,
                                      const grpc::CallOptions& options = {}) const;

  grpc::Channel& Channel;
};

struct DiagnosticsClient {
  Result<CheckHealthResponse> CheckHealth(const Context& ctx, const CheckHealthRequest& request,
                                          const grpc::CallOptions& options = {}) const;
  Result<CollectMetricsResponse> CollectMetrics(const Context& ctx, const CollectMetricsRequest& request,
                                                const grpc::CallOptions& options = {}) const;

  grpc::Channel& Channel;
};

struct StreamClient {
  Result<SubscribeStreamResponse> SubscribeStream(const Context& ctx, const SubscribeStreamRequest& request,
                                                  const grpc::CallOptions& options = {}) const;
  Result<Stream_RunStreamClient> RunStream(const Context& ctx, const RunStreamRequest& request,
                                           const grpc::CallOptions& options = {}) const;
  Result<PublishStreamResponse> PublishStream(const Context& ctx, const PublishStreamRequest& request,
                                              const grpc::CallOptions& options = {}) const;

  grpc::Channel& Channel;
};

// What a plug-in implements. It is called from many tasks at once, and must outlive the server that it is registered
// on.

class ResourceServer {
 public:
  virtual ~ResourceServer() = default;
  virtual Result<> CallResource(const CallResourceRequest& request, Resource_CallResourceServer& sender) = 0;
};

class DataServer {
 public:
  virtual ~DataServer() = default;
  virtual Result<QueryDataResponse> QueryData(const Context& ctx, const QueryDataRequest& request) = 0;
};

class DiagnosticsServer {
 public:
  virtual ~DiagnosticsServer() = default;
  virtual Result<CheckHealthResponse> CheckHealth(const Context& ctx, const CheckHealthRequest& request) = 0;
  virtual Result<CollectMetricsResponse> CollectMetrics(const Context& ctx, const CollectMetricsRequest& request) = 0;
};

class StreamServer {
 public:
  virtual ~StreamServer() = default;
  virtual Result<SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                          const SubscribeStreamRequest& request) = 0;
  virtual Result<> RunStream(const RunStreamRequest& request, Stream_RunStreamServer& sender) = 0;
  virtual Result<PublishStreamResponse> PublishStream(const Context& ctx, const PublishStreamRequest& request) = 0;
};

void RegisterResourceServer(grpc::Server& server, ResourceServer& implementation);
void RegisterDataServer(grpc::Server& server, DataServer& implementation);
void RegisterDiagnosticsServer(grpc::Server& server, DiagnosticsServer& implementation);
void RegisterStreamServer(grpc::Server& server, StreamServer& implementation);

}  // namespace lumeris::backend::pluginv2
