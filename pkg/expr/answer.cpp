/*
 * Sorts the frames of a data source's answer into numbers or series for expressions. `ReadAnswer`
 * first drops exemplars, then tries the forms in a fixed order: a Prometheus instant vector, a
 * lone frame without fields, a lone table of numbers, and at last time series. The first three end
 * the reading at once, whereas series from several frames gather in one list. From that list
 * `AppendSeries` offers each new series the one before it, whose times it may share.
 */
#include "pkg/expr/answer.h"

#include <algorithm>

#include "pkg/expr/nodes.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/time_series.h"

namespace lumeris::expr {
namespace {

using data::Field;
using data::Frame;
using data::FramePtr;
using data::TimeSeriesType;
using mathexp::Number;
using mathexp::Series;
using mathexp::Value;

/// Whether Prometheus says that the frame holds a result of this type.
bool HasResultType(const Frame& frame, std::string_view type) {
  return frame.Meta && frame.Meta->Custom["resultType"].AsString() == type;
}

bool IsTimeSeries(const Frame& frame) {
  return frame.TimeSeriesSchema().Type != TimeSeriesType::Not;
}

bool IsText(const Field& field) {
  return field.Type().NonNullableType() == data::types::String;
}

// A column that is neither text nor number rules a frame out, and so does a second column of
// numbers or having none.
bool IsNumberTable(const Frame& frame) {
  const auto isNumeric = [](const auto& field) { return field->Type().Numeric(); };
  return std::ranges::count_if(frame.Fields, isNumeric) == 1 &&
         std::ranges::all_of(frame.Fields, [&](const auto& field) { return isNumeric(field) || IsText(*field); });
}

mathexp::SharedLabels LabelsOf(const Field& field) {
  return field.Labels ? std::make_shared<const data::Labels>(*field.Labels) : nullptr;
}

/// A number for each series of a wide vector, whose only value may be in any row.
Result<> AppendColumns(const Frame& frame, std::vector<Value>& numbers) {
  for (const int64_t index : frame.TimeSeriesSchema().ValueIndices) {
    const Field& field = *frame.Fields[index];
    mathexp::NullableFloat value;
    // Stops at the first cell that isn't null; a column of nulls alone gives no number.
    for (int64_t row = 0; row < field.Len() && !value; ++row) {
      value = TRY(field.NullableFloatAt(row));
    }
    if (value) {
      numbers.emplace_back(Number{.Name = field.Name, .Labels = LabelsOf(field), .Value = value});
    }
  }
  return {};
}

/// Frames that don't have the form of an instant vector are left out.
Result<std::vector<Value>> FramesToNumbers(const data::Frames& frames) {
  std::vector<Value> numbers;
  for (const FramePtr& frame : frames) {
    if (HasResultType(*frame, "vector") && frame->Meta->Type == data::FrameTypeTimeSeriesWide) {
      TRY(AppendColumns(*frame, numbers));
      continue;
    }
    // The count is tested first, because the tests after it index both fields.
    if (frame->Fields.size() != 2 || frame->Fields[0]->Len() != 1 || !frame->Fields[1]->Type().Numeric()) {
      continue;
    }
    const Field& field = *frame->Fields[1];
    // Fails when the columns differ in length. One time with an empty value column gets this far,
    // and that column has no row 0 to read.
    TRY_OR(frame->RowLen(), errors::Format("failed to read value of frame [%v] (RefID %v) of type [%v] as float: %w",
                                           frame->Name, frame->RefID, field.Type().ItemTypeString(), error));
    const double value = TRY(field.FloatAt(0));
    numbers.emplace_back(Number{.Name = frame->Name, .Labels = LabelsOf(field), .Value = value});
  }
  return numbers;
}

// Cells must be read as the type they are stored in, so nullable columns take their own path; a
// null becomes an empty text.
std::string TextAt(const Field& field, int64_t row) {
  if (field.Nullable()) {
    const auto& cell = field.Cells<data::Optional<std::string>>()[static_cast<size_t>(row)];
    return cell ? *cell : "";
  }
  return field.Cells<std::string>()[static_cast<size_t>(row)];
}

// Expects a frame that `IsNumberTable` accepts: then the first column that isn't text exists and
// is the numeric one. For columns host, v and zone, the row (a, 0.5, null) gives v{host=a, zone=}
// with 0.5.
Result<std::vector<Value>> ExtractNumberSet(const Frame& frame) {
  const int64_t rows = TRY(frame.RowLen());
  const Field& numeric = **std::ranges::find_if(frame.Fields, [](const auto& field) { return !IsText(*field); });
  std::vector<Value> numbers;
  for (int64_t row = 0; row < rows; ++row) {
    std::shared_ptr<data::Labels> labels;
    // Without text columns the labels stay null, and the loop below doesn't touch them.
    if (frame.Fields.size() > 1) {
      labels = std::make_shared<data::Labels>();
    }
    for (const data::FieldPtr& field : frame.Fields) {
      if (IsText(*field)) {
        (*labels)[field->Name] = TextAt(*field, row);
      }
    }
    // A null cell comes out as NaN here, not as a missing number.
    const double value = TRY(numeric.FloatAt(row));
    numbers.emplace_back(
        Number{.Name = numeric.Name, .Labels = std::move(labels), .Value = value, .Config = numeric.Config});
  }
  return numbers;
}

/// A frame without rows needn't be a time series: a query that finds nothing is no fault.
Result<> AppendSeries(const Frame& frame, std::vector<Value>& series) {
  // `RowLen` fails on columns of unequal length; -1 keeps such a frame from passing as empty, so
  // its error is reported.
  const bool isEmpty = frame.RowLen().Or(-1) == 0;
  // Series of one answer mostly have the same times, which each can share with the one before it.
  const auto append = [&](const Frame& one) -> Result<> {
    const Series* neighbour = series.empty() ? nullptr : series.back().As<Series>();
    const Result<Series> read = Series::FromFrame(one, neighbour);
    if (read) {
      series.emplace_back(*read);
    }
    // A frame without rows may still make a series without points; if it can't, the error is
    // dropped.
    return isEmpty ? Result<>() : read.Status();
  };
  const data::TimeSeriesSchema schema = frame.TimeSeriesSchema();
  if (schema.Type != TimeSeriesType::Wide) {
    return isEmpty ? Result<>()
                   : errors::Format("input data must be a wide series but got type %s (input refid)", schema.Type);
  }
  if (schema.ValueIndices.size() == 1) {
    return append(frame);
  }
  // Each value column is read as a frame of its own, made of the shared times and that column: t,
  // v{a}, v{b} gives two series.
  const data::FieldPtr times = frame.Fields[schema.TimeIndex]->ShareCells();
  times->Labels.reset();
  times->Config.reset();
  for (const int64_t index : schema.ValueIndices) {
    TRY(append({.Name = frame.Name, .Fields = {times, frame.Fields[index]}, .RefID = {}, .Meta = {}}));
  }
  return {};
}

}  // namespace

Result<mathexp::Results> ReadAnswer(const backend::QueryDataResponse& answer, std::string_view type,
                                    const log::Logger& logger) {
  mathexp::Results results;
  for (const auto& [refID, response] : answer.Responses) {
    if (response.Error) {
      return errors::Format("failed to execute query %s: %w", refID, FailureOf(refID, *response.Error));
    }
    data::Frames frames = response.Frames.value_or(data::Frames());
    // Has to come before the first frame is looked at, since that one decides how the rest are
    // read. `frames` is a copy of the list, so the answer keeps its exemplars.
    std::erase_if(frames, [](const FramePtr& frame) { return HasResultType(*frame, "exemplar"); });
    if (frames.empty()) {
      continue;
    }
    const FramePtr& first = frames.front();
    if (type == "prometheus" && HasResultType(*first, "vector")) {
      results.Values = TRY_OR(FramesToNumbers(frames), errors::Format("failed to read frames as numbers: %w", error));
      return results;
    }
    // A lone frame without fields becomes an explicit no-data value, whereas an answer without
    // frames leaves the results empty.
    if (frames.size() == 1 && first->Fields.empty()) {
      results.Values = {mathexp::NoData(first)};
      return results;
    }
    if (frames.size() == 1 && !IsTimeSeries(*first) && IsNumberTable(*first)) {
      logger.Debug("expression datasource query (numberSet)", "query", refID);
      std::ranges::move(TRY(ExtractNumberSet(*first)), std::back_inserter(results.Values));
      return results;
    }
    for (const FramePtr& frame : frames) {
      logger.Debug("expression datasource query (seriesSet)", "query", refID);
      // Checked before `AppendSeries`, which would turn such a frame into an error if it has rows.
      if (type == "influxdb" && !IsTimeSeries(*frame)) {
        logger.Warn("ignoring InfluxDB data frame due to missing numeric fields", "frame", frame->Name);
        continue;
      }
      TRY(AppendSeries(*frame, results.Values));
    }
  }
  return results;
}

}  // namespace lumeris::expr
