/*
 * Reports the processor time, memory, descriptors, threads and start of the running process. Each
 * Collect has Read gather all values afresh from /proc and the system, so nothing is kept between
 * scrapes. The table Figures ties each metric to a member of Readings, and both Describe and
 * Collect walk it, which keeps their names and types alike. A new figure needs a member, its value
 * in Read and a row in the table.
 */
#include "base/prom/process_collector.h"

#include <sys/resource.h>
#include <unistd.h>

#include <array>

#include "base/os/file.h"
#include "base/prom/registry.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::prom {
namespace {

/// The columns of /proc/self/stat, numbered as in proc(5).
enum Column {
  // The first column behind the name, and thus the one at index 0 once Read has cut the name off.
  FirstAfterName = 3,
  UserTime = 14,
  SystemTime = 15,
  Threads = 20,
  StartTime = 22,
  VirtualSize = 23,
  // In pages, while VirtualSize is in bytes.
  ResidentPages = 24
};

struct Readings {
  double cpuSeconds;
  double maxDescriptors;
  double openDescriptors;
  double residentBytes;
  double startSeconds;
  double threads;
  double virtualBytes;
};

struct Figure {
  const char* name;
  const char* help;
  Type type;
  // Names the member of Readings that holds the value, so one loop can serve all figures.
  double Readings::* reading;
};

// The size must match the rows: with fewer rows, the last entries would hold null pointers.
constexpr std::array<Figure, 7> Figures{{
    {"process_cpu_seconds_total", "User and system CPU time spent, in seconds.", Type::Counter, &Readings::cpuSeconds},
    {"process_max_fds", "Maximum number of open file descriptors.", Type::Gauge, &Readings::maxDescriptors},
    {"process_open_fds", "Number of open file descriptors.", Type::Gauge, &Readings::openDescriptors},
    {"process_resident_memory_bytes", "Resident memory size in bytes.", Type::Gauge, &Readings::residentBytes},
    {"process_start_time_seconds", "Start of the process, in seconds since 1970.", Type::Gauge,
     &Readings::startSeconds},
    {"process_threads", "Number of threads.", Type::Gauge, &Readings::threads},
    {"process_virtual_memory_bytes", "Virtual memory size in bytes.", Type::Gauge, &Readings::virtualBytes},
}};

Result<double> BootTime() {
  const std::string stat = TRY(os::ReadFile("/proc/stat"));
  // The line feed in front finds "btime" only at the start of a line. Its value is the boot time
  // in seconds since 1970.
  return text::ParseFloat(text::Cut(text::Cut(stat, "\nbtime ").After, "\n").Before);
}

Result<Readings> Read() {
  const std::string stat = TRY(os::ReadFile("/proc/self/stat"));
  const double bootTime = TRY(BootTime());
  const size_t descriptors = TRY(os::ReadDirectory("/proc/self/fd")).size();
  rlimit limit{};
  // Gives the soft limit in `rlim_cur`, which is the one that opening a file runs into.
  if (getrlimit(RLIMIT_NOFILE, &limit) < 0) {
    return os::LastError("getrlimit");
  }

  // The program's name stands in parentheses and may hold anything.
  const auto columns = text::Fields(std::string_view(stat).substr(stat.rfind(')') + 1));
  // Column 14 is at index 14 - 3 = 11. Text that is no number reads as 0.
  const auto column = [&](int number) { return text::ParseFloat(columns.at(number - FirstAfterName)).Or(0); };
  const auto ticksPerSecond = static_cast<double>(sysconf(_SC_CLK_TCK));
  // Times are in ticks, and the start counts from the boot. At 100 ticks a second, 250 user and 50
  // system ticks make 3 seconds, and a start at tick 6000 lies 60 seconds after the boot.
  return Readings{.cpuSeconds = (column(UserTime) + column(SystemTime)) / ticksPerSecond,
                  .maxDescriptors = static_cast<double>(limit.rlim_cur),
                  .openDescriptors = static_cast<double>(descriptors),
                  .residentBytes = column(ResidentPages) * getpagesize(),
                  .startSeconds = bootTime + column(StartTime) / ticksPerSecond,
                  .threads = column(Threads),
                  .virtualBytes = column(VirtualSize)};
}

class ProcessCollector final : public Collector {
 public:
  std::vector<Description> Describe() const override {
    std::vector<Description> descriptions;
    for (const Figure& figure : Figures) {
      descriptions.push_back({figure.name, figure.help, figure.type});
    }
    return descriptions;
  }

  void Collect(std::vector<Family>& families) const override {
    // One failed source drops all seven figures, so no scrape shows a part of them.
    const Result<Readings> readings = Read();
    if (!readings) {
      return;  // Without /proc these are missing; the other metrics are still worth a scrape.
    }
    for (const Figure& figure : Figures) {
      // Each family gets a single series without labels, its value picked through the row's member
      // pointer.
      families.push_back({figure.name, figure.help, figure.type, {{.Value = (*readings).*figure.reading}}});
    }
  }
};

}  // namespace

std::shared_ptr<const Collector> NewProcessCollector() {
  return std::make_shared<ProcessCollector>();
}

}  // namespace lumeris::prom
