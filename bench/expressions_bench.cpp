// Expressions over time series against a plain loop over arrays of doubles, and how they grow with the number of
// series.

#include <cstdio>

#include "base/os/memory.h"
#include "bench/lib/timing.h"
#include "pkg/expr/commands.h"

namespace lumeris {
namespace {

// Times a math command and the reduce command that reads its result, next to the same arithmetic
// in a bare loop. MakeArrays makes the numbers, MakeFrames wraps them in labelled frames, and
// ReadFrames turns these into the results that a Commands object finds in its variables as A and
// B. Inputs are built before any timed round, so that only the commands, the loop and, as a figure
// of its own, the reading of frames are measured. The limits in the printed lines are text for the
// reader; nothing here enforces them.
constexpr int Rounds = 15;

std::vector<std::vector<double>> MakeArrays(int series, int points, double step) {
  std::vector<std::vector<double>> arrays(series);
  for (std::vector<double>& array : arrays) {
    for (int i = 0; i < points; ++i) {
      array.push_back(i * step);
    }
  }
  return arrays;
}

/// As a data source answers: a frame for each series, with times of its own.
data::Frames MakeFrames(const std::vector<std::vector<double>>& arrays) {
  data::Frames frames;
  for (const std::vector<double>& array : arrays) {
    const data::FieldPtr times = data::NewField<Time>("time");
    // The host label comes from the number of frames so far, so the first is host-00000. Two calls
    // with equally many arrays give the same labels, which is how each series of $A finds its
    // partner in $B.
    const data::FieldPtr values = data::NewField<data::Optional<double>>(
        "load", data::Labels{{"host", text::Format("host-%05d", frames.size())}, {"job", "node"}});
    for (const double value : array) {
      // Len() is taken before the push, so the times are 0, 15, 30 seconds and so on.
      times->Push(Time::FromUnix(15 * times->Len()));
      values->Push(value);
    }
    frames.push_back(data::NewFrame("", {times, values}));
  }
  return frames;
}

mathexp::Results ReadFrames(const data::Frames& frames) {
  mathexp::Results results;
  for (const data::FramePtr& frame : frames) {
    // Looked up anew for each frame, because growing Values may move its elements. The first frame
    // has no predecessor and passes null.
    const auto* last = results.Values.empty() ? nullptr : results.Values.back().As<mathexp::Series>();
    results.Values.emplace_back(MUST(mathexp::Series::FromFrame(*frame, last)));
  }
  return results;
}

struct Commands {
  std::unique_ptr<expr::Command> Math =
      MUST(expr::UnmarshalMathCommand("C", json::Value::Object({{"expression", "$A * 2 + $B"}})));
  std::unique_ptr<expr::Command> Reduce =
      MUST(expr::UnmarshalReduceCommand("D", json::Value::Object({{"expression", "$C"}, {"reducer", "mean"}})));

  /// The values of C and D.
  mathexp::Vars Run(mathexp::Vars vars) const {
    // The variables come by value, so C and D go into this call's own copy and each timed round
    // starts again from A and B alone.
    const Context ctx = Context::Background();
    mathexp::Budget budget;
    budget.Raise(vars["A"]);
    vars["C"] = MUST(Math->Execute(ctx, vars, budget));
    // Has to follow the math command, since its expression is $C.
    vars["D"] = MUST(Reduce->Execute(ctx, vars, budget));
    return vars;
  }
};

/// The means by hand.
std::vector<double> RunLoop(const std::vector<std::vector<double>>& left,
                            const std::vector<std::vector<double>>& right) {
  std::vector<double> means;
  for (size_t series = 0; series < left.size(); ++series) {
    const size_t points = left[series].size();
    const double* a = left[series].data();
    const double* b = right[series].data();
    double total = 0;
    for (size_t i = 0; i < points; ++i) {
      // With the arrays of MeasureAgainstLoop, point i adds 0.5i * 2 + i = 2i, so each series of
      // 1,000 points has the mean 999. The right side needs at least as many series and points as
      // the left.
      total += a[i] * 2 + b[i];
    }
    means.push_back(total / static_cast<double>(points));
  }
  return means;
}

void MeasureAgainstLoop(const Commands& commands) {
  const std::vector<std::vector<double>> left = MakeArrays(1000, 1000, 0.5);
  const std::vector<std::vector<double>> right = MakeArrays(1000, 1000, 1);
  const data::Frames leftFrames = MakeFrames(left);
  const data::Frames rightFrames = MakeFrames(right);
  const mathexp::Vars vars{{"A", ReadFrames(leftFrames)}, {"B", ReadFrames(rightFrames)}};
  Timing loop, computed, read;
  for (int round = 0; round < Rounds; ++round) {
    loop.Run([&] { return RunLoop(left, right); });
    computed.Run([&] { return commands.Run(vars); });
    read.Run([&] { return ReadFrames(leftFrames); });
  }
  std::printf(
      "Expressions, $A * 2 + $B and its mean, 1,000 series of 1,000 points: %.2f ms, loop %.2f ms, ratio %.1f "
      "(at most 10)\n",
      computed.Best, loop.Best, computed.Best / loop.Best);
  std::printf("Expressions, reading 1,000 frames of 1,000 points as series: %.2f ms\n", read.Best);
}

/// With few points, so that it is the pairing of series that counts: even the plain loop slows down when its arrays no
/// longer fit into the caches.
void MeasureGrowth(const Commands& commands) {
  Timing ofFew, ofMany;
  // The second case has 100 times the series of the first, so linear growth gives a ratio near 100
  // and pairing each series with every other would give far more.
  for (const auto& [series, timing] : {std::pair(100, &ofFew), std::pair(10'000, &ofMany)}) {
    const mathexp::Results results = ReadFrames(MakeFrames(MakeArrays(series, 10, 1)));
    const mathexp::Vars vars{{"A", results}, {"B", results}};
    for (int round = 0; round < Rounds; ++round) {
      timing->Run([&] { return commands.Run(vars); });
    }
  }
  std::printf("Expressions, the same over 10,000 series: %.2f ms, over 100 series %.3f ms, ratio %.0f (at most 200)\n",
              ofMany.Best, ofFew.Best, ofMany.Best / ofFew.Best);
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  os::KeepFreedMemory();  // As the server does.
  const Commands commands;
  MeasureAgainstLoop(commands);
  MeasureGrowth(commands);
}
