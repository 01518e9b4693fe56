#pragma once

#include <memory>

#include "pkg/plugins/backendplugin/pluginextensionv2/renderer.h"

namespace lumeris::grpc {
class Channel;
}

namespace lumeris::pluginextensionv2 {

/// Asks the process of a renderer. Its errors are gRPC statuses.
class RendererGRPCClient final : public RendererPlugin {
 public:
  explicit RendererGRPCClient(std::shared_ptr<grpc::Channel> channel) : channel(std::move(channel)) {}

  Result<RenderResponse> Render(const Context& ctx, const RenderRequest& request) override;
  Result<RenderCSVResponse> RenderCSV(const Context& ctx, const RenderCSVRequest& request) override;
  Result<SanitizeResponse> Sanitize(const Context& ctx, const SanitizeRequest& request) override;

 private:
  const std::shared_ptr<grpc::Channel> channel;
};

}  // namespace lumeris::pluginextensionv2
