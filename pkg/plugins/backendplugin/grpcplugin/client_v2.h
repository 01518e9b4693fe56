/*
 * Declares the client that carries a plug-in's calls over a gRPC channel. It holds nothing but the
 * channel, so one can be made for a single call and thrown away after it.
 */
#pragma once

#include <memory>

#include "pkg/plugins/client.h"

namespace lumeris::grpc {
// Declaring the channel is enough for a shared_ptr to it, and spares those who include this header
// the gRPC headers.
class Channel;
}

namespace lumeris::grpcplugin {

/// Asks the process of a plug-in over the protocol of plugin-sdk/backend/pluginv2.
class ClientV2 final : public plugins::Client {
 public:
  explicit ClientV2(std::shared_ptr<grpc::Channel> channel) : channel(std::move(channel)) {}

  Result<backend::QueryDataResponse> QueryData(const Context& ctx, const backend::QueryDataRequest& request) override;
  // The answers go to `sender` one by one while the call runs, so `sender` must stay valid until
  // it returns.
  Result<> CallResource(const Context& ctx, const backend::CallResourceRequest& request,
                        backend::CallResourceResponseSender& sender) override;
  Result<backend::CheckHealthResult> CheckHealth(const Context& ctx,
                                                 const backend::CheckHealthRequest& request) override;
  Result<backend::CollectMetricsResult> CollectMetrics(const Context& ctx,
                                                       const backend::CollectMetricsRequest& request) override;
  Result<backend::PublishStreamResponse> PublishStream(const Context& ctx,
                                                       const backend::PublishStreamRequest& request) override;
  Result<> RunStream(const Context& ctx, const backend::RunStreamRequest& request,
                     backend::StreamSender& sender) override;
  Result<backend::SubscribeStreamResponse> SubscribeStream(const Context& ctx,
                                                           const backend::SubscribeStreamRequest& request) override;

 private:
  // Shared, so a call that is under way keeps the channel alive even if the plug-in is stopped
  // meanwhile.
  const std::shared_ptr<grpc::Channel> channel;
};

}  // namespace lumeris::grpcplugin
