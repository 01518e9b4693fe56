#pragma once

#include "pkg/plugins/config/config.h"
#include "pkg/plugins/plugin.h"

namespace lumeris::plugins::loader {

/// Gives plug-ins their back ends.
class Initializer {
 public:
  Initializer(const config::Cfg& cfg, BackendFactoryProvider backEnds) : cfg(cfg), backEnds(std::move(backEnds)) {}

  /// Does nothing for a plug-in that declares no back end. Fails when nothing can make the one that it declares.
  Result<> Initialize(const std::shared_ptr<Plugin>& plugin) const;

 private:
  std::vector<std::string> Environment(const Plugin& plugin) const;

  const config::Cfg& cfg;
  const BackendFactoryProvider backEnds;
};

}  // namespace lumeris::plugins::loader
