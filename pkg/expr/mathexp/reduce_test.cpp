/*
 * Pins down how a series is reduced to one number and how it is put on a regular grid of times.
 * Inputs are built with `SeriesOf` and results are compared as text, in which null and NaN read
 * differently. Resampling needs a grid first, and one grid serves all its cases; the last test
 * covers the limits within which a grid is made.
 */
#include "pkg/expr/mathexp/reduce.h"

#include <limits>

#include "base/testkit/expect.h"
#include "base/text/strings.h"
#include "pkg/expr/mathexp/testkit/values.h"

namespace lumeris::mathexp {
namespace {

using testkit::SeriesOf;

constexpr double NaN = std::numeric_limits<double>::quiet_NaN();
constexpr double Infinity = std::numeric_limits<double>::infinity();

TEST(Reduce, MakesOneNumberOfASeries) {
  const ReduceMapper none;
  const ReduceMapper drop{ReduceMapper::DropNonNumber};
  const ReduceMapper replace{ReduceMapper::ReplaceNonNumberWithValue, 5};
  struct Case {
    std::vector<NullableFloat> Points;
    ReduceMapper Mapper;
    std::string_view Numbers;  // The sum, mean, minimum, maximum, count and last number.
  };
  // Replacing turns 1, null, 3, Infinity into 1, 5, 3, 5, so the sum is 14 and the mean 14 / 4 =
  // 3.5. Without points there is nothing to replace, but the null results become 5 themselves,
  // while the sum and the count stay 0.
  const Case cases[] = {
      {{2, 1, 6}, none, "9 3 1 6 3 6"},
      {{1, {}, 3}, none, "NaN NaN NaN NaN 3 3"},
      {{1, NaN, {}}, none, "NaN NaN NaN NaN 3 null"},
      {{1, Infinity}, none, "+Inf +Inf 1 +Inf 2 +Inf"},
      {{}, none, "0 null null null 0 null"},
      {{1, {}, 3, NaN, -Infinity}, drop, "4 2 1 3 2 3"},
      {{{}}, drop, "0 null null null 0 null"},
      {{1, {}, 3, Infinity}, replace, "14 3.5 1 5 4 5"},
      {{}, replace, "0 5 5 5 0 5"},
  };
  for (const auto& [values, mapper, numbers] : cases) {
    std::vector<std::pair<int64_t, NullableFloat>> points;
    for (const NullableFloat& value : values) {
      points.emplace_back(points.size(), value);
    }
    const Value series = SeriesOf("s", {{"host", "a"}}, points);
    std::vector<std::string> reduced;
    for (const std::string_view name : {"sum", "MEAN", "min", "Max", "count", "last"}) {
      const Number number = MUST(series.As<Series>()->Reduce("B", name, mapper));
      EXPECT_EQ(number.Name, "B");
      EXPECT_EQ(number.Labels->Get("host"), "a");
      reduced.push_back(number.Value ? text::ToString(*number.Value) : "null");
    }
    EXPECT_EQ(text::Join(reduced, " "), numbers);
  }
  // The reducer's name is checked even though this series has no points.
  EXPECT_FAILS(SeriesOf("s", {}, {}).As<Series>()->Reduce("B", "avg", none),
               "invalid expression 'B': reduction avg not implemented");
}

// A fresh budget for each grid, so that what one case takes doesn't count against the next.
Result<data::FieldPtr> GridOf(Duration window, const Time& from, const Time& to, size_t count) {
  Budget budget;
  return NewGrid(window, from, to, count, budget);
}

TEST(Resample, PutsASeriesOnAGrid) {
  const Value sparse = SeriesOf("s", {{"host", "a"}}, {{-3, 4}, {1, 2}, {2, 8}, {16, 6}, {21, 1}});
  const Value mixed = SeriesOf("m", {}, {{16, 6}, {2, 8}, {1, 2}, {-3, 4}});
  const Value gap = SeriesOf("g", {}, {{1, 1}, {2, {}}, {20, 3}});
  const Value empty = SeriesOf("e", {}, {});
  struct Case {
    const Value& Input;
    std::string_view Down, Up, Result;
  };
  // The grid is 0, 5, 10, 15, 20. In `sparse`, the points at 1 and 2 belong to 5: mean 5, sum 10,
  // minimum 2. "pad" then repeats the last point, 8, and not the mean. `mixed` descends, yet pads
  // with 8 too, the latest by time.
  const Case cases[] = {
      {sparse, "mean", "pad", "series X{host=a} 0:4 5:5 10:8 15:8 20:6"},
      {sparse, "sum", "backfilling", "series X{host=a} 0:4 5:10 10:6 15:6 20:6"},
      {sparse, "min", "fillna", "series X{host=a} 0:4 5:2 10:null 15:null 20:6"},
      {mixed, "max", "pad", "series X 0:4 5:8 10:8 15:8 20:6"},
      {gap, "max", "pad", "series X 0:null 5:NaN 10:null 15:null 20:3"},
      {empty, "anything", "backfilling", "series X 0:null 5:null 10:null 15:null 20:null"},
  };
  const data::FieldPtr grid = MUST(GridOf(5s, Time::FromUnix(0), Time::FromUnix(24), 1));
  for (const auto& [input, down, up, result] : cases) {
    EXPECT_EQ(testkit::Text({{MUST(input.As<Series>()->Resample("X", grid, down, up))}}), result);
  }
  // "count" reduces a series but doesn't downsample, and the upsampler's name must match in letter
  // case.
  EXPECT_FAILS(sparse.As<Series>()->Resample("X", grid, "count", "pad"), "downsampling count not implemented");
  EXPECT_FAILS(sparse.As<Series>()->Resample("X", grid, "sum", "Pad"), "upsampling Pad not implemented");
}

TEST(Resample, RefusesAGridThatIsTooCoarseOrTooFine) {
  const Time zero = Time::FromUnix(0);
  for (const auto& [window, to] : std::vector<std::pair<Duration, Time>>{
           {5s, Time::FromUnix(4)}, {5s, Time::FromUnix(-10)}, {0s, Time::FromUnix(4)}, {-5s, Time::FromUnix(-10)}}) {
    EXPECT_FAILS(GridOf(window, zero, to, 1),
                 "the series cannot be sampled further; the time range is shorter than the interval");
  }
  const auto tooFine = testing::HasSubstr("10000000 points");
  EXPECT_EQ(MUST(GridOf(1ns, zero, Time::FromUnix(0, 9'999'999), 1))->Len(), 10'000'000);
  EXPECT_FAILS(GridOf(1ns, zero, Time::FromUnix(0, 10'000'000), 1), tooFine);
  // 2^40 seconds are about 1.1e21 nanoseconds, more than 64 bits hold; the count must not wrap to
  // a small one.
  EXPECT_FAILS(GridOf(1ns, Time(), Time::FromUnix(1LL << 40), 1), tooFine);
  EXPECT_FAILS(GridOf(1s, zero, Time::FromUnix(1000), 10'000), tooFine);
  EXPECT_OK(GridOf(1s, zero, Time::FromUnix(1), 100'000));
  // These are only 200,002 points, so a short series is charged for more than its points.
  EXPECT_FAILS(GridOf(1s, zero, Time::FromUnix(1), 100'001), tooFine);
}

}  // namespace
}  // namespace lumeris::mathexp
