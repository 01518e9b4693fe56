#pragma once

#include <list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/tasks/sleeper.h"
#include "pkg/services/provisioning/dashboards/duplicates.h"
#include "pkg/services/provisioning/dashboards/file_reader.h"
#include "pkg/services/provisioning/utils/passed_over.h"

namespace lumeris::provisioning::dashboards {

/// The providers of a directory of configuration files, as they stood when it was made, with a reader for each.
class Provisioner {
 public:
  static Result<std::unique_ptr<Provisioner>> New(const Context& ctx, std::string_view directory,
                                                  const Services& services);

  /// Fails if there are providers whose organisations don't exist, or whose folders `Provision` couldn't make because a
  /// dashboard has the title or uid. Their dashboards stay as they are, for a number may be mistyped and a folder
  /// renamed.
  Result<> Outcome() const { return passedOver.Outcome(); }

  /// Deletes the dashboards of providers that are no longer configured, unless that can't be told.
  void CleanUpOrphanedDashboards(const Context& ctx) const;

  /// Walks each provider's directory once. When one doesn't exist, those after it are left to the polling.
  Result<> Provision(const Context& ctx);

  /// Goes on to walk the directories from time to time, until the context ends or `StopPolling` is called.
  void PollChanges(const Context& ctx);

  /// Waits until no walk is left.
  void StopPolling();

  bool HasDashboardSources() const { return !fileReaders.empty(); }

  // These may be called from any thread, whatever happens meanwhile.

  /// False for an unknown provider.
  bool GetAllowUIUpdatesFromConfig(std::string_view name) const;

  /// "" for an unknown provider.
  std::string GetProvisionerResolvedPath(std::string_view name) const;

 private:
  /// Does something once every period.
  struct Task {
    Task(tasks::Clock& clock, Duration period, std::function<void(const Context&)> work, const Context& parent)
        : Sleeper(
              clock,
              [this, period, work = std::move(work)](const Context& ctx) {
                Sleeper.WakeAfter(period);
                work(ctx);
              },
              parent) {
      Sleeper.WakeAfter(period);
    }

    tasks::Sleeper Sleeper;
  };

  explicit Provisioner(const Services& services) : services(services) {}

  const FileReader* Find(std::string_view name) const;

  const Services services;
  const log::Logger logger = log::New("provisioning.dashboard");
  bool knowsAllReaders = false;
  std::vector<std::unique_ptr<FileReader>> fileReaders;
  std::vector<std::unique_ptr<FileReader>> idleReaders;  ///< Of providers whose organisations don't exist.
  utils::PassedOver passedOver;
  const DuplicateValidator duplicateValidator{logger, fileReaders};
  std::list<Task> polling;
};

}  // namespace lumeris::provisioning::dashboards
