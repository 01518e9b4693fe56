#include "pkg/tsdb/sqleng/time_series.h"

#include <algorithm>
#include <chrono>
#include <cmath>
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

/// Puts a nullable field of elements E in the place of the column. `convert` answers one for each element, or nothing.
template <data::Element E, class From, class Convert>
void ReplaceColumn(data::FieldPtr& column, const Convert& convert) {
  const data::FieldPtr converted = data::NewField<data::Optional<E>>(column->Name, column->Labels);
  auto& cells = converted->As<data::Optional<E>>();
  cells.Reserve(column->Len());
  const auto add = [&](const From* element) {
    const std::optional<E> result = element != nullptr ? std::optional<E>(convert(*element)) : std::nullopt;
    result ? cells.Push(*result) : cells.PushNull();
  };
  if (column->Nullable()) {
    std::ranges::for_each(column->Cells<data::Optional<From>>(), add, &data::Optional<From>::Get);
  } else {
    std::ranges::for_each(column->Cells<From>(), add, [](const From& cell) { return &cell; });
  }
  column = converted;
}

/// For each time of the grid, the rows of the old frame that it takes its cells from; -1 for none.
struct Source {
  Time At;
  int64_t InBucket = -1;  ///< The last row since the time before.
  int64_t Seen = -1;      ///< The last row of all until then.
};

Time GridStart(const Time& from, Duration interval) {
  const int64_t seconds = interval / 1s;
  return seconds > 0 ? Time::FromUnix(from.Unix() / seconds * seconds).UTC() : from.UTC().Truncate(interval);
}

/// Not exact, but it cannot overflow.
double CountSteps(const Time& from, const Time& to, Duration interval) {
  const double seconds = static_cast<double>(to.Unix()) - static_cast<double>(from.Unix());
  return seconds / std::chrono::duration<double>(interval).count() + 1;
}

Result<std::vector<Source>> FindSources(const data::Field& times, Duration interval, const backend::TimeRange& range) {
  const int64_t rows = times.Len();
  std::vector<Source> sources;
  int64_t seen = -1;
  for (Time at = GridStart(range.From, interval); at <= range.To; at += interval) {
    Source source{.At = at};
    const Time previous = at - interval;
    for (; seen + 1 < rows; ++seen) {
      const Time* time = times.Find<Time>(seen + 1);
      if (time == nullptr) {
        return errors::New("time point is nil");
      }
      if (*time > at) {
        break;
      }
      if (*time > previous) {
        source.InBucket = seen + 1;
      }
    }
    source.Seen = seen;
    sources.push_back(source);
  }
  return sources;
}

data::FieldPtr ResampleTimes(const data::Field& times, const std::vector<Source>& sources) {
  data::FieldPtr resampled = data::NewFieldFromFieldType(times.Type(), 0);
  resampled->Reserve(std::ssize(sources));
  for (const Source& source : sources) {
    resampled->Push(source.At);
  }
  return resampled;
}

data::FieldPtr ResampleField(const data::Field& field, const std::vector<Source>& sources, bool isValue,
                             const data::FillMissing& missing) {
  data::FieldPtr resampled = data::NewFieldFromFieldType(field.Type().NullableType(), 0);
  resampled->Reserve(std::ssize(sources));
  const bool repeats = !isValue || missing.Mode == data::FillMode::Previous;
  const data::Value gap = repeats ? data::Value() : data::GetMissing(missing, *resampled, -1).Or({});
  data::VisitElementType(field.Type(), [&]<class E>() {
    for (const Source& source : sources) {
      const int64_t row = isValue && source.InBucket >= 0 ? source.InBucket : repeats ? source.Seen : -1;
      const E* element = row >= 0 ? field.Find<E>(row) : nullptr;
      if (element != nullptr) {
        resampled->Push(*element);
      } else {
        resampled->Append(row >= 0 ? data::Value() : gap);
      }
    }
  });
  return resampled;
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
  const auto fields = static_cast<double>(frame->Fields.size());
  if (CountSteps(range.From, range.To, fill.Interval) * fields > static_cast<double>(MostCells)) {
    return errors::Format("the fill interval makes more than %d values", MostCells);
  }
  const std::vector<Source> sources = TRY(FindSources(*frame->Fields[schema.TimeIndex], fill.Interval, range));
  const data::FramePtr resampled = data::NewFrame(frame->Name);
  resampled->Meta = frame->Meta;
  for (int64_t i = 0; i < std::ssize(frame->Fields); ++i) {
    const data::Field& field = *frame->Fields[i];
    const bool isValue = std::ranges::binary_search(schema.ValueIndices, i);
    resampled->Fields.push_back(i == schema.TimeIndex ? ResampleTimes(field, sources)
                                                      : ResampleField(field, sources, isValue, fill.Missing));
    resampled->Fields.back()->Name = field.Name;
    resampled->Fields.back()->Labels = field.Labels;
  }
  return resampled;
}

}  // namespace lumeris::sqleng
