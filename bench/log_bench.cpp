// What a log call costs. One that is switched off should take nanoseconds; one that is written should make one write
// and take little longer than that write alone.

#include <fcntl.h>

#include <algorithm>
#include <cstdio>

#include "base/os/file.h"
#include "base/tasks/clock.h"
#include "base/testkit/sandbox.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/file_output.h"
#include "pkg/infra/log/log.h"

namespace lumeris {
namespace {

constexpr int Rounds = 5;
constexpr int WrittenCalls = 50'000;

/// Nanoseconds for each call, in the best of a few rounds.
template <class Work>
double Measure(int calls, Work work) {
  const tasks::Clock& clock = tasks::Clock::System();
  Duration best = Duration::max();
  for (int round = 0; round < Rounds; ++round) {
    const Instant start = clock.Monotonic();
    for (int i = 0; i < calls; ++i) {
      work(i);
    }
    best = std::min(best, clock.Since(start));
  }
  return static_cast<double>(best.count()) / calls;
}

/// How many calls of write the kernel has seen from this process.
int64_t WritesSoFar() {
  const std::string counters = MUST(os::ReadFile("/proc/self/io"));
  return MUST(text::ParseInt(text::Cut(text::Cut(counters, "syscw: ").After, "\n").Before));
}

void MeasureFormat(const char* name, log::Formatter format, double bareWrite) {
  const testkit::TempFolder folder;
  const auto file =
      std::make_shared<log::FileLogWriter>(log::FileOptions{.Filename = folder / "log", .Format = format});
  MUST(file->Init());
  log::SetOutputs({{.Target = file}});

  const log::Logger logger = log::New("context").New("userId", 1, "orgId", 1);
  const int64_t writesBefore = WritesSoFar();
  const double written = Measure(WrittenCalls, [&](int i) {
    logger.Info("Request Completed", "method", "GET", "path", "/api/health", "status", 200, "size", i);
  });
  const double writes = static_cast<double>(WritesSoFar() - writesBefore) / (Rounds * WrittenCalls);
  std::printf("%-8s %6.0f ns, a bare write %4.0f ns: ratio %.1f; %.2f writes for each record\n", name, written,
              bareWrite, written / bareWrite, writes);
  MUST(file->Close());
}

void Run() {
  const testkit::TempFolder folder;
  os::File bare = MUST(os::File::Open(folder / "bare", O_WRONLY | O_APPEND | O_CREAT, 0644));
  const std::string line(150, 'x');
  const double bareWrite = Measure(WrittenCalls, [&](int) { MUST(bare.Write(line)); });

  MeasureFormat("text", log::FormatText, bareWrite);
  MeasureFormat("json", log::FormatJSON, bareWrite);
  MeasureFormat("console", log::FormatConsole, bareWrite);

  const log::Logger logger = log::New("context");
  std::printf("disabled %6.1f ns\n", Measure(10'000'000, [&](int i) { logger.Debug("Request Completed", "size", i); }));
}

}  // namespace
}  // namespace lumeris

int main() {
  lumeris::Run();
}
