// 1,000 dashboard files of 100 KiB, on SQLite. $TMPDIR has to be on a real disk.
//
// A walk over files that nobody has changed should take at most 1.5 times as long as md5sum. Making the dashboards
// should take no longer than one client needs to save the same ones over HTTP.

#include <cstdio>
#include <cstdlib>

#include "base/os/memory.h"
#include "base/text/strings.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/services/provisioning/dashboards/dashboards.h"

namespace lumeris {
namespace {

constexpr int Files = 1000;
constexpr size_t FileSize = 100 * 1024;

std::string MakeDashboard(std::string_view name, int number) {
  std::string panels;
  for (int id = 1; panels.size() < FileSize; ++id) {
    panels += text::Format(
        R"x({"id":%d,"type":"timeseries","title":"Pool %d","gridPos":{"h":8,"w":12,"x":0,"y":%d},"targets":[{"expr":)x"
        R"x("sum(rate(pool_bytes_total{pool=\"%d\"}[5m])) by (instance)","refId":"A"}]},)x",
        id, number, id * 8, id);
  }
  panels.pop_back();
  return text::Format(R"({"uid":"%s%d","title":"%s %d","panels":[%s]})", name, number, name, number, panels);
}

void Run() {
  testkit::Console console({.RealTime = true});
  log::SetOutputs({});
  const testkit::TempFolder folder;
  folder.Write("config/a.yaml",
               text::Format("apiVersion: 1\nproviders: [{name: files, options: {path: %q}}]", folder / "files"));
  std::vector<std::string> bodies;
  for (int number = 0; number < Files; ++number) {
    folder.Write(text::Format("files/%d.json", number), MakeDashboard("file", number));
    bodies.push_back(text::Format(R"({"dashboard":%s})", MakeDashboard("post", number)));
  }
  testkit::Caller admin = console.As(console.Admin());
  const wiring::Graph& graph = console.Services();
  const auto provisioner = MUST(provisioning::dashboards::Provisioner::New(
      {}, folder / "config",
      {.Store = *graph.SQLStore, .Provisioned = *graph.DashboardProvisioning, .Clock = *graph.Clock}));
  const double byFile = Milliseconds([&] { MUST(provisioner->Provision({})); });
  const double byHTTP = Milliseconds([&] {
    for (const std::string& body : bodies) {
      if (const testkit::Answer answer = admin.Post("/api/dashboards/db", body); answer.Status != http::StatusOK) {
        errors::Fail("%d: %s", answer.Status, answer.Body);
      }
    }
  });
  std::printf("1,000 new dashboards: from files %.0f ms, over HTTP %.0f ms, ratio %.2f (at most 1)\n", byFile, byHTTP,
              byFile / byHTTP);

  Timing walk;
  Timing md5sum;
  const std::string command = text::Format("md5sum %s/*.json >/dev/null", folder / "files");
  for (int round = 0; round < 10; ++round) {
    walk.Run([&] { MUST(provisioner->Provision({})); });
    md5sum.Run([&] { return std::system(command.c_str()); });
  }
  std::printf("Unchanged: walk %.0f ms, md5sum %.0f ms, ratio %.2f (at most 1.5)\n", walk.Best, md5sum.Best,
              walk.Best / md5sum.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
