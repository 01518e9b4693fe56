#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "pkg/infra/log/log.h"
#include "pkg/registry/registry.h"

// clang-format off
namespace lumeris {
namespace annotations { class Cleaner; }
namespace dashboardsnapshots { class Cleaner; }
namespace dashver { class Cleaner; }
namespace image { class DeleteExpiredService; }
namespace loginattempt { class Service; }
namespace queryhistory { class Cleaner; }
namespace serverlock { class ServerLockService; }
namespace setting { struct Cfg; }
namespace shorturls { class Cleaner; }
namespace tasks { class Clock; }
namespace tempuser { class Service; }
namespace tracing { class Tracer; }
}  // namespace lumeris
// clang-format on

namespace lumeris::cleanup {

struct Dependencies {
  const setting::Cfg& Cfg;
  tasks::Clock& Clock;
  tracing::Tracer& Tracer;
  serverlock::ServerLockService& ServerLock;
  loginattempt::Service& LoginAttempts;
  tempuser::Service& TempUsers;

  // Any of these may be null; then its job does nothing.
  dashboardsnapshots::Cleaner* Snapshots = nullptr;
  dashver::Cleaner* DashboardVersions = nullptr;
  image::DeleteExpiredService* AlertImages = nullptr;
  annotations::Cleaner* Annotations = nullptr;
  shorturls::Cleaner* ShortURLs = nullptr;
  queryhistory::Cleaner* QueryHistory = nullptr;
};

/// Prunes what has outlived its use, each kind through the service that owns it. Every server of an installation runs
/// every job, except that one of them at a time deletes the login attempts.
class CleanUpService final : public registry::BackgroundService {
 public:
  explicit CleanUpService(const Dependencies& services) : services(services) {}

  /// Removes the stale rendered files at once, and makes a pass every ten minutes.
  Result<> Run(const Context& ctx) override;

  /// One pass: the jobs in their order, for nine minutes at most. One that fails is logged, and the next one runs.
  void Clean(const Context& ctx) const;

 private:
  void CleanUpTmpFiles(const Context& ctx) const;
  void DeleteExpiredSnapshots(const Context& ctx) const;
  void DeleteExpiredDashboardVersions(const Context& ctx) const;
  void DeleteExpiredImages(const Context& ctx) const;
  void CleanUpOldAnnotations(const Context& ctx) const;
  void ExpireOldUserInvites(const Context& ctx) const;
  void DeleteStaleShortURLs(const Context& ctx) const;
  void DeleteStaleQueryHistory(const Context& ctx) const;
  void DeleteOldLoginAttempts(const Context& ctx) const;

  void CleanUpTmpFolder(const Context& ctx, const std::string& folder) const;
  void DeleteOldLoginAttemptsWithoutLock(const Context& ctx) const;
  void LogOutcome(const Context& ctx, const Result<int64_t>& rows, std::string_view success,
                  std::string_view failure) const;

  const Dependencies services;
  const log::Logger logger = log::New("cleanup");
};

std::unique_ptr<CleanUpService> ProvideService(const Dependencies& services);

}  // namespace lumeris::cleanup
