/*
 * Reduces a series to one number and samples it anew on a grid of times. Both look up their
 * functions in one table of reducers, which work on plain doubles where null is a NaN with certain
 * bits. Series::Reduce maps the values first if a mapper asks for it, and turns that NaN into a
 * real null at the end. Series::Resample takes its times from a grid, such as NewGrid makes, and
 * walks the grid and the sorted points side by side.
 */
#include "pkg/expr/mathexp/reduce.h"

#include <algorithm>
#include <array>
#include <numeric>

#include "base/text/unicode.h"
#include "pkg/expr/mathexp/numbers.h"

namespace lumeris::mathexp {
namespace {

/// `NaN` for any NaN: what is computed from `Null` may still have its bits.
double Computed(double value) {
  return std::isnan(value) ? NaN : value;
}

double Sum(std::span<const double> values) {
  return Computed(std::accumulate(values.begin(), values.end(), 0.0));
}

double Avg(std::span<const double> values) {
  // No values give null here, while their sum is 0.
  return values.empty() ? Null : Sum(values) / static_cast<double>(values.size());
}

template <class Better>
double Best(std::span<const double> values, Better better) {
  double best = values.empty() ? Null : values.front();
  for (const double value : values) {
    // Null is a NaN too, so a single null makes the result NaN, not null.
    if (std::isnan(value)) {
      return NaN;
    }
    best = better(value, best) ? value : best;
  }
  return best;
}

double Min(std::span<const double> values) {
  return Best(values, std::less());
}

double Max(std::span<const double> values) {
  return Best(values, std::greater());
}

double Count(std::span<const double> values) {
  return static_cast<double>(values.size());
}

double Last(std::span<const double> values) {
  // The value is passed on untouched, so a null at the end stays null.
  return values.empty() ? Null : values.back();
}

struct NamedReducer {
  std::string_view Name;
  Reducer Reduce;
  // Whether Resample accepts it for downsampling; Reduce takes them all.
  bool Resamples;
};

constexpr std::array<NamedReducer, 6> Reducers{{
    {"sum", Sum, true},
    {"mean", Avg, true},
    {"min", Min, true},
    {"max", Max, true},
    {"count", Count, false},
    {"last", Last, false},
}};

const NamedReducer* FindReducer(std::string_view name) {
  const auto* found = std::ranges::find(Reducers, name, &NamedReducer::Name);
  return found != Reducers.end() ? found : nullptr;
}

/// The values with the mapper applied.
std::vector<double> Map(std::span<const double> values, const ReduceMapper& mapper) {
  std::vector<double> mapped;
  for (const double value : values) {
    // Infinities and nulls count as non-numbers too. With 0 as replacement, 1, NaN, infinity
    // becomes 1, 0, 0; without one only 1 remains.
    if (std::isfinite(value)) {
      mapped.push_back(value);
    } else if (mapper.Mode == ReduceMapper::ReplaceNonNumberWithValue) {
      mapped.push_back(mapper.Value);
    }
  }
  return mapped;
}

}  // namespace

Result<Reducer> GetReduceFunc(std::string_view name) {
  // Case doesn't matter here, whereas Resample looks the name up as it is given.
  const NamedReducer* found = FindReducer(text::ToLower(name));
  if (found == nullptr) {
    return errors::Format("reduction %v not implemented", name);
  }
  return found->Reduce;
}

Result<Number> Series::Reduce(std::string_view refID, std::string_view reducer, const ReduceMapper& mapper) const {
  const Reducer reduce = TRY_OR(GetReduceFunc(reducer), errors::Format("invalid expression '%s': %w", refID, error));
  if (mapper.Mode == ReduceMapper::None) {
    return Number{std::string(refID), GetLabels(), ToNullable(reduce(Values()))};
  }
  NullableFloat reduced = reduce(Map(Values(), mapper));
  // If the mapper left no values, mean, min, max and last give Null, which is a NaN and is caught
  // here as well.
  if (std::isnan(*reduced)) {
    reduced = mapper.Mode == ReduceMapper::DropNonNumber ? std::nullopt : NullableFloat(mapper.Value);
  }
  return Number{std::string(refID), GetLabels(), reduced};
}

Result<data::FieldPtr> NewGrid(Duration window, const Time& from, const Time& to, size_t count, Budget& budget) {
  const Duration range = to - from;
  // This also keeps the division below from dividing by zero.
  if (window <= Duration::zero() || range < window) {
    return errors::New("the series cannot be sampled further; the time range is shorter than the interval");
  }
  // The division rounds down: a range of 10 seconds and a window of 3 give length 3 and the four
  // times 0, 3, 6 and 9, so the last may lie before the end.
  const int64_t length = range / window;
  // The budget is asked before the memory is reserved.
  TRY_OR(budget.Take(static_cast<size_t>(length) + 1, count), errors::Format("resampling %w", error));
  std::vector<Time> times;
  times.reserve(static_cast<size_t>(length + 1));
  for (int64_t i = 0; i <= length; ++i) {
    times.push_back(from + i * window);
  }
  return data::NewField<Time>("Time", {}, std::move(times));
}

Result<Series> Series::Resample(std::string_view refID, const data::FieldPtr& grid, std::string_view downsampler,
                                std::string_view upsampler) const {
  // The loop below only moves forward, so the points must be in order, and the times of the grid
  // must ascend.
  const SortedPoints points(*this);
  const NamedReducer* aggregate = FindReducer(downsampler);
  const std::span<const Time> times = grid->Cells<Time>();
  const std::shared_ptr<double[]> resampled = std::make_shared_for_overwrite<double[]>(times.size());
  double* out = resampled.get();
  size_t next = 0;
  for (const Time& time : times) {
    const size_t first = next;
    // Each time gathers the points after the previous time up to and including itself. With points
    // at 1, 2 and 5 and a grid of 0, 3, 6 and 9, time 3 reduces two points and time 6 one. Times 0
    // and 9 have none: "pad" gives null and the point at 5, "backfilling" the point at 1 and null.
    while (next < points.Times.size() && points.Times[next] <= time) {
      ++next;
    }
    if (next > first) {
      // A name is refused only once a time needs it, so an unknown one goes unnoticed while no
      // time has points.
      if (aggregate == nullptr || !aggregate->Resamples) {
        return errors::Format("downsampling %v not implemented", downsampler);
      }
      *out++ = aggregate->Reduce(points.Values.subspan(first, next - first));
    } else if (upsampler == "pad") {
      *out++ = next > 0 ? points.Values[next - 1] : Null;
    } else if (upsampler == "backfilling") {
      *out++ = next < points.Values.size() ? points.Values[next] : Null;
    } else if (upsampler == "fillna") {
      *out++ = Null;
    } else {
      return errors::Format("upsampling %v not implemented", upsampler);
    }
  }
  return Series(refID, GetLabels(), grid, resampled);
}

}  // namespace lumeris::mathexp
