#include "pkg/services/rendering/renderingimpl/plugin_renderer.h"

#include <algorithm>
#include <limits>

#include "pkg/middleware/logger.h"
#include "pkg/plugins/backendplugin/pluginextensionv2/renderer.h"
#include "pkg/plugins/plugin.h"
#include "pkg/setting/cfg.h"

namespace lumeris::rendering {
namespace {

int32_t Narrow(int64_t number) {
  using Limits = std::numeric_limits<int32_t>;
  return static_cast<int32_t>(std::clamp<int64_t>(number, Limits::min(), Limits::max()));
}

bool IsLate(const Context& ctx) {
  return ctx.Check().Is(ErrDeadlineExceeded);
}

}  // namespace

/// Fills in all of a request but the size of an image.
template <class Request, class Options>
Request PluginRenderer::PageRequest(const std::string& renderKey, const Options& options, std::string file) const {
  Request request;
  request.Url = callback.GetURL(options.Path);
  request.FilePath = std::move(file);
  request.RenderKey = renderKey;
  request.Domain = callback.Domain;
  request.Timeout = Narrow(options.Timeout / 1s);
  request.Timezone = IsoTimeOffsetToPosixTz(options.Timezone);
  for (const auto& [name, value] : options.Headers) {
    request.Headers[std::string(name)].emplace_back(value);
  }
  request.AuthToken = cfg.RendererAuthToken;
  return request;
}

Error PluginRenderer::Timeout() const {
  Logger.Info("Rendering timed out");
  return ErrTimeout;
}

Result<RenderResult> PluginRenderer::Render(const Context& ctx, const std::string& renderKey,
                                            const Opts& options) const {
  const CancelScope limited = ctx.WithTimeout(RequestTimeout(options.Timeout, options.RequestTimeoutMultiplier));
  std::string file = TRY(NewFilePath(cfg.ImagesDir, "png"));
  auto request = PageRequest<pluginextensionv2::RenderRequest>(renderKey, options, file);
  request.Width = Narrow(options.Width);
  request.Height = Narrow(options.Height);
  request.DeviceScaleFactor = static_cast<float>(options.DeviceScaleFactor);
  Logger.Debug("Calling renderer plugin", "url", middleware::WithoutSecrets(request.Url), "width", request.Width,
               "height", request.Height, "deviceScaleFactor", request.DeviceScaleFactor, "filePath", request.FilePath,
               "timeout", request.Timeout, "timezone", request.Timezone, "domain", request.Domain);

  const Result<pluginextensionv2::RenderResponse> response = plugin->Renderer()->Render(limited, request);
  if (IsLate(limited)) {
    return Timeout();
  }
  if (const std::string failure = TRY(response).Error; !failure.empty()) {
    return errors::Format("rendering failed: %s", failure);
  }
  return RenderResult{.FilePath = std::move(file)};
}

Result<RenderCSVResult> PluginRenderer::RenderCSV(const Context& ctx, const std::string& renderKey,
                                                  const CSVOpts& options) const {
  const CancelScope limited = ctx.WithTimeout(RequestTimeout(options.Timeout, options.RequestTimeoutMultiplier));
  std::string file = TRY(NewFilePath(cfg.CSVsDir, "csv"));
  const auto request = PageRequest<pluginextensionv2::RenderCSVRequest>(renderKey, options, file);
  Logger.Debug("Calling renderer plugin", "url", middleware::WithoutSecrets(request.Url), "filePath", request.FilePath,
               "timeout", request.Timeout, "timezone", request.Timezone, "domain", request.Domain);

  pluginextensionv2::RenderCSVResponse response =
      TRY_OR(plugin->Renderer()->RenderCSV(limited, request), IsLate(limited) ? Timeout() : error);
  if (!response.Error.empty()) {
    return errors::Format("rendering failed: %s", response.Error);
  }
  return RenderCSVResult{.FilePath = std::move(file), .FileName = std::move(response.FileName)};
}

Result<SanitizeSVGResponse> PluginRenderer::SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) const {
  const CancelScope limited = ctx.WithTimeout(20s);
  Logger.Debug("Sanitizer - plugin: calling", "filename", request.Filename, "contentLength", request.Content.size());
  const auto failed = [&](const Error& error) {
    if (!IsLate(limited)) {
      return error;
    }
    Logger.Info("Sanitizer - plugin: time out");
    return Error(ErrTimeout);
  };
  pluginextensionv2::SanitizeResponse response =
      TRY_OR(plugin->Renderer()->Sanitize(limited, {.Filename = request.Filename,
                                                    .Content = request.Content,
                                                    .ConfigType = std::string(SanitizerConfigType),
                                                    .Config = std::string(SanitizerConfig)}),
             failed(error));
  if (!response.Error.empty()) {
    return errors::Format("sanitizer - plugin: failed to sanitize: %s", response.Error);
  }
  return SanitizeSVGResponse{.Sanitized = std::move(response.Sanitized)};
}

}  // namespace lumeris::rendering
