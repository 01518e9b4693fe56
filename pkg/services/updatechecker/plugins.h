#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "pkg/registry/registry.h"

namespace lumeris::plugins {
class Store;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::updatechecker {

/// The counterpart of `ZephrinService` for plug-ins. The product has no catalogue of their versions to ask, so it
/// contacts nobody and knows of no update.
class PluginsService final : public registry::BackgroundService, public registry::CanBeDisabled {
 public:
  explicit PluginsService(const setting::Cfg& cfg);

  bool IsDisabled() const override { return !enabled; }

  /// Waits until the context ends.
  Result<> Run(const Context& ctx) override;

  /// The newer version of a plug-in, which there never is.
  std::optional<std::string> HasUpdate(const Context& ctx, std::string_view pluginID) const;

 private:
  const bool enabled;
};

std::unique_ptr<PluginsService> ProvidePluginsService(const setting::Cfg& cfg, const plugins::Store& pluginStore);

}  // namespace lumeris::updatechecker
