/*
 * Converts a data frame into the named, tagged lists of points that conditions reduce. The frame's
 * schema tells which field holds the times and which hold values; each value field becomes a
 * series, and all of them share the same times.
 */
#include "pkg/services/alerting/conditions/series.h"

#include "plugin-sdk/data/field_config.h"
#include "plugin-sdk/data/time_series.h"

namespace lumeris::alerting::conditions {
namespace {

using legacydata::DataTimeSeries;

// A display name set in the configuration wins over the one from the data source, and either wins
// over field name and labels. Without both, "cpu" with host=a becomes "cpu {host=a}".
std::string NameOf(const data::Field& field) {
  if (field.Config && !field.Config->DisplayName.empty()) {
    return field.Config->DisplayName;
  }
  if (field.Config && !field.Config->DisplayNameFromDS.empty()) {
    return field.Config->DisplayNameFromDS;
  }
  const data::Labels& labels = field.LabelsOrEmpty();
  return labels.empty() ? field.Name : text::Format("%s {%s}", field.Name, labels.String());
}

}  // namespace

Result<std::vector<DataTimeSeries>> FrameToSeriesSlice(const data::Frame& frame) {
  const data::TimeSeriesSchema schema = frame.TimeSeriesSchema();
  if (schema.Type == data::TimeSeriesType::Not) {
    const bool hasOnlyTimes =
        frame.Fields.size() == 1 &&
        !frame.TypeIndices({data::FieldTypeOf<Time>, data::FieldTypeOf<data::Optional<Time>>}).empty();
    // Such a frame is an answer without data, not a malformed one, so it must not reach the error
    // below.
    if (frame.Fields.empty() || frame.Rows() == 0 || hasOnlyTimes) {
      return std::vector<DataTimeSeries>{{.Name = frame.Name}};
    }
    return errors::New("input frame is not recognized as a time series");
  }

  const int64_t rows = TRY(frame.RowLen());
  std::vector<null::Float> times;
  for (int64_t row = 0; row < rows; ++row) {
    times.push_back(null::FloatFrom(TRY(frame.FloatAt(schema.TimeIndex, row))));
  }
  std::vector<DataTimeSeries> series;
  for (const int64_t index : schema.ValueIndices) {
    const data::Field& field = *frame.Fields[index];
    // The reference holds only until the next emplace_back, which comes with the next field.
    DataTimeSeries& added = series.emplace_back();
    added.Name = NameOf(field);
    const data::Labels& labels = field.LabelsOrEmpty();
    added.Tags.insert(labels.begin(), labels.end());
    for (int64_t row = 0; row < rows; ++row) {
      // One value that cannot be converted fails the whole frame, and the series made so far are
      // dropped.
      const double value =
          TRY_OR(field.FloatAt(row),
                 errors::Format("failed to convert frame to DataTimeSeriesSlice, can not convert value %v to float: %w",
                                field.At(row), error));
      added.Points.push_back({null::FloatFrom(value), times[row]});
    }
  }
  return series;
}

}  // namespace lumeris::alerting::conditions
