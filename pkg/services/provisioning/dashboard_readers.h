#pragma once

#include <string>
#include <string_view>

namespace lumeris::provisioning {

/// The readers that keep dashboards in line with files, by their names. Safe to use from any thread.
class DashboardReaders {
 public:
  virtual ~DashboardReaders() = default;

  /// Whether the dashboards of the reader may be changed here too. Not those of an unknown one.
  virtual bool GetAllowUIUpdatesFromConfig(std::string_view name) const = 0;

  /// The folder that it reads, with all links followed.
  virtual std::string GetDashboardProvisionerResolvedPath(std::string_view name) const = 0;
};

}  // namespace lumeris::provisioning
