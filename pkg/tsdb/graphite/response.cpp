/*
 * Turns Graphite's JSON answer into data frames. The JSON reader fills the series with the help of
 * DataTimePoint::ReadJSON, which tolerates missing parts; ToDataFrames then makes a frame of each
 * series and is the place where a missing time becomes an error.
 */
#include "pkg/tsdb/graphite/response.h"

#include <limits>

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::graphite {
namespace {

// Null gives no value. A number that does not fit a double becomes an infinity with its sign, so
// -1e999 gives -Infinity. Other input leaves a failure in the reader, which ReadJSON returns at
// its end.
std::optional<double> ReadNumber(json::Reader& reader) {
  if (reader.SkipNull()) {
    return std::nullopt;
  }
  const std::string_view number = reader.ReadNumber();
  constexpr double Infinity = std::numeric_limits<double>::infinity();
  return json::Value::Number(number).AsDouble().value_or(number.starts_with('-') ? -Infinity : Infinity);
}

/// Tags that are neither texts nor numbers identify nothing.
data::Labels ToLabels(const std::map<std::string, json::Value>& tags) {
  data::Labels labels;
  for (const auto& [name, value] : tags) {
    if (const std::optional<std::string_view> text = value.AsString()) {
      labels.emplace(name, *text);
    } else if (const std::optional<double> number = value.AsDouble()) {
      labels.emplace(name, text::FormatFloat(*number, text::FloatLayout::Plain));
    }
  }
  return labels;
}

Result<data::FramePtr> ToDataFrame(const TargetResponseDTO& series) {
  const data::FieldPtr times = data::NewField<Time>("time");
  const data::FieldPtr values = data::NewField<data::Optional<double>>("value", ToLabels(series.Tags));
  values->EnsureConfig().DisplayNameFromDS = series.Target;
  times->Reserve(static_cast<int64_t>(series.DataPoints.size()));
  values->Reserve(static_cast<int64_t>(series.DataPoints.size()));
  for (const DataTimePoint& point : series.DataPoints) {
    if (!point.Timestamp) {
      return errors::New("failed to parse data point timestamp");
    }
    // Fractions of a second are dropped: 120.9 becomes 120. Times beyond the range of int64_t are
    // clamped to it.
    times->Push(Time::FromUnix(data::TruncateClamped<int64_t>(*point.Timestamp)).UTC());
    point.Value ? values->Push(*point.Value) : values->PushNull();
  }
  return data::NewFrame(series.Target, {times, values});
}

}  // namespace

DESCRIBE(DataTimePoint, FIELD(Value), FIELD(Timestamp));
DESCRIBE(TargetResponseDTO, FIELD(Target, .json = "target"), FIELD(DataPoints, .json = "datapoints"),
         FIELD(Tags, .json = "tags"));

Result<> DataTimePoint::ReadJSON(json::Reader& reader) {
  *this = {};
  // A null point stays empty, so ToDataFrame later fails for its missing time.
  if (reader.SkipNull()) {
    return {};
  }
  reader.BeginArray();
  for (size_t index = 0; reader.NextItem(); ++index) {
    // Further elements are skipped, so they do no harm.
    if (index > 1) {
      reader.Skip();
    } else {
      (index == 0 ? Value : Timestamp) = ReadNumber(reader);
    }
  }
  return reader.Status();
}

Result<data::Frames> ToDataFrames(const std::vector<TargetResponseDTO>& series) {
  data::Frames frames;
  for (const TargetResponseDTO& one : series) {
    frames.push_back(TRY(ToDataFrame(one)));
  }
  return frames;
}

}  // namespace lumeris::graphite
