// How long the store takes to be ready on SQLite with the shipped settings: under a second for a new database, under
// 100 ms for one that exists. The file lies in $TMPDIR, which has to be on a real disk for the first figure to count.

#include <algorithm>
#include <cstdio>

#include "base/tasks/clock.h"
#include "base/testkit/sandbox.h"
#include "pkg/infra/log/output.h"
#include "pkg/services/sqlstore/testkit/store.h"

namespace lumeris {
namespace {

constexpr int Rounds = 5;

/// Opens the database, migrates it, and sees to the first administrator.
Duration TimeToReady(const std::string& path) {
  sqlstore::testkit::Surroundings around(text::Format("[database]\npath = %s\n", path));
  const tasks::Clock& clock = tasks::Clock::System();
  const Instant start = clock.Monotonic();
  const auto store = MUST(sqlstore::ProvideService(around.ForStore()));
  return clock.Since(start);
}

void Report(const char* what, Duration best, int limitMilliseconds) {
  const double milliseconds = std::chrono::duration<double, std::milli>(best).count();
  std::printf("%-18s %7.1f ms, limit %4d ms: ratio %.2f\n", what, milliseconds, limitMilliseconds,
              milliseconds / limitMilliseconds);
}

void Run() {
  log::SetOutputs({});
  Duration fresh = Duration::max();
  Duration existing = Duration::max();
  for (int round = 0; round < Rounds; ++round) {
    const testkit::TempFolder folder;
    fresh = std::min(fresh, TimeToReady(folder / "store.db"));
    existing = std::min(existing, TimeToReady(folder / "store.db"));
  }
  Report("new database", fresh, 1000);
  Report("existing database", existing, 100);
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
