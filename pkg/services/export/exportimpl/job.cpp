/*
 * Keeps a job's status behind a mutex and passes it to the broadcaster, and builds on that a job
 * that does nothing but tick. The constructor reports the start, Note and Report change the status
 * in between, and Finish reports the end. The dummy job keeps itself going: a tick sets the next
 * wake-up until a stop is requested or the total is reached.
 */
#include "pkg/services/export/exportimpl/job.h"

#include <cmath>

#include "base/crypto/random.h"
#include "base/errors/guard.h"
#include "base/tasks/sleeper.h"
#include "base/time/time.h"

namespace lumeris::exporting {
namespace {

class DummyExportJob final : public ReportingJob {
 public:
  DummyExportJob(tasks::Clock& clock, StatusBroadcaster broadcaster)
      : ReportingJob(log::New("dummy_export_job"), clock, std::move(broadcaster)) {
    logger.Info("Starting dummy export job");
    ticks.WakeAfter(1s);
  }

 private:
  void Tick() {
    // Set before the work, so the last tick has to cancel it again below.
    ticks.WakeAfter(1s);
    bool isLast = false;
    const Result<> fault = errors::Guard([&] {
      Report([&](ExportStatus& status) {
        status.Changed = NowInMilliseconds();
        status.Index += 1;
        status.Last = text::Format("ITEM: %d", status.Index);
        isLast = stopRequested || status.Index >= total;
      });
    });
    if (isLast || !fault) {
      ticks.Cancel();
      logger.Info("Finished dummy export job");
      Finish(fault);
    }
  }

  // A fraction of 0.25 gives 15 ticks, so about 15 seconds.
  const int64_t total = std::lround(10 + 20 * crypto::RandomFraction());
  // Declared last, so that it is destroyed before the total that Tick reads.
  tasks::Sleeper ticks{clock, [this](const Context&) { Tick(); }};
};

}  // namespace

ReportingJob::ReportingJob(log::Logger logger, tasks::Clock& clock, StatusBroadcaster broadcaster)
    : logger(std::move(logger)), clock(clock), broadcaster(std::move(broadcaster)) {
  Report([&](ExportStatus& status) {
    status.Running = true;
    status.Target = "git export";
    status.Started = NowInMilliseconds();
  });
}

ExportStatus ReportingJob::GetStatus() const {
  const std::lock_guard lock(mutex);
  return status;
}

void ReportingJob::Note(const std::function<void(ExportStatus&)>& change) {
  const std::lock_guard lock(mutex);
  change(status);
}

// The broadcaster runs under the lock, which keeps broadcasts in the order of the changes. It must
// not call back into this job's status methods, as the mutex isn't recursive.
void ReportingJob::Report(const std::function<void(ExportStatus&)>& change) {
  const std::lock_guard lock(mutex);
  change(status);
  broadcaster(status);
}

void ReportingJob::Finish(const Result<>& fault, std::string_view target) {
  if (!fault) {
    logger.Error("export panic", "error", fault.Err());
  }
  Report([&](ExportStatus& status) {
    status.Finished = NowInMilliseconds();
    status.Running = false;
    // A fault replaces whatever status is there. Otherwise a status set earlier, such as the git
    // job's "ERROR", stays, and only an empty one becomes "done".
    if (!fault) {
      status.Status = text::Format("ERROR: %v", fault.Err());
    } else if (status.Status.empty()) {
      status.Status = "done";
    }
    if (!target.empty()) {
      status.Target = target;
    }
  });
}

int64_t ReportingJob::NowInMilliseconds() const {
  return clock.Now().UnixMilli();
}

std::unique_ptr<Job> StartDummyExportJob(tasks::Clock& clock, StatusBroadcaster broadcaster) {
  return std::make_unique<DummyExportJob>(clock, std::move(broadcaster));
}

}  // namespace lumeris::exporting
