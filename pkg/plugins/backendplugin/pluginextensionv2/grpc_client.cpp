#include "pkg/plugins/backendplugin/pluginextensionv2/grpc_client.h"

#include "base/grpc/channel.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/rendererv2.pb.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/sanitizer.pb.h"

namespace lumeris::pluginextensionv2 {
namespace {

namespace wire = ::pluginextensionv2;

/// What both kinds of page requests have.
template <class Message, class Request>
Message PageRequest(const Request& request) {
  Message message;
  message.set_url(request.Url);
  message.set_filepath(request.FilePath);
  message.set_renderkey(request.RenderKey);
  message.set_domain(request.Domain);
  message.set_timeout(request.Timeout);
  message.set_timezone(request.Timezone);
  for (const auto& [name, values] : request.Headers) {
    (*message.mutable_headers())[name].mutable_values()->Add(values.begin(), values.end());
  }
  message.set_authtoken(request.AuthToken);
  return message;
}

}  // namespace

Result<RenderResponse> RendererGRPCClient::Render(const Context& ctx, const RenderRequest& request) {
  auto message = PageRequest<wire::RenderRequest>(request);
  message.set_width(request.Width);
  message.set_height(request.Height);
  message.set_devicescalefactor(request.DeviceScaleFactor);
  const auto response = TRY(channel->Unary<wire::RenderResponse>(ctx, "/pluginextensionv2.Renderer/Render", message));
  return RenderResponse{.Error = response.error()};
}

Result<RenderCSVResponse> RendererGRPCClient::RenderCSV(const Context& ctx, const RenderCSVRequest& request) {
  const auto message = PageRequest<wire::RenderCSVRequest>(request);
  const auto response =
      TRY(channel->Unary<wire::RenderCSVResponse>(ctx, "/pluginextensionv2.Renderer/RenderCSV", message));
  return RenderCSVResponse{.Error = response.error(), .FileName = response.filename()};
}

Result<SanitizeResponse> RendererGRPCClient::Sanitize(const Context& ctx, const SanitizeRequest& request) {
  wire::SanitizeRequest message;
  message.set_filename(request.Filename);
  message.set_content(request.Content);
  message.set_configtype(request.ConfigType);
  message.set_config(request.Config);
  const auto response =
      TRY(channel->Unary<wire::SanitizeResponse>(ctx, "/pluginextensionv2.Sanitizer/Sanitize", message));
  return SanitizeResponse{.Error = response.error(), .Sanitized = response.sanitized()};
}

}  // namespace lumeris::pluginextensionv2
