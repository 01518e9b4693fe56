/*
 * Turns the points of a series into one number by a reducer looked up by name. Reduce copies the
 * usable values, in their order, into a vector of its own and hands that to a function from the
 * Reducers table. Those functions rely on at least one value being there and on none being NaN,
 * which Reduce sees to.
 */
#include "pkg/services/alerting/conditions/reducer.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

namespace lumeris::alerting::conditions {
namespace {

using null::FloatFrom;
using Values = std::vector<double>;
using Reducer = double (*)(Values& values);

constexpr double Largest = std::numeric_limits<double>::max();

double Sum(Values& values) {
  return std::accumulate(values.begin(), values.end(), 0.0);
}

// After nth_element the upper middle value is in place and nothing before it is larger, so the
// lower middle is the largest of the front part. For 3, 1, 2, 10 these are 3 and 2, which gives
// 2.5. Reorders the values.
double Median(Values& values) {
  const size_t middle = values.size() / 2;
  std::ranges::nth_element(values, values.begin() + middle);
  if (values.size() % 2 == 1) {
    return values[middle];
  }
  return (*std::max_element(values.begin(), values.begin() + middle) + values[middle]) / 2;
}

/// A single value has not changed, whatever it is.
template <double Change(double newest, double oldest)>
double Difference(Values& values) {
  // Without this case a single 0 would give 0 / 0, NaN, as its change in percent.
  return values.size() == 1 ? 0 : Change(values.back(), values.front());
}

double Diff(double newest, double oldest) {
  return newest - oldest;
}

double DiffAbs(double newest, double oldest) {
  return std::abs(newest - oldest);
}

double PercentDiff(double newest, double oldest) {
  // Dividing by the absolute value keeps the sign of the change: from -4 to -5 is -25, not 25. A
  // rise from 0 gives infinity.
  return (newest - oldest) / std::abs(oldest) * 100;
}

double PercentDiffAbs(double newest, double oldest) {
  return std::abs((newest - oldest) / oldest * 100);
}

// "count" is missing here because it needs the points that Reduce filters out. The limits in "min"
// and "max" turn a series of nothing but +infinity, or -infinity, into the largest or lowest
// finite number.
constexpr std::pair<std::string_view, Reducer> Reducers[] = {
    {"avg", [](Values& values) { return Sum(values) / static_cast<double>(values.size()); }},
    {"sum", Sum},
    {"min", [](Values& values) { return std::min(Largest, std::ranges::min(values)); }},
    {"max", [](Values& values) { return std::max(-Largest, std::ranges::max(values)); }},
    {"last", [](Values& values) { return values.back(); }},
    {"median", Median},
    {"diff", Difference<Diff>},
    {"diff_abs", Difference<DiffAbs>},
    {"percent_diff", Difference<PercentDiff>},
    {"percent_diff_abs", Difference<PercentDiffAbs>},
    {"count_non_null", [](Values& values) { return static_cast<double>(values.size()); }},
};

}  // namespace

null::Float Reduce(std::string_view type, const std::vector<legacydata::DataTimePoint>& points) {
  if (type == "count" && !points.empty()) {
    return FloatFrom(static_cast<double>(points.size()));
  }
  const auto* reducer = std::ranges::find(Reducers, type, &std::pair<std::string_view, Reducer>::first);
  Values values;
  for (const auto& [value, time] : points) {
    // A point can be valid and still hold NaN, which would spoil sums and the ordering in Median.
    if (value.Valid && !std::isnan(value.Float64)) {
      values.push_back(value.Float64);
    }
  }
  return values.empty() || reducer == std::end(Reducers) ? null::Float() : FloatFrom(reducer->second(values));
}

}  // namespace lumeris::alerting::conditions
