/*
 * Collects faults and counted events from concurrent tasks under one mutex, shows faults as they
 * come and prints the counts at the end, sorted by their text.
 */
#pragma once

#include <iostream>
#include <map>
#include <mutex>
#include <string>

namespace lumeris::endurance {

/// What happened, from all tasks.
class Report {
 public:
  void Fault(const std::string& what) {
    constexpr int MaxShown = 100;
    const std::lock_guard lock(mutex);
    // Faults beyond the hundredth aren't shown but still counted, so the total and the exit status
    // include them.
    if (++faults <= MaxShown) {
      std::cout << "FAULT: " << what << std::endl;
    }
  }

  void Count(const std::string& what) {
    const std::lock_guard lock(mutex);
    ++counts[what];
  }

  /// Returns the program's exit status.
  int Conclude() {
    const std::lock_guard lock(mutex);
    for (const auto& [what, count] : counts) {
      std::cout << what << ": " << count << "\n";
    }
    std::cout << (faults == 0 ? "No faults.\n" : "FAULTS: " + std::to_string(faults) + "\n");
    return faults == 0 ? 0 : 1;
  }

 private:
  std::mutex mutex;
  std::map<std::string, int64_t> counts;
  int faults = 0;
};

}  // namespace lumeris::endurance
