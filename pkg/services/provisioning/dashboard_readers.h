#pragma once

#include <string>
#include <string_view>

namespace lumeris::provisioning {

/// The readers that keep dashboards in line with files, by their names. Safe to use from any thread.
class DashboardReaders {
 public:
  virtual ~DashboardReaders() = default;

  /// Whether people may also change the reader's dashboards in the console. False for an unknown reader.
  virtual bool GetAllowUIUpdatesFromConfig(std::string_view name) const = 0;

  /// The folder that the reader reads, with all links followed.
  virtual std::string GetDashboardProvisionerResolvedPath(std::string_view name) const = 0;
};

}  // namespace lumeris::provisioning
