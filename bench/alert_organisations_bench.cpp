// The alert managers of 1,000 organisations with stored configurations, on SQLite. Each should add at most 1 ms to the
// start of the server, and 0.2 ms of processor time to a synchronisation that finds nothing new.

#include <cstdio>
#include <memory>

#include "base/os/memory.h"
#include "base/text/strings.h"
#include "bench/lib/process.h"
#include "bench/lib/timing.h"
#include "pkg/infra/log/output.h"
#include "pkg/server/testkit/console.h"
#include "pkg/server/wiring/alerting.h"
#include "pkg/services/ngalert/notifier/multiorg_alertmanager.h"

namespace lumeris {
namespace {

constexpr int Organisations = 1000;
constexpr int Rounds = 5;

struct Cost {
  double Start = 1e9;            ///< In milliseconds.
  double Synchronisation = 1e9;  ///< In milliseconds of processor time.
};

/// The least cost of a server beside `first` in some starts. Only the first start stores what organisations begin with.
Cost Measure(testkit::Console& first) {
  const testkit::Console::Options options{
      .Settings = text::Format("[paths]\ndata = %s", first.Folder / "restarted"), .Beside = &first, .RealTime = true};
  Cost best;
  for (int round = 0; round < Rounds; ++round) {
    std::unique_ptr<testkit::Console> restarted;
    best.Start = std::min(best.Start, Milliseconds([&] { restarted = std::make_unique<testkit::Console>(options); }));
    const double before = ProcessorSeconds();
    MUST(restarted->Services().Alerting->MultiOrgAlertmanager->LoadAndSyncAlertmanagersForOrgs({}));
    best.Synchronisation = std::min(best.Synchronisation, (ProcessorSeconds() - before) * 1000);
  }
  return best;
}

void Run() {
  log::SetOutputs({});
  testkit::Console first({.RealTime = true});
  const Cost ofOne = Measure(first);
  for (int number = 0; number < Organisations; ++number) {
    first.NewOrg(text::Format("Organisation %d", number));
  }
  const Cost ofAll = Measure(first);
  std::printf(
      "Each organisation adds %.2f ms to a start of %.0f ms (at most 1), and %.3f ms of processor time to a "
      "synchronisation (at most 0.2)\n",
      (ofAll.Start - ofOne.Start) / Organisations, ofOne.Start,
      (ofAll.Synchronisation - ofOne.Synchronisation) / Organisations);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::os::KeepFreedMemory();  // As the server does.
  lumeris::Run();
}
