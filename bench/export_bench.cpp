// Exports dashboards of 20 KB from SQLite, 100 in each folder and each as a commit, and imports the same history with
// `git fast-import`.
//
// For 100 folders the export takes at most 0.7 of git's time and 64 MiB more memory; for 1,000 folders, with ten times
// the dashboards, at most 12 times as long as for 100. $TMPDIR needs room for 8 GB.

#include <fcntl.h>
#include <unistd.h>

#include <cstdio>

#include "base/os/memory.h"
#include "base/tasks/queue.h"
#include "base/testkit/process.h"
#include "base/text/strings.h"
#include "bench/lib/process.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/export/exportimpl/git_job.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::exporting {
namespace {

constexpr int DashboardsEach = 100;
// The least length: panels are added until it is reached, so a dashboard is slightly longer.
constexpr size_t DashboardSize = 20'000;
constexpr int Rounds = 3;

// The number goes into titles and queries, so that no two dashboards are the same. For number 100,
// panel 3 is called "Pool 3103 usage" and lies at x 12 and y 8, since panels fill rows of two.
std::string MakeDashboard(int number) {
  std::string dashboard = text::Format(R"({"title":"Storage %d","tags":["a","b"],"panels":[)", number);
  for (int id = 0; dashboard.size() < DashboardSize; ++id) {
    dashboard += text::Format(
        R"x({"id":%d,"type":"timeseries","title":"Pool %d usage","gridPos":{"h":8,"w":12,"x":%d,"y":%d},)x"
        R"x("targets":[{"expr":"sum(rate(pool_bytes_total{pool=\"%d\"}[5m])) by (instance)","refId":"A"}]},)x",
        id, number * 31 + id, id % 2 * 12, id / 2 * 8, number * 7 + id);
  }
  // Each panel ends with a comma, and JSON allows none after the last. There is always one to
  // remove, because the opening text is shorter than DashboardSize.
  dashboard.pop_back();
  return dashboard + "]}";
}

class Installation {
 public:
  explicit Installation(int folders) {
    log::SetOutputs({});
    // All rows go into one transaction, so a failed insert leaves none of them behind and ends the
    // program's setup.
    MUST(store.WithTransactionalDbSession({}, [&](db::DBSession& session) -> Result<> {
      for (int folder = 1; folder <= folders; ++folder) {
        TRY(Insert(session, folder, 0, text::Format(R"({"title":"Folder %d"})", folder)));
        // Folders take the ids from 1 to `folders`, and dashboards follow without a clash. With
        // 100 folders, folder 1 holds the numbers 100 to 199 under the ids 200 to 299, and the
        // last dashboard has the id 10,199.
        for (int number = folder * DashboardsEach; number < (folder + 1) * DashboardsEach; ++number) {
          TRY(Insert(session, folders + number, folder, MakeDashboard(number)));
        }
      }
      return {};
    }));
  }

  /// Into an empty folder.
  void Export(const std::string& folder) const {
    const wiring::Graph& graph = console.Services();
    // Declared before the job and so destroyed after it, because the job's callback refers to it.
    tasks::Queue<ExportStatus> ends(1);
    const std::unique_ptr<Job> job = MUST(StartGitExportJob({},
                                                            {.DB = store,
                                                             .Clock = tasks::Clock::System(),
                                                             .DataSources = *graph.DataSources,
                                                             .Playlists = *graph.Playlists},
                                                            *graph.Orgs, folder, [&](const ExportStatus& status) {
                                                              // Reports of progress are passed over, so Receive
                                                              // below returns only with the status at the job's
                                                              // end.
                                                              if (!status.Running) {
                                                                ends.Offer(status);
                                                              }
                                                            }));
    if (const ExportStatus end = MUST(ends.Receive({})); end.Status != "done") {
      errors::Fail("the export has failed: %s", end.Last);
    }
  }

 private:
  // A `folder` of 0 makes the row itself a folder at the top; otherwise it is the id of the folder
  // that holds the dashboard.
  static Result<> Insert(db::DBSession& session, int64_t id, int64_t folder, const std::string& data) {
    // Each row has a second of its own, later for a higher id, so all folders are older than the
    // first dashboard. The row with id 200 is saved at 1'600'000'200.
    const Time saved = Time::FromUnix(1'600'000'000 + id);
    const brelko::ValueMap row = {{"id", id},
                                  {"uid", text::Format("uid%d", id)},
                                  {"slug", text::Format("storage-%d", id)},
                                  {"title", text::Format("Storage %d", id)},
                                  {"org_id", 1},
                                  {"version", 1},
                                  {"created", saved},
                                  {"updated", saved},
                                  {"is_folder", folder == 0},
                                  {"folder_id", folder},
                                  {"data", data}};
    TRY(session.Table("dashboard").Insert(row));
    return {};
  }

  const testkit::Console console{{.RealTime = true}};
  // Belongs to the console, which has to be declared first so that it exists here and outlives
  // this reference.
  db::DB& store = *console.Services().SQLStore;
};

void Run(std::FILE* report) {
  // The command passes through a shell, so it may redirect its input and output. Git refuses some
  // repositories that belong to another user, which the setting for safe.directory prevents in the
  // temporary folders.
  const auto git = [](const std::string& folder, const std::string& command) {
    const testkit::Outcome outcome =
        testkit::Run({.Arguments = {"sh", "-c", "git -c safe.directory='*' " + command}, .Directory = folder});
    if (outcome.Status != 0) {
      errors::Fail("git %s: %s", command, outcome.Output);
    }
  };
  // Outside the block, because the larger export is compared with it at the end. The block itself
  // ends the small installation before the large one is made.
  Timing few;
  {
    const Installation installation(100);
    Timing import;
    double memory = 0;
    for (int round = 0; round < Rounds; ++round) {
      const testkit::TempFolder exported;
      PeakOfMemory();
      // Subtracted from the peak after the export, so that the figure is what the export adds to
      // the memory already held, such as the installation's.
      const double before = PeakOfMemory();
      few.Run([&] { installation.Export(exported.Path()); });
      // The worst round counts for memory, unlike the times, which are compared by their best.
      memory = std::max(memory, PeakOfMemory() - before);
      const testkit::TempFolder imported;
      // Git gets the history that was just exported, so both sides of the ratio deal with the same
      // commits. Writing it and making the empty repository aren't timed.
      git(exported.Path(), "fast-export main >" + imported / "history");
      git(imported.Path(), "init --quiet --bare .");
      import.Run([&] { git(imported.Path(), "fast-import --quiet <history"); });
    }
    // The limits are only printed: a ratio above them doesn't change the exit status, so somebody
    // has to read the figures.
    std::fprintf(report, "10,000 dashboards: export %.1f s, fast-import %.1f s, ratio %.2f (at most 0.7); ",
                 few.Best / 1000, import.Best / 1000, few.Best / import.Best);
    std::fprintf(report, "%.0f MiB more memory (at most 64)\n", memory);
  }
  const Installation installation(1000);
  Timing many;
  for (int round = 0; round < Rounds; ++round) {
    const testkit::TempFolder exported;
    many.Run([&] { installation.Export(exported.Path()); });
  }
  // Time that grew exactly with the number of dashboards would give a ratio of 10, so 12 leaves a
  // fifth for what grows faster.
  std::fprintf(report, "Ten times the folders: %.1f s, ratio %.1f (at most 12)\n", many.Best / 1000,
               many.Best / few.Best);
}

}  // namespace
}  // namespace lumeris::exporting

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  // The copy has to be made before descriptor 1 is turned to /dev/null below, since it is then the
  // only way to the real output.
  std::FILE* report = fdopen(dup(STDOUT_FILENO), "w");
  // Shows each finished line at once, even when the output is a pipe or a file. It has to come
  // before the first write to the stream.
  std::setvbuf(report, nullptr, _IOLBF, 0);
  dup2(open("/dev/null", O_WRONLY), STDOUT_FILENO);  // The export names each commit there.
  lumeris::exporting::Run(report);
}
