/*
 * Answers the HTTP requests that list the exporters and start, stop and watch an export, with one
 * job at a time. The service holds a job from the beginning, a stopped one at first, so the
 * handlers needn't check for null. A new export replaces it, but only once it has ended. Status
 * changes go the other way: the job calls the broadcaster, which publishes them as JSON to the
 * organisation that asked for the export.
 */
#include "pkg/services/export/exportimpl/service.h"

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/text/path.h"
#include "pkg/api/response/or_answer.h"
#include "pkg/models/req_context.h"
#include "pkg/services/export/exportimpl/git_job.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/live/publisher.h"
#include "pkg/setting/cfg.h"
#include "pkg/web/binding.h"

namespace lumeris::exporting {
namespace {

struct Options {
  std::vector<Exporter> Exporters;
};
DESCRIBE(Options, FIELD(Exporters, .json = "exporters"));

struct StartedExport {
  ExportConfig Cfg;
  ExportStatus Status;
};
DESCRIBE(StartedExport, FIELD(Cfg, .json = "cfg"), FIELD(Status, .json = "status"));

/// The body is JSON whatever its content type, and there must be one.
response::OrAnswer<ExportConfig> ConfigIn(const http::Request& request) {
  // Both a body that can't be read and one that doesn't parse as a config end as a bad request
  // with the same message.
  const auto unreadable = [](const Error& error) {
    return response::Error(http::StatusBadRequest, "unable to read config", error);
  };
  const std::string body = TRY_OR(web::ReadBody(request), unreadable(error));
  return TRY_OR(json::Unmarshal<ExportConfig>(body), unreadable(error));
}

/// Stands in before the first export.
class StoppedJob final : public Job {
 public:
  explicit StoppedJob(const tasks::Clock& clock) : clock(clock) {}

  ExportStatus GetStatus() const override { return {.Changed = clock.Now().UnixMilli()}; }
  void RequestStop() override {}

 private:
  const tasks::Clock& clock;
};

class StandardExport final : public ExportService {
 public:
  explicit StandardExport(const Dependencies& services)
      : services(services), exportJob(std::make_unique<StoppedJob>(services.Clock)) {}

  response::Response HandleGetOptions(models::ReqContext&) override {
    return response::JSON(http::StatusOK, Options{AllExporters()});
  }

  response::Response HandleGetStatus(models::ReqContext&) override {
    const std::lock_guard lock(mutex);
    return response::JSON(http::StatusOK, exportJob->GetStatus());
  }

  response::Response HandleRequestStop(models::ReqContext&) override {
    const std::lock_guard lock(mutex);
    // Doesn't wait, so the status sent back may still say that the job is running.
    exportJob->RequestStop();
    return response::JSON(http::StatusOK, exportJob->GetStatus());
  }

  response::Response HandleRequestExport(models::ReqContext& c) override {
    // Read before the lock is taken, so that a slow request body doesn't hold up those who ask for
    // the status.
    const auto config = TRY(ConfigIn(c.Req()));
    const std::lock_guard lock(mutex);
    // Checked under the same lock as the replacement below, so two requests at once can't both
    // start a job.
    if (exportJob->GetStatus().Running) {
      logger.Error("export already running");
      return response::Error(http::StatusLocked, "export already running");
    }
    // The organisation's id is copied because the job outlives the request and its context.
    const StatusBroadcaster broadcaster = [this, orgID = c.OrgID](const ExportStatus& status) {
      BroadcastStatus(orgID, status);
    };
    if (config.Format == "git") {
      // Named by the second: at Unix time 1700000000 the folder is export_git/git_1700000000 under
      // the data path.
      const std::string folder =
          path::Join(services.Cfg.DataPath, "export_git", text::Format("git_%d", services.Clock.Now().Unix()));
      if (!os::MakeDirectories(folder, 0777)) {
        return response::Error(http::StatusBadRequest, "Error creating export folder");
      }
      const Content content{.DB = services.DB,
                            .Clock = services.Clock,
                            .DataSources = services.DataSources,
                            .Playlists = services.Playlists};
      // Kept apart from exportJob until it has started, so after a failure the old job and its
      // last status are still there.
      Result<std::unique_ptr<Job>> started = StartGitExportJob(config, content, services.Orgs, folder, broadcaster);
      if (!started) {
        logger.Error("failed to start export job", "err", started.Err());
        return response::Error(http::StatusBadRequest, "failed to start export job", started.Err());
      }
      // The old job has already reported its end, so destroying it here waits at most for its task
      // to return.
      exportJob = std::move(*started);
    } else if (config.Format == "dummy") {
      exportJob = StartDummyExportJob(services.Clock, broadcaster);
    } else {
      return response::Error(http::StatusBadRequest, "Unsupported job format");
    }
    return response::JSON(http::StatusOK, StartedExport{config, exportJob->GetStatus()});
  }

 private:
  // Must not take the service's mutex: a job's constructor reports its start while
  // HandleRequestExport holds it, and that would deadlock. Failures are only logged, so an export
  // goes on even if nobody can be told about it.
  void BroadcastStatus(int64_t orgID, const ExportStatus& status) const {
    const Result<std::string> message = json::Marshal(status);
    if (!message) {
      logger.Warn("Error making message", "err", message.Err());
      return;
    }
    if (const Result<> published = services.Live.Publish(orgID, "zephrin/broadcast/export", *message); !published) {
      logger.Warn("Error Publish message", "err", published.Err());
    }
  }

  const log::Logger logger = log::New("export_service");
  // The copy still refers to the caller's objects, which must outlive this service.
  const Dependencies services;
  std::mutex mutex;
  // Declared last, so that it is destroyed first: until the job has ended, its broadcaster uses
  // the logger and the services above.
  std::unique_ptr<Job> exportJob;
};

/// Stands in while the feature is off.
class StubExport final : public ExportService {
 public:
  response::Response HandleGetOptions(models::ReqContext&) override { return Refuse(); }
  response::Response HandleGetStatus(models::ReqContext&) override { return Refuse(); }
  response::Response HandleRequestExport(models::ReqContext&) override { return Refuse(); }
  response::Response HandleRequestStop(models::ReqContext&) override { return Refuse(); }

 private:
  static response::Response Refuse() { return response::Error(http::StatusForbidden, "feature not enabled"); }
};

}  // namespace

std::unique_ptr<ExportService> ProvideService(const Dependencies& services) {
  // Looked up once, so switching the feature later has no effect on a service already made.
  if (!services.Toggles.IsEnabled(featuremgmt::FlagExport)) {
    return std::make_unique<StubExport>();
  }
  return std::make_unique<StandardExport>(services);
}

}  // namespace lumeris::exporting
