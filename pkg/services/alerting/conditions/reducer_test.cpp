/*
 * Runs Reduce over a table of reducer names, short series and expected results. The series mix
 * numbers with null and NaN, so that the table also fixes what is skipped, what is counted and
 * when the result is null.
 */
#include "pkg/services/alerting/conditions/reducer.h"

#include <cmath>
#include <limits>

#include "base/testkit/expect.h"

namespace lumeris::alerting::conditions {
namespace {

using null::Float;
using null::FloatFrom;

const double Infinity = std::numeric_limits<double>::infinity();

TEST(Reducer, MakesOneValueOfASeries) {
  const Float none;
  const Float nan = FloatFrom(std::nan(""));
  // The null comes first and the NaN last, so "last" and "diff" are right only if both are
  // skipped: 2, and 2 - 1 = 1.
  const std::vector<Float> rising = {none, FloatFrom(1), FloatFrom(2), nan};
  // Negative ends show the sign of a change: from -4 to -5 is -25 percent, and 25 for the absolute
  // kind.
  const std::vector<Float> falling = {FloatFrom(-4), FloatFrom(3), FloatFrom(-5)};
  const std::vector<Float> single = {none, FloatFrom(5)};
  const std::vector<Float> missing = {none, nan};
  const std::vector<Float> fromZero = {FloatFrom(0), FloatFrom(5)};
  // The two medians cover an even count, (2 + 3) / 2 = 2.5, and an odd one that is left after a
  // null is dropped. "mean" stands for a name that is not in the table.
  const std::tuple<const char*, std::vector<Float>, Float> cases[] = {
      {"avg", rising, FloatFrom(1.5)},
      {"sum", rising, FloatFrom(3)},
      {"min", falling, FloatFrom(-5)},
      {"max", falling, FloatFrom(3)},
      {"count", rising, FloatFrom(4)},
      {"count_non_null", rising, FloatFrom(2)},
      {"last", rising, FloatFrom(2)},
      {"median", {FloatFrom(3), FloatFrom(1), FloatFrom(2), FloatFrom(10)}, FloatFrom(2.5)},
      {"median", {FloatFrom(3), FloatFrom(1), none, FloatFrom(2)}, FloatFrom(2)},
      {"diff", rising, FloatFrom(1)},
      {"diff", falling, FloatFrom(-1)},
      {"diff_abs", falling, FloatFrom(1)},
      {"percent_diff", falling, FloatFrom(-25)},
      {"percent_diff_abs", falling, FloatFrom(25)},
      {"percent_diff", fromZero, FloatFrom(Infinity)},
      {"diff", single, FloatFrom(0)},
      {"percent_diff", single, FloatFrom(0)},
      {"avg", missing, none},
      {"diff", missing, none},
      {"count_non_null", missing, none},
      {"count", missing, FloatFrom(2)},
      {"count", {}, none},
      {"mean", rising, none},
  };
  for (const auto& [type, values, expected] : cases) {
    std::vector<legacydata::DataTimePoint> points;
    for (const Float& value : values) {
      // All points share the time 0, since Reduce goes by their order alone.
      points.push_back({value, FloatFrom(0)});
    }
    EXPECT_EQ(Reduce(type, points), expected) << type << " of " << values.size();
  }
}

}  // namespace
}  // namespace lumeris::alerting::conditions
