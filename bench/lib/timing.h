#pragma once

#include <algorithm>
#include <chrono>
#include <type_traits>

namespace lumeris {

/// How long the work takes. What it returns is freed after the clock has stopped.
template <class Work>
double Milliseconds(const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  const auto taken = [&] {
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
  };
  if constexpr (std::is_void_v<std::invoke_result_t<const Work&>>) {
    work();
    return taken();
  } else {
    [[maybe_unused]] const auto made = work();
    return taken();
  }
}

/// The best time of some work, in milliseconds. Sides that are compared take turns, so that other load on the machine
/// cancels out.
class Timing {
 public:
  template <class Work>
  void Run(const Work& work) {
    Best = std::min(Best, Milliseconds(work));
  }

  double Best = 1e9;
};

template <class Work>
double BestMilliseconds(int rounds, const Work& work) {
  Timing timing;
  for (int round = 0; round < rounds; ++round) {
    timing.Run(work);
  }
  return timing.Best;
}

}  // namespace lumeris
