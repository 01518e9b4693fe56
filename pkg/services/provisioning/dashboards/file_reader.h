#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/context/context.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/provisioning/dashboards/config.h"
#include "pkg/services/provisioning/dashboards/decisions.h"

// clang-format off
namespace lumeris {
namespace dashboards { class DashboardProvisioningService; }
namespace sqlstore { class Store; }
namespace tasks { class Clock; }
}  // namespace lumeris
// clang-format on

namespace lumeris::provisioning::dashboards {

struct Services {
  sqlstore::Store& Store;
  lumeris::dashboards::DashboardProvisioningService& Provisioned;
  tasks::Clock& Clock;
};

/// How many files claim each uid and each title.
struct UsageTracker {
  std::map<std::string, int64_t> UIDUsage;
  std::map<DashboardIdentity, int64_t> TitleUsage;
};

/// Keeps the dashboards of a provider in line with its directory of JSON files.
///
/// A dashboard is tied to its file by the record (`DashboardProvisioning`) of the file's absolute path, with all links
/// in that of the directory resolved. Nothing else tells whether the file is still there, so stored paths must go on to
/// match to the byte.
class FileReader {
 public:
  static Result<std::unique_ptr<FileReader>> New(const Config& config, const Services& services);

  /// From now on replaces no dashboard of `other`, which has the same organisation, or had it until somebody mistyped
  /// the number. If it also has the same name, the two may replace each other's dashboards, but don't delete them.
  /// `other` must outlive all walks of this reader.
  void Respect(const FileReader& other) { others.push_back(&other); }

  /// Walks the directory once: saves what is new or has changed, and lets go of dashboards whose files are gone. For
  /// one thread at a time.
  Result<> WalkDisk(const Context& ctx);

  /// The directory from the root, with all links followed, or as it is configured when it can't be found.
  std::string ResolvedPath() const;

  /// What the last complete walk saw.
  std::shared_ptr<const UsageTracker> GetUsageTracker() const;

  /// A restricted reader saves nothing.
  void RestrictWrites(bool restricted) { isRestricted = restricted; }

  const Config Cfg;

 private:
  class Walk;

  struct Names {
    std::string UID;
    std::string Title;
  };

  FileReader(const Config& config, std::string path, bool foldersFromFilesStructure, const Services& services,
             const log::Logger& logger)
      : Cfg(config),
        path(std::move(path)),
        foldersFromFilesStructure(foldersFromFilesStructure),
        services(services),
        logger(logger) {}

  const std::string path;
  const bool foldersFromFilesStructure;
  const Services services;
  const log::Logger logger;
  std::vector<const FileReader*> others;         ///< Those that it respects.
  std::unordered_map<std::string, Names> known;  ///< From the files of the last walks, by their checksums.
  std::atomic<bool> isRestricted = false;
  mutable std::mutex mutex;
  std::shared_ptr<const UsageTracker> tracker = std::make_shared<const UsageTracker>();
};

}  // namespace lumeris::provisioning::dashboards
