#pragma once

#include <cstdint>
#include <ctime>
#include <fstream>
#include <string>
#include <string_view>

#include "base/os/file.h"
#include "base/text/strings.h"

namespace lumeris {

/// What all threads of the process have used of the processors.
inline double ProcessorSeconds() {
  timespec used{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
  return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9;
}

/// A line of /proc/self/status, such as "Threads" or "VmRSS", the latter in KiB.
inline int64_t OfProcess(std::string_view name) {
  const std::string status = MUST(os::ReadFile("/proc/self/status"));
  return std::stoll(std::string(text::Cut(status, text::Concat("\n", name, ":")).After));
}

/// The most memory that the process has had since the last call, in MiB.
inline double PeakOfMemory() {
  const auto peak = static_cast<double>(OfProcess("VmHWM"));
  std::ofstream("/proc/self/clear_refs") << "5";
  return peak / 1024;
}

}  // namespace lumeris
