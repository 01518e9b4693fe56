#pragma once

#include <string>
#include <vector>

#include "base/time/duration.h"
#include "pkg/infra/diagnostics/call_stack.h"

namespace lumeris::diagnostics {

/// Figures by call stack.
struct Profile {
  struct Quantity {
    std::string Name;
    std::string Unit;
  };

  struct Sample {
    CallStack Stack;
    std::vector<int64_t> Values;  ///< One for each of `Quantities`.
    std::string Thread{};         ///< Empty where it was summed over threads.
  };

  std::vector<Quantity> Quantities;  ///< Viewers show the last one first.
  std::vector<Sample> Samples{};
  Quantity PeriodQuantity{};  ///< Of a sampled profile: one sample was taken for each `Period` of this.
  int64_t Period = 0;
  Duration Length{};                    ///< Of a profile that covers a span of time.
  std::vector<std::string> Comments{};  ///< What it measures and what it misses.
};

/// The gzipped profile.proto that pprof tools read, with function names and lines: they need no copy of the program.
std::string ToPprof(const Profile& profile);

/// For reading by eye: each sample's figures and then its stack, the largest sample first.
std::string ToText(Profile profile);

}  // namespace lumeris::diagnostics
