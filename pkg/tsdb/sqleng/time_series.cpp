#include "pkg/tsdb/sqleng/time_series.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <span>
#include <vector>

#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::sqleng {
namespace {

namespace types = data::types;

/// The numbers that are wide enough to count from 1970.
template <class E>
concept EpochNumber = data::NumericElement<E> && sizeof(E) >= 4;

double EpochPrecisionToMS(double epoch) {
  const double magnitude = std::abs(epoch);
  if (magnitude >= 1e9 && magnitude < 1e10) {
    return epoch * 1e3;
  }
  return magnitude >= 1e18 && magnitude < 1e19 ? epoch / 1e6 : epoch;
}

std::optional<Time> TimeFromEpoch(double epoch) {
  static const auto First = static_cast<double>(Time().UnixMilli());
  static const auto PastLast = static_cast<double>(Time::FromCivil({.Year = 10'000}, Zone::UTC()).UnixMilli());
  const double milliseconds = std::trunc(EpochPrecisionToMS(epoch));
  if (milliseconds >= First && milliseconds < PastLast) {
    return Time::FromUnixMilli(static_cast<int64_t>(milliseconds)).UTC();
  }
  return std::nullopt;
}

/// Puts a nullable field of elements E in the place of the column. `convert` returns one for each element, or nothing.
template <data::Element E, class From, class Convert>
void ReplaceColumn(data::FieldPtr& column, const Convert& convert) {
  const data::FieldPtr converted = data::NewField<data::Optional<E>>(column->Name, column->Labels);
  auto& cells = converted->As<data::Optional<E>>();
  cells.Reserve(column->Len());
  const auto add = [&](const From* element) {
    const std::optional<E> result = element != nullptr ? std::optional<E>(convert(*element)) : std::nullopt;
    result ? cells.PushRun(*result) : cells.PushNull();
  };
  if (column->Nullable()) {
    std::ranges::for_each(column->Cells<data::Optional<From>>(), add, &data::Optional<From>::Get);
  } else {
    std::ranges::for_each(column->Cells<From>(), add, [](const From& cell) { return &cell; });
  }
  column = converted;
}

Time GridStart(const Time& from, Duration interval) {
  const int64_t seconds = interval / 1s;
  return seconds > 0 ? Time::FromUnix(from.Unix() / seconds * seconds).UTC() : from.UTC().Truncate(interval);
}

/// Not exact, but it cannot overflow.
double CountSteps(const Time& from, const Time& to, Duration interval) {
  const double seconds = static_cast<double>(to.Unix()) - static_cast<double>(from.Unix());
  return seconds / std::chrono::duration<double>(interval).count() + 1;
}

/// The rows of the old frame since the time before, up to a time of the grid.
struct Bucket {
  Time At;
  int64_t Last = -1;  ///< Its last row; -1 when it is empty.
  int64_t Seen = -1;  ///< The last row of all until then.
};

/// Deals the rows out to the times of the grid, in batches that fit into the processor's cache.
class Buckets {
 public:
  Buckets(const data::Field& times, Duration interval, const backend::TimeRange& range)
      : times(times), interval(interval), at(GridStart(range.From, interval)), end(range.To) {}

  /// Empty at the end of the grid.
  Result<std::span<const Bucket>> Next() {
    constexpr size_t BatchSize = 1024;
    batch.clear();
    for (; batch.size() < BatchSize && at <= end; at += interval) {
      batch.push_back(TRY(Fill()));
    }
    return std::span<const Bucket>(batch);
  }

 private:
  Result<Bucket> Fill() {
    Bucket bucket{.At = at};
    const Time previous = at - interval;
    for (; seen + 1 < times.Len(); ++seen) {
      const Time* time = times.Find<Time>(seen + 1);
      if (time == nullptr) {
        return errors::New("time point is nil");
      }
      if (*time > at) {
        break;
      }
      if (*time > previous) {
        bucket.Last = seen + 1;
      }
    }
    bucket.Seen = seen;
    return bucket;
  }

  const data::Field& times;
  const Duration interval;
  Time at;
  const Time end;
  int64_t seen = -1;
  std::vector<Bucket> batch;
};

/// Adds a cell for each bucket to the new field.
void ResampleField(const data::Field& from, data::Field& to, std::span<const Bucket> buckets, bool isValue,
                   const data::FillMissing& missing) {
  const bool repeats = !isValue || missing.Mode == data::FillMode::Previous;
  const data::Value gap = repeats ? data::Value() : data::GetMissing(missing, to, -1).Or({});
  data::VisitElementType(from.Type(), [&]<class E>() {
    for (const Bucket& bucket : buckets) {
      const int64_t row = isValue && bucket.Last >= 0 ? bucket.Last : repeats ? bucket.Seen : -1;
      if (row < 0) {
        to.Append(gap);
      } else if (const E* element = from.Find<E>(row)) {
        to.Push(*element);
      } else {
        to.PushNull();
      }
    }
  });
}

}  // namespace

Result<> ConvertSQLTimeColumnToEpochMS(data::Frame& frame, int64_t index) {
  data::FieldPtr& column = frame.Fields[index];
  if (column->Type().Time()) {
    return {};
  }
  return data::VisitElementType(column->Type(), [&]<class E>() -> Result<> {
    if constexpr (EpochNumber<E>) {
      ReplaceColumn<Time, E>(column, [](E epoch) { return TimeFromEpoch(static_cast<double>(epoch)); });
      return {};
    } else {
      return errors::Format("column type %q is not convertible to time.Time", column->Type());
    }
  });
}

Result<> ConvertSQLValueColumnToFloat(data::Frame& frame, int64_t index) {
  data::FieldPtr& column = frame.Fields[index];
  if (column->Type() == types::NullableFloat64) {
    return {};
  }
  return data::VisitElementType(column->Type(), [&]<class E>() -> Result<> {
    if constexpr (data::NumericElement<E>) {
      ReplaceColumn<double, E>(column, [](E number) { return static_cast<double>(number); });
      return {};
    } else {
      return errors::Format("metricIndex %d type %s can't be converted to float", index, column->Type());
    }
  });
}

Result<data::FramePtr> Resample(const data::FramePtr& frame, const FillSettings& fill,
                                const backend::TimeRange& range) {
  const data::TimeSeriesSchema schema = frame->TimeSeriesSchema();
  if (schema.Type == data::TimeSeriesType::Not) {
    return errors::New("can not fill missing, not timeseries frame");
  }
  if (fill.Interval == 0s) {
    return frame;
  }
  if (fill.Interval < 0s) {
    return errors::New("the fill interval is negative");
  }
  const double steps = CountSteps(range.From, range.To, fill.Interval);
  if (steps * static_cast<double>(frame->Fields.size()) > static_cast<double>(MaxCells)) {
    return errors::Format("the fill interval makes more than %d values", MaxCells);
  }

  const data::FramePtr resampled = data::NewFrame(frame->Name);
  resampled->Meta = frame->Meta;
  for (const data::FieldPtr& field : frame->Fields) {
    const bool isTime = field == frame->Fields[schema.TimeIndex];
    data::Field& added = *resampled->Fields.emplace_back(
        data::NewFieldFromFieldType(isTime ? field->Type() : field->Type().NullableType(), 0));
    added.Name = field->Name;
    added.Labels = field->Labels;
    added.Config = field->Config;
    added.Reserve(std::max<int64_t>(0, static_cast<int64_t>(steps) + 1));
  }
  Buckets buckets(*frame->Fields[schema.TimeIndex], fill.Interval, range);
  for (auto batch = TRY(buckets.Next()); !batch.empty(); batch = TRY(buckets.Next())) {
    for (int64_t i = 0; i < std::ssize(frame->Fields); ++i) {
      data::Field& added = *resampled->Fields[i];
      if (i == schema.TimeIndex) {
        std::ranges::for_each(batch, [&](const Bucket& bucket) { added.Push(bucket.At); });
      } else {
        const bool isValue = std::ranges::binary_search(schema.ValueIndices, i);
        ResampleField(*frame->Fields[i], added, batch, isValue, fill.Missing);
      }
    }
  }
  return resampled;
}

}  // namespace lumeris::sqleng
