#pragma once

#include <memory>

#include "base/context/context.h"

namespace lumeris::secretsmanagerplugin {
class SecretsManagerPlugin;
}

namespace lumeris::plugins {

/// An installed plug-in of type "secretsmanager". The secrets store starts it itself.
class SecretsPlugin {
 public:
  virtual ~SecretsPlugin() = default;

  virtual Result<> Start(const Context& ctx) = 0;
  virtual Result<> Stop(const Context& ctx) = 0;

  /// Null until its process has started.
  virtual std::shared_ptr<secretsmanagerplugin::SecretsManagerPlugin> SecretsManager() const = 0;
};

/// A role of the plug-in store. Safe to use from any thread.
class SecretsPluginManager {
 public:
  virtual ~SecretsPluginManager() = default;

  /// Null when none is installed.
  virtual std::shared_ptr<SecretsPlugin> SecretsManager(const Context& ctx) const = 0;
};

}  // namespace lumeris::plugins
