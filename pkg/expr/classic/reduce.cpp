/*
 * Holds a table of named functions that each make one number of a series, and looks them up by
 * name. All but "count" go through `OfValid`, which drops nulls and NaNs first and answers null
 * when nothing is left, so the functions behind it can rely on at least one value.
 */
#include "pkg/expr/classic/reduce.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <vector>

namespace lumeris::classic {
namespace {

using mathexp::NullableFloat;
using mathexp::Series;

/// What `Compute` makes of the points that are neither null nor NaN; null when there are none.
template <auto Compute>
NullableFloat OfValid(const Series& series) {
  std::vector<double> valid;
  std::ranges::copy_if(series.Values(), std::back_inserter(valid), [](double value) { return !std::isnan(value); });
  return valid.empty() ? std::nullopt : NullableFloat(Compute(valid));
}

/// What `Compare` makes of the last and the first point that is neither null nor NaN; 0 when there is but one.
template <auto Compare>
NullableFloat OfNewestAndOldest(const Series& series) {
  return OfValid<[](const std::vector<double>& valid) {
    // A lone value is its own oldest and newest. Answering 0 at once keeps the percentages from
    // computing 0 / 0 when that value is 0.
    return valid.size() == 1 ? 0 : Compare(valid.back(), valid.front());
  }>(series);
}

// The start has to be 0.0: with an integer 0 each partial sum would be cut to an integer.
double Sum(const std::vector<double>& values) {
  return std::accumulate(values.begin(), values.end(), 0.0);
}

double Average(const std::vector<double>& values) {
  return Sum(values) / static_cast<double>(values.size());
}

// The limit shows only when each value is +Inf: the result is then the largest finite double.
// `Max` mirrors this for -Inf.
double Min(const std::vector<double>& values) {
  return std::min(std::numeric_limits<double>::max(), std::ranges::min(values));
}

double Max(const std::vector<double>& values) {
  return std::max(std::numeric_limits<double>::lowest(), std::ranges::max(values));
}

// Takes a copy, since sorting would destroy the order in time. Of 10 and 4 it makes (4 + 10) / 2 =
// 7.
double Median(std::vector<double> values) {
  std::ranges::sort(values);
  const size_t middle = values.size() / 2;
  return values.size() % 2 == 1 ? values[middle] : (values[middle - 1] + values[middle]) / 2;
}

// Nulls and NaNs count here, but a series without points gives null, not 0.
NullableFloat Count(const Series& series) {
  return series.Len() == 0 ? std::nullopt : NullableFloat(series.Len());
}

struct NamedReducer {
  std::string_view Name;
  Reducer Reduce;
};

constexpr std::array<NamedReducer, 12> Reducers{{
    {"avg", OfValid<Average>},
    {"sum", OfValid<Sum>},
    {"min", OfValid<Min>},
    {"max", OfValid<Max>},
    {"count", Count},
    {"count_non_null", OfValid<[](const std::vector<double>& valid) { return static_cast<double>(valid.size()); }>},
    {"last", OfValid<[](const std::vector<double>& valid) { return valid.back(); }>},
    {"median", OfValid<Median>},
    {"diff", OfNewestAndOldest<[](double newest, double oldest) { return newest - oldest; }>},
    {"diff_abs", OfNewestAndOldest<[](double newest, double oldest) { return std::fabs(newest - oldest); }>},
    {"percent_diff",
     OfNewestAndOldest<[](double newest, double oldest) { return (newest - oldest) / std::fabs(oldest) * 100; }>},
    {"percent_diff_abs",
     OfNewestAndOldest<[](double newest, double oldest) { return std::fabs((newest - oldest) / oldest * 100); }>},
}};

}  // namespace

Reducer FindReducer(std::string_view name) {
  const auto* found = std::ranges::find(Reducers, name, &NamedReducer::Name);
  return found != Reducers.end() ? found->Reduce : nullptr;
}

}  // namespace lumeris::classic
