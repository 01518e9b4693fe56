#pragma once

#include "base/context/context.h"

namespace lumeris::provisioning {

/// Brings what is provisioned in line with its files again, while the server runs. Safe to use from any thread.
class Reloading {
 public:
  virtual ~Reloading() = default;

  virtual Result<> ProvisionDashboards(const Context& ctx) = 0;
  virtual Result<> ProvisionDatasources(const Context& ctx) = 0;
  virtual Result<> ProvisionPlugins(const Context& ctx) = 0;
  virtual Result<> ProvisionNotifications(const Context& ctx) = 0;
  virtual Result<> ProvisionAlerting(const Context& ctx) = 0;
};

}  // namespace lumeris::provisioning
