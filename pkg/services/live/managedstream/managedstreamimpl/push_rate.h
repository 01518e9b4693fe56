#pragma once

#include <array>
#include <cstdint>

namespace lumeris::managedstream {

/// How often something happened within the last minute. Times are Unix seconds.
class PushRate {
 public:
  void Count(int64_t now) {
    Second& second = seconds[now % seconds.size()];
    if (second.Time != now) {
      second = {.Time = now};
    }
    ++second.Count;
  }

  int64_t PerMinute(int64_t now) const {
    int64_t sum = 0;
    for (const Second& second : seconds) {
      sum += second.Time > now - static_cast<int64_t>(seconds.size()) ? second.Count : 0;
    }
    return sum;
  }

 private:
  struct Second {
    int64_t Time = 0;
    int64_t Count = 0;
  };

  std::array<Second, 60> seconds{};
};

}  // namespace lumeris::managedstream
