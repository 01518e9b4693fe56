#pragma once

#include <atomic>
#include <functional>
#include <mutex>

#include "pkg/infra/log/log.h"
#include "pkg/services/export/export.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::exporting {

/// Tells those who look on how far a job is.
using StatusBroadcaster = std::function<void(const ExportStatus&)>;

/// A job that is running or has ended. Destroying it stops it and waits for its end. Safe to use from any thread.
class Job {
 public:
  virtual ~Job() = default;

  virtual ExportStatus GetStatus() const = 0;

  /// Asks it to end early, and doesn't wait.
  virtual void RequestStop() = 0;
};

/// What all kinds of jobs have in common. What is reported is broadcast before anybody can ask for it, so a job's last
/// word comes before the next one's first.
class ReportingJob : public Job {
 public:
  ExportStatus GetStatus() const final;
  void RequestStop() final { stopRequested = true; }

 protected:
  /// The job counts as running from now on.
  ReportingJob(log::Logger logger, tasks::Clock& clock, StatusBroadcaster broadcaster);

  /// A change that goes with the next report.
  void Note(const std::function<void(ExportStatus&)>& change);

  void Report(const std::function<void(ExportStatus&)>& change);

  /// Reports the end, and what broke the task off, if something did. An empty target leaves the last one.
  void Finish(const Result<>& fault, std::string_view target = {});

  int64_t NowInMilliseconds() const;

  const log::Logger logger;
  tasks::Clock& clock;
  std::atomic<bool> stopRequested = false;

 private:
  const StatusBroadcaster broadcaster;
  mutable std::mutex mutex;
  ExportStatus status;
};

/// A job that only ticks, each second for 10 to 30 seconds.
std::unique_ptr<Job> StartDummyExportJob(tasks::Clock& clock, StatusBroadcaster broadcaster);

}  // namespace lumeris::exporting
