/*
 * Runs one git export in the background and keeps its status up to date. Start hands Run to the
 * task group; from there control goes through DoExportWithHistory, which opens the commit helper,
 * and ExportAll, which walks the organisations, to Process, which walks the tree of exporters.
 * Progress comes back through the helper's Broadcast callback, and Finish is the last step, which
 * clears Running.
 */
#include "pkg/services/export/exportimpl/git_job.h"

#include "base/errors/guard.h"
#include "base/tasks/group.h"
#include "pkg/services/org/org.h"

namespace lumeris::exporting {
namespace {

class GitExportJob final : public ReportingJob {
 public:
  GitExportJob(const ExportConfig& config, const Content& content, org::Service& orgs, std::string rootDir,
               StatusBroadcaster broadcaster)
      : ReportingJob(log::New("git_export_job"), content.Clock, std::move(broadcaster)),
        config(config),
        content(content),
        orgs(orgs),
        rootDir(std::move(rootDir)) {}

  // Only asks the task to stop. The wait comes as the members go: task is declared last and so
  // destroyed first, while the config, content and folder that Run uses still exist.
  ~GitExportJob() override { stopRequested = true; }

  Result<> Start() {
    const bool started = task.Start([this](const Context& ctx) -> Result<> {
      Run(ctx);
      return {};
    });
    // Run won't be called, so the running status set by the constructor has to be ended here.
    if (!started) {
      const Result<> outcome = task.Wait();
      Finish(outcome, rootDir);
      return outcome;
    }
    return {};
  }

 private:
  void Run(const Context& ctx) {
    // A returned error is reported inside and leaves fault a success, so Finish keeps the "ERROR"
    // status. What Guard itself catches reaches Finish as a fault.
    const Result<> fault = errors::Guard([&] {
      if (const Result<> exported = DoExportWithHistory(ctx); !exported) {
        logger.Error("ERROR", "e", exported.Err());
        Report([&](ExportStatus& status) {
          status.Status = "ERROR";
          status.Last = exported.Err().Text();
        });
      }
    });
    logger.Info("Finished git export job");
    Finish(fault, rootDir);
  }

  Result<> DoExportWithHistory(const Context& ctx) {
    CommitHelper helper = TRY(CommitHelper::New(ctx, {.Clock = clock,
                                                      .RootDir = rootDir,
                                                      .StopRequested = stopRequested,
                                                      .Broadcast = [this](std::string_view path) {
                                                        Report([&](ExportStatus& status) {
                                                          status.Index += 1;
                                                          status.Last = path;
                                                          status.Changed = NowInMilliseconds();
                                                        });
                                                      }}));
    const Result<> exported = ExportAll(helper);
    if (exported) {
      Report([](ExportStatus& status) { status.Target = "pruning..."; });
    }
    // Also after a failure, so that the commits made so far are a clean worktree.
    const Result<> finished = helper.Finish();
    return exported ? finished : exported;
  }

  Result<> ExportAll(CommitHelper& helper) {
    const std::vector<models::OrgDTO> all = TRY(orgs.Search(helper.Ctx(), {}));
    for (const models::OrgDTO& org : all) {
      std::string folder;
      // A single organisation gets no folder of its own. Two with the ids 1 and 4 go to org_1 and
      // org_4, and the count of orgs ends at 2.
      if (all.size() > 1) {
        folder = text::Format("org_%d", org.Id);
        Note([](ExportStatus& status) { ++status.Count["orgs"]; });
      }
      TRY(helper.InitOrg(content.DB, org.Id, folder));
      TRY(Process(helper, AllExporters()));
    }
    return {};
  }

  Result<> Process(CommitHelper& helper, const std::vector<Exporter>& exporters) {
    for (const Exporter& exporter : exporters) {
      const std::string key(exporter.Key);
      // Leaving out an exporter leaves out those nested in it too. A key listed with false is
      // still exported.
      if (const auto excluded = config.Exclude.find(key); excluded != config.Exclude.end() && excluded->second) {
        continue;
      }
      Note([&](ExportStatus& status) { status.Target = key; });
      const int64_t before = helper.Counter();
      if (exporter.Process != nullptr) {
        TRY(exporter.Process(helper, content, config));
      }
      TRY(Process(helper, exporter.Exporters));
      // Taken after the nested exporters, so it includes their share: if the counter goes from 10
      // to 14 here and to 17 in them, this key gains 7. Adding sums it over the organisations.
      Note([&](ExportStatus& status) { status.Count[key] += helper.Counter() - before; });
    }
    return {};
  }

  const ExportConfig config;
  const Content content;
  org::Service& orgs;
  const std::string rootDir;
  tasks::Group task;
};

}  // namespace

Result<std::unique_ptr<Job>> StartGitExportJob(const ExportConfig& config, const Content& content, org::Service& orgs,
                                               std::string rootDir, StatusBroadcaster broadcaster) {
  auto job = std::make_unique<GitExportJob>(config, content, orgs, std::move(rootDir), std::move(broadcaster));
  TRY(job->Start());
  return job;
}

}  // namespace lumeris::exporting
