/*
 * Samples the memory and processor time of its own process until the context ends, then writes one
 * log entry. GetProcessCPU runs `ps aux` and hands the whole output to ParseProcessCPU;
 * FormatBytes makes the memory figures readable.
 */
#include "pkg/services/searchV2/searchimpl/resource_reports.h"

#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>

#include "base/os/child_process.h"
#include "base/os/environment.h"
#include "base/tasks/wait.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/infra/log/log.h"

namespace lumeris::searchV2 {
namespace {

const log::Logger& Log() {
  static const log::Logger logger = log::New("searchIndex");
  return logger;
}

Result<double> GetProcessCPU(const Context& ctx) {
  const auto listing = TRY(os::ChildProcess::Start({.Arguments = {"ps", "aux"}, .Environment = os::AllEnv()}));
  std::string output;
  // A piece may end in the middle of a line, so parsing waits until all are joined.
  while (const std::optional<os::ChildProcess::Output> piece = TRY(listing->Read(ctx))) {
    output += piece->IsError ? "" : piece->Text;
  }
  return ParseProcessCPU(output, getpid());
}

}  // namespace

void DebugResourceUsage(const Context& ctx, Duration period) {
  uint64_t maxHeapInUse = 0;
  uint64_t maxSys = 0;
  std::vector<double> cpuPercent;
  do {
    const struct mallinfo2 heap = mallinfo2();
    // Large blocks are mapped outside the arena, so hblkhd is added to both figures.
    maxHeapInUse = std::max<uint64_t>(maxHeapInUse, heap.uordblks + heap.hblkhd);
    maxSys = std::max<uint64_t>(maxSys, heap.arena + heap.hblkhd);
    // Of the processor time every sample is kept, not just the highest. A failure after the
    // context has ended is not logged, as the ending itself may have caused it.
    if (const Result<double> cpu = GetProcessCPU(ctx)) {
      cpuPercent.push_back(*cpu);
    } else if (!ctx.IsDone()) {
      Log().Error("CPU stats error", "error", cpu.Err());
    }
  } while (tasks::Sleep(ctx, period));
  Log().Warn("Resource usage during indexing", "maxHeapInUse", FormatBytes(maxHeapInUse), "maxSys", FormatBytes(maxSys),
             "cpuPercent", cpuPercent);
}

Result<double> ParseProcessCPU(std::string_view listing, int processID) {
  for (const std::string_view line : text::SplitViews(listing, "\n")) {
    const std::vector<std::string> columns = text::FieldsBy(line, " ");
    // The heading's "PID" is no number and becomes -1, which matches no real process.
    if (columns.size() > 2 && text::ParseInt(columns[1]).Or(-1) == processID) {
      return text::ParseFloat(columns[2]);
    }
  }
  return errors::New("process not found");
}

std::string FormatBytes(uint64_t count) {
  if (count < 10) {
    return text::Format("%d B", count);
  }
  // For 1536 the exponent is 1 and the number 1.5, so "1.5 KiB". The largest uint64_t has exponent
  // 6, the last unit. Zero has no logarithm, but has returned above.
  constexpr std::array Units = {"B", "KiB", "MiB", "GiB", "TiB", "PiB", "EiB"};
  const double exponent = std::floor(std::log(static_cast<double>(count)) / std::log(1024));
  const double number = std::floor(static_cast<double>(count) / std::pow(1024, exponent) * 10 + 0.5) / 10;
  return text::Format("%.1f %s", number, Units[static_cast<size_t>(exponent)]);
}

}  // namespace lumeris::searchV2
