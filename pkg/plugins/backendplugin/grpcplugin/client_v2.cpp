/*
 * Turns each request into its protobuf message, sends it over the plug-in's channel and turns the
 * answer back into the server's types. The two calls that answer with a stream read messages until
 * the stream ends and hand each to the caller's sender, whose error ends the call. A service that
 * the plug-in lacks shows as the status Unimplemented. Depending on the call, that becomes
 * MethodNotImplementedError, an ordinary result, or is passed on as it came.
 */
#include "pkg/plugins/backendplugin/grpcplugin/client_v2.h"

#include "base/io/io.h"
#include "pkg/plugins/backendplugin/errors.h"
#include "plugin-sdk/backend/convert.h"
#include "plugin-sdk/backend/pluginv2/services.h"

namespace lumeris::grpcplugin {
namespace {

using backend::ConvertFromProtobuf;
using backend::ConvertToProtobuf;
using backendplugin::MethodNotImplementedError;
namespace pluginv2 = backend::pluginv2;

bool IsUnimplemented(const Error& error) {
  return grpc::CodeOf(error) == grpc::Code::Unimplemented;
}

/// The error to return for a failed call. A plug-in may leave out any service.
Error Failure(std::string_view action, const Error& error) {
  // Unimplemented gives way to one fixed error, so that callers can compare against it without
  // knowing gRPC. Any other error gets the action put in front of it.
  return IsUnimplemented(error) ? MethodNotImplementedError : errors::Format("%v: %w", action, error);
}

/// The requests of all stream operations have the same members.
template <class Message, class Request>
Message StreamRequest(const Request& request) {
  // This compiles for each message type that has a plug-in context, a path and data. The caller
  // names the message type, and the request type is deduced.
  Message message;
  *message.mutable_plugincontext() = ConvertToProtobuf::PluginContext(request.PluginContext);
  message.set_path(request.Path);
  message.set_data(request.Data);
  return message;
}

backend::CallResourceResponse ResourceResponse(const pluginv2::CallResourceResponse& message) {
  backend::CallResourceResponse response{.Status = message.code(), .Headers = {}, .Body = message.body()};
  // A header name stands for a list of values, since HTTP lets a header occur more than once.
  for (const auto& [name, list] : message.headers()) {
    response.Headers[name] = {list.values().begin(), list.values().end()};
  }
  return response;
}

}  // namespace

Result<backend::QueryDataResponse> ClientV2::QueryData(const Context& ctx, const backend::QueryDataRequest& request) {
  const auto response =
      TRY_OR(pluginv2::DataClient{*channel}.QueryData(ctx, ConvertToProtobuf::QueryDataRequest(request)),
             Failure("Failed to query data", error));
  return ConvertFromProtobuf::QueryDataResponse(response);
}

Result<> ClientV2::CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                                backend::CallResourceResponseSender& sender) {
  const pluginv2::ResourceClient resources{*channel};
  // Opening a stream can succeed before the plug-in's status is known, so a missing service may
  // show only at the first Recv. That is why both places pass their error through Failure.
  auto answers = TRY_OR(resources.CallResource(ctx, ConvertToProtobuf::CallResourceRequest(request)),
                        Failure("Failed to call resource", error));
  while (true) {
    const Result<pluginv2::CallResourceResponse> answer = answers.Recv();
    // The end of the stream is the normal way out. This must come before the check below, which
    // would report it as a failure.
    if (!answer && answer.Err() == io::ErrEOF) {
      return {};
    }
    TRY_OR(answer.Status(), Failure("failed to receive call resource response", error));
    // An error of the sender is returned unchanged and nothing more is read, so the caller gets
    // back exactly what its own sender said.
    TRY(sender.Send(ResourceResponse(*answer)));
  }
}

Result<backend::CheckHealthResult> ClientV2::CheckHealth(const Context& ctx,
                                                         const backend::CheckHealthRequest& request) {
  pluginv2::CheckHealthRequest message;
  *message.mutable_plugincontext() = ConvertToProtobuf::PluginContext(request.PluginContext);
  message.mutable_headers()->insert(request.Headers.begin(), request.Headers.end());
  const Result<pluginv2::CheckHealthResponse> response =
      pluginv2::DiagnosticsClient{*channel}.CheckHealth(ctx, message);
  // A plug-in without health checks is no failure: the caller gets a result with this message and
  // the default status. Other errors go on to the TRY below, so this test has to come first.
  if (!response && IsUnimplemented(response.Err())) {
    return backend::CheckHealthResult{.Message = "Health check not implemented"};
  }
  TRY(response.Status());
  // Protobuf can deliver an enum number that this side has no name for, for example from a newer
  // plug-in. Such a number becomes Unknown instead of being cast.
  const bool isKnown = pluginv2::CheckHealthResponse::HealthStatus_IsValid(response->status());
  return backend::CheckHealthResult{
      .Status = isKnown ? backend::HealthStatus(response->status()) : backend::HealthStatus::Unknown,
      .Message = response->message(),
      .JSONDetails = response->jsondetails()};
}

Result<backend::CollectMetricsResult> ClientV2::CollectMetrics(const Context& ctx,
                                                               const backend::CollectMetricsRequest& request) {
  pluginv2::CollectMetricsRequest message;
  *message.mutable_plugincontext() = ConvertToProtobuf::PluginContext(request.PluginContext);
  const Result<pluginv2::CollectMetricsResponse> response =
      pluginv2::DiagnosticsClient{*channel}.CollectMetrics(ctx, message);
  // A plug-in that offers no metrics counts as one that has none, so whoever collects from many
  // plug-ins sees no error here.
  if (!response && IsUnimplemented(response.Err())) {
    return backend::CollectMetricsResult();
  }
  TRY(response.Status());
  return backend::CollectMetricsResult{.PrometheusMetrics = response->metrics().prometheus()};
}

Result<backend::PublishStreamResponse> ClientV2::PublishStream(const Context& ctx,
                                                               const backend::PublishStreamRequest& request) {
  // Here and in SubscribeStream the error is passed on as it came, so a caller sees the gRPC
  // status Unimplemented and not MethodNotImplementedError.
  const auto response =
      TRY(pluginv2::StreamClient{*channel}.PublishStream(ctx, StreamRequest<pluginv2::PublishStreamRequest>(request)));
  return backend::PublishStreamResponse{.Status = backend::PublishStreamStatus(response.status()),
                                        .Data = response.data()};
}

Result<> ClientV2::RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                             backend::StreamSender& sender) {
  const pluginv2::StreamClient streams{*channel};
  auto packets = TRY_OR(streams.RunStream(ctx, StreamRequest<pluginv2::RunStreamRequest>(request)),
                        Failure("Failed to call resource", error));
  while (true) {
    // The loop has the same order as in CallResource: first the stream's end, then an error, then
    // the packet. SendJSON may refuse a packet whose data is not valid JSON, which also ends the
    // call.
    const Result<pluginv2::StreamPacket> packet = packets.Recv();
    if (!packet && packet.Err() == io::ErrEOF) {
      return {};
    }
    TRY_OR(packet.Status(), Failure("error running stream", error));
    TRY(sender.SendJSON(packet->data()));
  }
}

Result<backend::SubscribeStreamResponse> ClientV2::SubscribeStream(const Context& ctx,
                                                                   const backend::SubscribeStreamRequest& request) {
  const auto response = TRY(
      pluginv2::StreamClient{*channel}.SubscribeStream(ctx, StreamRequest<pluginv2::SubscribeStreamRequest>(request)));
  backend::SubscribeStreamResponse answer{.Status = backend::SubscribeStreamStatus(response.status()),
                                          .InitialData = {}};
  // Without data InitialData stays unset, so that a caller can tell a plug-in that sent nothing
  // from one that sent a value.
  if (!response.data().empty()) {
    answer.InitialData = backend::InitialData(response.data());
  }
  return answer;
}

}  // namespace lumeris::grpcplugin
