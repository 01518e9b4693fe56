/*
 * Ties the typed clients and servers of the plug-in protocol to their names in gRPC. On the client
 * side each method passes its request to the channel under a full path, and on the server side
 * each function registers a service with its handlers. The two meet only through these strings and
 * through the kind of call, unary or streaming, so a change on one side needs the same change on
 * the other.
 */
#include "plugin-sdk/backend/pluginv2/services.h"

namespace lumeris::backend::pluginv2 {

// One request is answered by a stream of `CallResourceResponse` messages, which the caller reads
// from the returned object.
Result<Resource_CallResourceClient> ResourceClient::CallResource(const Context& ctx, const CallResourceRequest& request,
                                                                 const grpc::CallOptions& options) const {
  // The path is a slash, the service's name as registered, a slash and the method's name:
  // "pluginv2.Resource" and "CallResource" below make this one. A misspelt name still compiles and
  // fails only when the call is made.
  return Channel.Streaming<CallResourceResponse>(ctx, "/pluginv2.Resource/CallResource", request, options);
}

Result<QueryDataResponse> DataClient::QueryData(const Context& ctx, const QueryDataRequest& request,
                                                const grpc::CallOptions& options) const {
  return Channel.Unary<QueryDataResponse>(ctx, "/pluginv2.Data/QueryData", request, options);
}

Result<CheckHealthResponse> DiagnosticsClient::CheckHealth(const Context& ctx, const CheckHealthRequest& request,
                                                           const grpc::CallOptions& options) const {
  return Channel.Unary<CheckHealthResponse>(ctx, "/pluginv2.Diagnostics/CheckHealth", request, options);
}

// Shares its service with `CheckHealth`, so the two paths differ only in their last part.
Result<CollectMetricsResponse> DiagnosticsClient::CollectMetrics(const Context& ctx,
                                                                 const CollectMetricsRequest& request,
                                                                 const grpc::CallOptions& options) const {
  return Channel.Unary<CollectMetricsResponse>(ctx, "/pluginv2.Diagnostics/CollectMetrics", request, options);
}

Result<SubscribeStreamResponse> StreamClient::SubscribeStream(const Context& ctx, const SubscribeStreamRequest& request,
                                                              const grpc::CallOptions& options) const {
  return Channel.Unary<SubscribeStreamResponse>(ctx, "/pluginv2.Stream/SubscribeStream", request, options);
}

Result<PublishStreamResponse> StreamClient::PublishStream(const Context& ctx, const PublishStreamRequest& request,
                                                          const grpc::CallOptions& options) const {
  return Channel.Unary<PublishStreamResponse>(ctx, "/pluginv2.Stream/PublishStream", request, options);
}

// Unlike its two neighbours in the service, this call streams. Its messages are of type
// `StreamPacket`, which the template argument must name, since the path says nothing about types.
Result<Stream_RunStreamClient> StreamClient::RunStream(const Context& ctx, const RunStreamRequest& request,
                                                       const grpc::CallOptions& options) const {
  return Channel.Streaming<StreamPacket>(ctx, "/pluginv2.Stream/RunStream", request, options);
}

// Registered as streaming, to match the `Streaming` call in `ResourceClient`.
void RegisterResourceServer(grpc::Server& server, ResourceServer& implementation) {
  server.Register("pluginv2.Resource",
                  {grpc::Streaming("CallResource", implementation, &ResourceServer::CallResource)});
}

void RegisterDataServer(grpc::Server& server, DataServer& implementation) {
  server.Register("pluginv2.Data", {grpc::Unary("QueryData", implementation, &DataServer::QueryData)});
}

// Both methods go into one registration, because they belong to the same service name.
void RegisterDiagnosticsServer(grpc::Server& server, DiagnosticsServer& implementation) {
  server.Register("pluginv2.Diagnostics",
                  {grpc::Unary("CheckHealth", implementation, &DiagnosticsServer::CheckHealth),
                   grpc::Unary("CollectMetrics", implementation, &DiagnosticsServer::CollectMetrics)});
}

// The only service here that mixes both kinds: subscribing and publishing have one response each,
// while `RunStream` sends many. A new method needs an entry in this list as well as a client
// method with the matching path.
void RegisterStreamServer(grpc::Server& server, StreamServer& implementation) {
  server.Register("pluginv2.Stream", {grpc::Unary("SubscribeStream", implementation, &StreamServer::SubscribeStream),
                                      grpc::Unary("PublishStream", implementation, &StreamServer::PublishStream),
                                      grpc::Streaming("RunStream", implementation, &StreamServer::RunStream)});
}

}  // namespace lumeris::backend::pluginv2
