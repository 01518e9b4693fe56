#pragma once

// The roles in which services are handed to the server.

#include <map>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/json/value.h"

namespace lumeris::registry {

/// A service with work of its own. The server runs each in a task, all at once.
class BackgroundService {
 public:
  virtual ~BackgroundService() = default;

  /// Called once. Ends without an error when the work is done, and soon after `ctx` has ended, with or without
  /// `ErrCanceled`. Any other error stops the server.
  virtual Result<> Run(const Context& ctx) = 0;
};

/// A background service that also has this role is not started while it returns true.
class CanBeDisabled {
 public:
  virtual ~CanBeDisabled() = default;

  virtual bool IsDisabled() const = 0;
};

/// The server is ready only when each running background service that also has this role has said so.
class TakesTimeToStart {
 public:
  virtual ~TakesTimeToStart() = default;

  /// Returns when the service is of use to others, or fails when the context ends first.
  virtual Result<> AwaitReady(const Context& ctx) const = 0;
};

class ProvidesUsageStats {
 public:
  virtual ~ProvidesUsageStats() = default;

  /// Figures by their names, such as "stats.dashboards.count".
  virtual std::map<std::string, json::Value> GetUsageStats(const Context& ctx) = 0;
};

/// Services in the order in which they were given. The wiring owns them.
template <class Service>
struct ServiceList {
  std::vector<Service*> Services;

  const std::vector<Service*>& GetServices() const { return Services; }
};

using BackgroundServiceRegistry = ServiceList<BackgroundService>;
using UsageStatsProvidersRegistry = ServiceList<ProvidesUsageStats>;

}  // namespace lumeris::registry
