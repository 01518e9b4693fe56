#pragma once

#include <memory>

#include "pkg/services/rendering/renderingimpl/back_end.h"

namespace lumeris::pluginextensionv2 {
class RendererPlugin;
}
namespace lumeris::plugins {
class Plugin;
}

namespace lumeris::rendering {

/// The plug-in of type "renderer", which must have been started.
class PluginRenderer final : public BackEnd {
 public:
  PluginRenderer(const setting::Cfg& cfg, Callback callback, std::shared_ptr<const plugins::Plugin> plugin,
                 log::Logger logger)
      : BackEnd(std::move(logger)), cfg(cfg), callback(std::move(callback)), plugin(std::move(plugin)) {}

  Result<RenderResult> Render(const Context& ctx, const std::string& renderKey, const Opts& options) const override;
  Result<RenderCSVResult> RenderCSV(const Context& ctx, const std::string& renderKey,
                                    const CSVOpts& options) const override;
  Result<SanitizeSVGResponse> SanitizeSVG(const Context& ctx, const SanitizeSVGRequest& request) const override;

 private:
  template <class Request, class Options>
  Request PageRequest(const std::string& renderKey, const Options& options, std::string file) const;
  Error Timeout() const;

  const setting::Cfg& cfg;
  const Callback callback;
  const std::shared_ptr<const plugins::Plugin> plugin;
};

}  // namespace lumeris::rendering
