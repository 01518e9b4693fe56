#pragma once

#include "base/context/context.h"

namespace lumeris::provisioning {

class ProvisioningService {
 public:
  virtual ~ProvisioningService() = default;

  /// Provisions data sources, plug-ins, notifiers and alerting resources from their files. Called once, before any
  /// background service runs; a failure stops the start. Entries that are passed over (utils/passed_over.h) are no
  /// failure, only logged.
  virtual Result<> RunInitProvisioners(const Context& ctx) = 0;
};

}  // namespace lumeris::provisioning
