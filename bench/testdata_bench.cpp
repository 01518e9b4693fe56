// A random walk of 10,000 points, from the query to the answer's JSON, against printing the same numbers alone.

#include <array>
#include <charconv>
#include <cstdio>

#include "base/tasks/clock.h"
#include "bench/lib/timing.h"
#include "pkg/services/featuremgmt/testkit/toggles.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/testdatasource/testdata.h"

namespace lumeris {
namespace {

constexpr int Rounds = 200;

// Returns the total length so that the caller can use the result and the compiler cannot drop the
// conversions.
size_t Print(const data::Frame& walk) {
  // Each number overwrites the one before. The shortest form of a double takes at most 24
  // characters, so 64 are enough.
  std::array<char, 64> digits;
  size_t length = 0;
  for (int64_t row = 0; row < walk.Rows(); ++row) {
    const int64_t time = walk.Fields[0]->Find<Time>(row)->UnixMilli();
    length += std::to_chars(digits.begin(), digits.end(), time).ptr - digits.begin();
    length += std::to_chars(digits.begin(), digits.end(), *walk.Fields[1]->Find<double>(row)).ptr - digits.begin();
  }
  return length;
}

}  // namespace
}  // namespace lumeris

int main() {
  using namespace lumeris;
  const setting::Cfg cfg;
  const testkit::Toggles features;
  testdatasource::Service service(cfg, features, tasks::Clock::System());
  // A range of 10,000 seconds at an interval of one second gives the 10,000 points.
  const Time from = Time::FromUnix(1'650'000'000);
  const backend::QueryDataRequest request{.Queries = {{.RefID = "A",
                                                       .QueryType = "random_walk",
                                                       .Interval = 1s,
                                                       .TimeRange = {.From = from, .To = from + 10'000s},
                                                       .JSON = "{}"}}};
  // Runs once outside the timing, to supply the numbers for the plain loop.
  const backend::QueryDataResponse walk = MUST(service.QueryData({}, request));

  size_t printed = 0;
  const double plain = BestMilliseconds(Rounds, [&] { printed += Print(*walk.Responses.at("A").Frames->front()); });
  size_t written = 0;
  // Each round runs the query anew and turns its answer into JSON, so both are in the measured
  // time.
  const double whole =
      BestMilliseconds(Rounds, [&] { written += MUST(MUST(service.QueryData({}, request)).MarshalJSON()).size(); });
  std::printf("%.2f ms for the answer, %.2f ms for its numbers alone: %.2f times (at most 2)\n", whole, plain,
              whole / plain);
  // Using both sums keeps the timed work alive. The exit code does not depend on the ratio.
  return printed > 0 && written > 0 ? 0 : 1;
}
