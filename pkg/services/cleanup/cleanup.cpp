/*
 * Deletes outdated data in the background: temporary files right at the start, then everything in
 * a full pass on each tick. A pass runs its jobs one after the other under a shared time limit and
 * a tracing span. The jobs log their own outcome and return nothing, so a failure in one doesn't
 * keep the next from running. A job whose optional service is null does nothing. The age limits
 * come partly from the settings and partly from the constants here.
 */
#include "pkg/services/cleanup/cleanup.h"

#include "base/os/file.h"
#include "base/tasks/ticker.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "pkg/infra/serverlock/serverlock.h"
#include "pkg/infra/tracing/tracing.h"
#include "pkg/services/annotations/cleaner.h"
#include "pkg/services/dashboardsnapshots/service.h"
#include "pkg/services/dashver/service.h"
#include "pkg/services/loginattempt/loginattempt.h"
#include "pkg/services/ngalert/image/delete_expired.h"
#include "pkg/services/queryhistory/service.h"
#include "pkg/services/shorturls/service.h"
#include "pkg/services/temp_user/temp_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::cleanup {
namespace {

constexpr Duration Period = 10min;
// Shorter than Period, so a pass that keeps to its limit is over a minute before the next tick is
// due.
constexpr Duration Budget = 9min;
/// The jobs after that of the dashboard versions must have their turn, too.
constexpr Duration DashboardVersionsBudget = Budget / 2;
constexpr Duration LoginAttemptLifetime = 10min;
constexpr Duration ShortURLLifetime = 7 * 24h;
constexpr Duration QueryHistoryLifetime = 14 * 24h;
constexpr int64_t QueryHistoryRowLimit = 200'000;
constexpr int64_t QueryHistoryStarRowLimit = 150'000;

// Pairs a member function with the name used for its span and in the logged list, so a new job
// needs just one more row in Clean.
struct CleanUpJob {
  std::string_view Name;
  void (CleanUpService::*Run)(const Context&) const;

  std::string String() const { return text::Format("%q", Name); }
};

// A lifetime of zero keeps files for good. Otherwise a file goes once its age exceeds the
// lifetime: with 24 hours, one of exactly 24 hours stays until a later pass.
bool ShouldCleanupTempFile(const Time& modified, Duration lifetime, const Time& now) {
  return lifetime != 0s && modified + lifetime < now;
}

}  // namespace

// The first full pass comes with the first tick, after 10 minutes, so the temporary files are
// dealt with before it. Returns when the context ends, with its error.
Result<> CleanUpService::Run(const Context& ctx) {
  CleanUpTmpFiles(ctx);
  tasks::Ticker ticker(services.Clock, Period);
  while (ticker.Wait(ctx)) {
    Clean(ctx);
  }
  return ctx.Check();
}

void CleanUpService::Clean(const Context& ctx) const {
  static constexpr CleanUpJob Jobs[] = {
      {"clean up temporary files", &CleanUpService::CleanUpTmpFiles},
      {"delete expired snapshots", &CleanUpService::DeleteExpiredSnapshots},
      {"delete expired dashboard versions", &CleanUpService::DeleteExpiredDashboardVersions},
      {"delete expired images", &CleanUpService::DeleteExpiredImages},
      {"cleanup old annotations", &CleanUpService::CleanUpOldAnnotations},
      {"expire old user invites", &CleanUpService::ExpireOldUserInvites},
      {"delete stale short URLs", &CleanUpService::DeleteStaleShortURLs},
      {"delete stale query history", &CleanUpService::DeleteStaleQueryHistory},
      {"delete old login attempts", &CleanUpService::DeleteOldLoginAttempts},
  };
  const Instant start = services.Clock.Monotonic();
  const tracing::ScopedSpan pass = services.Tracer.Start(ctx, "cleanup background job");
  // Built on the context of the span, so the spans of the jobs hang below that of the pass and the
  // jobs share one deadline.
  const CancelScope limited = pass.Context().WithTimeout(Budget);
  const log::Logger log = logger.FromContext(limited);

  log.Debug("Starting cleanup jobs", "jobs", "[" + text::Join(Jobs, " ", std::mem_fn(&CleanUpJob::String)) + "]");
  for (const CleanUpJob& job : Jobs) {
    // The limit is checked between jobs. Once it is used up, the remaining jobs are dropped, not
    // queued: the next pass begins with the first again. The order of the table thus decides which
    // jobs lose out when time is short.
    if (const Result<> alive = limited.Check(); !alive) {
      log.Error("Cancelled cleanup job", "error", alive.Err(), "duration", services.Clock.Since(start));
      return;
    }
    const tracing::ScopedSpan span = services.Tracer.Start(limited, job.Name);
    (this->*job.Run)(span.Context());
  }
  log.Info("Completed cleanup jobs", "duration", services.Clock.Since(start));
}

void CleanUpService::CleanUpTmpFiles(const Context& ctx) const {
  for (const std::string& folder : {services.Cfg.ImagesDir, services.Cfg.CSVsDir}) {
    const tracing::ScopedSpan span = services.Tracer.Start(ctx, "delete stale files in temporary directory");
    span->SetAttributes("directory", folder);
    CleanUpTmpFolder(span.Context(), folder);
  }
}

void CleanUpService::CleanUpTmpFolder(const Context& ctx, const std::string& folder) const {
  const log::Logger log = logger.FromContext(ctx);
  const Result<std::vector<std::string>> names = os::ReadNames(folder);
  if (!names) {
    // A folder that doesn't exist has nothing to delete, so it isn't worth an error.
    if (!names.Is(os::ErrNotExist)) {
      log.Error("Problem reading dir", "folder", folder, "error", names.Err());
    }
    return;
  }

  // Read once, so that all files of a folder are judged by the same moment.
  const Time now = services.Clock.Now();
  size_t stale = 0;
  for (const std::string& name : *names) {
    const std::string file = path::Join(folder, name);
    const Result<os::FileInfo> info = os::StatLink(file);
    if (!info) {
      log.Error("Problem reading file", "folder", folder, "file", name, "error", info.Err());
    } else if (ShouldCleanupTempFile(info->Modified, services.Cfg.TempDataLifetime, now)) {
      ++stale;
      if (const Result<> removed = os::Remove(file); !removed) {
        log.Error("Failed to delete temp file", "file", name, "error", removed.Err());
      }
    }
  }
  log.Debug("Found old rendered file to delete", "folder", folder, "deleted", stale, "kept", names->size() - stale);
}

void CleanUpService::DeleteExpiredSnapshots(const Context& ctx) const {
  if (services.Snapshots != nullptr) {
    LogOutcome(ctx, services.Snapshots->DeleteExpiredSnapshots(ctx), "Deleted expired snapshots",
               "Failed to delete expired snapshots");
  }
}

void CleanUpService::DeleteExpiredDashboardVersions(const Context& ctx) const {
  if (services.DashboardVersions != nullptr) {
    // Just the deletion gets the tighter limit of 4.5 minutes; the outcome is logged with the
    // context of the job.
    const CancelScope limited = ctx.WithTimeout(DashboardVersionsBudget);
    LogOutcome(ctx, services.DashboardVersions->DeleteExpired(limited), "Deleted old/expired dashboard versions",
               "Failed to delete expired dashboard versions");
  }
}

void CleanUpService::DeleteExpiredImages(const Context& ctx) const {
  if (services.AlertImages != nullptr && services.Cfg.UnifiedAlerting.IsEnabled()) {
    LogOutcome(ctx, services.AlertImages->DeleteExpired(ctx), "Deleted expired images",
               "Failed to delete expired images");
  }
}

void CleanUpService::CleanUpOldAnnotations(const Context& ctx) const {
  if (services.Annotations == nullptr) {
    return;
  }
  // The outcome carries counts along with a failure, so a run that ended at the deadline still
  // reports the rows it got through.
  const annotations::CleanupOutcome outcome = services.Annotations->Run(ctx, services.Cfg);
  const log::Logger log = logger.FromContext(ctx);
  // A large backlog takes several passes, which is no failure.
  if (outcome.Failure && !outcome.Failure->Is(ErrDeadlineExceeded)) {
    log.Error("failed to clean up old annotations", "error", *outcome.Failure);
  } else {
    log.Debug("Deleted excess annotations", "annotations affected", outcome.Annotations, "annotation tags affected",
              outcome.Tags);
  }
}

void CleanUpService::ExpireOldUserInvites(const Context& ctx) const {
  const Time cutoff = services.Clock.Now() - services.Cfg.UserInviteMaxLifetime;
  LogOutcome(ctx, services.TempUsers.ExpireOldUserInvites(ctx, {.OlderThan = cutoff}), "Expired user invites",
             "Problem expiring user invites");
}

void CleanUpService::DeleteStaleShortURLs(const Context& ctx) const {
  if (services.ShortURLs != nullptr) {
    const Time cutoff = services.Clock.Now() - ShortURLLifetime;
    LogOutcome(ctx, services.ShortURLs->DeleteStaleShortURLs(ctx, {.OlderThan = cutoff}), "Deleted short urls",
               "Problem deleting stale short urls");
  }
}

void CleanUpService::DeleteStaleQueryHistory(const Context& ctx) const {
  queryhistory::Cleaner* history = services.QueryHistory;
  if (history == nullptr) {
    return;
  }
  // Handed over as Unix seconds; 14 days put it 1,209,600 seconds before now.
  const Time cutoff = services.Clock.Now() - QueryHistoryLifetime;
  LogOutcome(ctx, history->DeleteStaleQueriesInQueryHistory(ctx, cutoff.Unix()), "Deleted stale query history",
             "Problem deleting stale query history");
  // The row limits come after the deletion by age, so they bear on what is left. The three steps
  // don't wait for each other's success: a failure is logged and the next one still runs.
  LogOutcome(ctx, history->EnforceRowLimitInQueryHistory(ctx, QueryHistoryRowLimit, /*starred=*/false),
             "Enforced row limit for query_history", "Problem with enforcing row limit for query_history");
  LogOutcome(ctx, history->EnforceRowLimitInQueryHistory(ctx, QueryHistoryStarRowLimit, /*starred=*/true),
             "Enforced row limit for query_history_star", "Problem with enforcing row limit for query_history_star");
}

// The deletion is handed to the server lock under a fixed name instead of being called directly,
// with Period as the interval. An error here is about the lock; a failed deletion is logged inside
// and doesn't come back, since the callback returns nothing.
void CleanUpService::DeleteOldLoginAttempts(const Context& ctx) const {
  const Result<> locked =
      services.ServerLock.LockAndExecute(ctx, "delete old login attempts", Period,
                                         std::bind_front(&CleanUpService::DeleteOldLoginAttemptsWithoutLock, this));
  if (!locked) {
    logger.FromContext(ctx).Error("failed to lock and execute cleanup of old login attempts", "error", locked.Err());
  }
}

// To be called just through the lock above. With the brute force protection off, nothing is
// deleted.
void CleanUpService::DeleteOldLoginAttemptsWithoutLock(const Context& ctx) const {
  if (!services.Cfg.DisableBruteForceLoginProtection) {
    const Time cutoff = services.Clock.Now() - LoginAttemptLifetime;
    LogOutcome(ctx, services.LoginAttempts.DeleteOldLoginAttempts(ctx, {.OlderThan = cutoff}),
               "Deleted expired login attempts", "Problem deleting expired login attempts");
  }
}

// Turns the result of a job into a log entry, which is where its failure ends. Zero rows count as
// success.
void CleanUpService::LogOutcome(const Context& ctx, const Result<int64_t>& rows, std::string_view success,
                                std::string_view failure) const {
  if (rows) {
    logger.FromContext(ctx).Debug(success, "rows affected", *rows);
  } else {
    logger.FromContext(ctx).Error(failure, "error", rows.Err());
  }
}

std::unique_ptr<CleanUpService> ProvideService(const Dependencies& services) {
  return std::make_unique<CleanUpService>(services);
}

}  // namespace lumeris::cleanup
