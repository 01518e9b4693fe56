/*
 * Builds data frames from the records of a Flux answer. ReadRecords takes each record from a
 * TableStream, has FrameBuilder::Init sort the columns whenever they change, and passes the cells
 * to Append. Append starts a new frame when the group key changes and adds the record as a row.
 * The first error ends the reading, and ReadDataFrames returns it together with the frames built
 * until then.
 */
#include "pkg/tsdb/influxdb/flux/data_frames.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/time/duration_text.h"
#include "pkg/tsdb/influxdb/flux/annotated_csv.h"

namespace lumeris::flux {
namespace {

namespace types = data::types;

// These take a cell that is not null, and give the element of a field.

Result<data::Value> ConvertDouble(const std::string& cell) {
  return TRY(text::ParseFloat(cell));
}

Result<data::Value> ConvertString(const std::string& cell) {
  return data::Value(cell);
}

Result<data::Value> ConvertLong(const std::string& cell) {
  return TRY(text::ParseInt(cell));
}

Result<data::Value> ConvertUnsignedLong(const std::string& cell) {
  return TRY(text::ParseUint(cell));
}

Result<data::Value> ConvertBoolean(const std::string& cell) {
  return TRY(text::ParseBool(cell));
}

Result<data::Value> ConvertTime(const std::string& cell) {
  return TRY(Time::Parse(layouts::RFC3339, cell));
}

Result<data::Value> ConvertDuration(const std::string& cell) {
  // The field holds the plain count of the Duration; GetLabels makes a Duration of it again to
  // write it as text.
  const Duration duration = TRY(ParsePlainDuration(cell));
  return int64_t{duration.count()};
}

/// The bytes as decimal numbers: "[1 2 255]".
Result<data::Value> ConvertBinary(const std::string& cell) {
  const Bytes bytes = ToBytes(TRY(crypto::Base64Decode(cell)));
  return text::ToString(bytes);
}

/// What becomes of the cells of one data type.
struct Converter {
  std::string_view DataType;
  data::FieldType OutputFieldType;
  Result<data::Value> (*Convert)(const std::string& cell);
};

// Each output type must fit what its function returns, since Append puts that value straight into
// the field. The types are nullable because empty cells become nulls.
constexpr Converter Converters[] = {
    {"double", types::NullableFloat64, ConvertDouble},
    {"string", types::NullableString, ConvertString},
    {"long", types::NullableInt64, ConvertLong},
    {"unsignedLong", types::NullableUint64, ConvertUnsignedLong},
    {"boolean", types::NullableBool, ConvertBoolean},
    {"dateTime:RFC3339", types::NullableTime, ConvertTime},
    {"dateTime:RFC3339Nano", types::NullableTime, ConvertTime},
    {"duration", types::NullableInt64, ConvertDuration},
    {"base64Binary", types::NullableString, ConvertBinary},
};

// The pointer leads into the constant table, so it stays valid and may be kept in a ColumnInfo.
Result<const Converter*> GetConverter(std::string_view dataType) {
  const auto* const found = std::ranges::find(Converters, dataType, &Converter::DataType);
  if (found == std::end(Converters)) {
    return errors::Format("no matching converter found for [%v]", dataType);
  }
  return found;
}

/// Makes the frames of one answer.
class FrameBuilder {
 public:
  FrameBuilder(int64_t maxPoints, int64_t maxSeries) : maxPoints(maxPoints), maxSeries(maxSeries) {}

  /// Begins a table.
  Result<> Init(const std::vector<Column>& columns);
  /// Adds a record of the table.
  Result<> Append(std::span<const std::string> cells);

  data::Frames TakeFrames() { return std::move(frames); }

 private:
  struct ColumnInfo {
    std::string Name;
    size_t Index;
    const flux::Converter* Converter;
    bool ShouldGetLabels = true;
  };

  Result<> BeginSeries(std::span<const std::string> cells);
  Result<data::Labels> GetLabels(std::span<const std::string> cells) const;

  const int64_t maxPoints;
  const int64_t maxSeries;
  // Counts over all tables of the answer; Init does not reset it.
  int64_t seriesCount = 0;
  data::Frames frames;

  // Of the present table.
  std::vector<size_t> groupKeyColumns;
  std::vector<ColumnInfo> labelColumns;
  // The columns that become fields, times first. Their order is that of the active frame's fields.
  std::vector<ColumnInfo> columnInfos;
  bool isSimple = false;           // It has one value for each time and nothing else.
  bool hasUsualStartStop = false;  // It says from when to when it reaches.

  // Of the present series. There is none when `active` is null.
  data::FramePtr active;
  std::vector<std::string> currentGroupKey;
};

Result<> FrameBuilder::Init(const std::vector<Column>& columns) {
  // Makes the next Append begin a series, even if the new table's group key has the same cells as
  // the last one.
  active = nullptr;
  groupKeyColumns.clear();
  labelColumns.clear();
  columnInfos.clear();

  std::vector<ColumnInfo> others;
  int64_t starts = 0;
  int64_t stops = 0;
  for (size_t i = 0; i < columns.size(); ++i) {
    const auto& [name, dataType, isGroup, _] = columns[i];
    if (isGroup) {
      // Comes before the skipping below, so a grouped "result" or "table" column still separates
      // series although it gives neither a label nor a field.
      groupKeyColumns.push_back(i);
    }
    if ((i == 0 && name == "result" && dataType == "string") || (i == 1 && name == "table" && dataType == "long")) {
      continue;
    }
    const Converter* const converter = TRY(GetConverter(dataType));
    // The index is the column's place in the record, which differs from its place among the fields
    // once columns are skipped or moved.
    const ColumnInfo info{name, i, converter};
    const bool isTime = converter->OutputFieldType == types::NullableTime;
    if (isGroup) {
      labelColumns.push_back(info);
      starts += isTime && name == "_start";
      stops += isTime && name == "_stop";
    } else {
      (isTime ? columnInfos : others).push_back(info);
    }
  }
  hasUsualStartStop = starts == 1 && stops == 1;

  // Exactly one time column outside the group, named "_time". A second one makes the table not
  // simple.
  const bool hasTheTime = columnInfos.size() == 1 && columnInfos.front().Name == "_time";
  if (hasTheTime) {
    columnInfos.front().ShouldGetLabels = false;
  }
  isSimple = hasTheTime && others.size() == 1 && others.front().Name == "_value";
  // Puts the times in front. A simple table thus has its time in field 0 and its value in field 1,
  // as BeginSeries relies on.
  std::ranges::move(others, std::back_inserter(columnInfos));
  return {};
}

Result<data::Labels> FrameBuilder::GetLabels(std::span<const std::string> cells) const {
  data::Labels labels;
  for (const ColumnInfo& column : labelColumns) {
    // An empty cell gives no label, rather than a label with empty text.
    if (const std::string& cell = cells[column.Index]; !cell.empty()) {
      const data::Value value = TRY(column.Converter->Convert(cell));
      const bool isDuration = column.Converter->DataType == "duration";
      labels[column.Name] = isDuration ? FormatDuration(Duration(*value.As<int64_t>())) : value.String();
    }
  }
  return labels;
}

Result<> FrameBuilder::BeginSeries(std::span<const std::string> cells) {
  // With a limit of 2 the third series fails here, before a frame is made for it; the first two
  // remain.
  if (++seriesCount > maxSeries) {
    return errors::Format("results are truncated, max series reached (%d)", maxSeries);
  }
  data::Labels labels = TRY(GetLabels(cells));
  // Removes the label and returns its text, or an empty text if there is none. What is taken no
  // longer shows up on the fields.
  const auto take = [&](const std::string& name) {
    const auto label = labels.extract(name);
    return label ? label.mapped() : std::string();
  };
  active = data::NewFrame(take("_measurement"));
  // In a simple table "_field" names the value field. In others it stays among the labels.
  const std::string fieldName = isSimple ? take("_field") : "";
  // The bounds are dropped only here; a table that is not simple keeps them as labels.
  if (isSimple && hasUsualStartStop) {
    take("_start");
    take("_stop");
  }
  for (const ColumnInfo& column : columnInfos) {
    const data::FieldPtr& field =
        active->Fields.emplace_back(data::NewFieldFromFieldType(column.Converter->OutputFieldType, 0));
    field->Name = column.Name;
    if (column.ShouldGetLabels) {
      field->Labels = labels;
    }
  }
  if (isSimple) {
    active->Fields[0]->Name = "Time";
    active->Fields[1]->Name = fieldName.empty() ? "Value" : fieldName;
  }
  // The list and `active` share the frame, so rows appended later show up in the list too.
  frames.push_back(active);
  currentGroupKey.clear();
  for (const size_t column : groupKeyColumns) {
    currentGroupKey.push_back(cells[column]);
  }
  return {};
}

Result<> FrameBuilder::Append(std::span<const std::string> cells) {
  const auto cellOf = [&](size_t column) -> const std::string& { return cells[column]; };
  // Compares with the present series alone. Records with the keys a, a, b give two frames, but a,
  // b, a gives three, as the builder does not return to an earlier one.
  if (!active || !std::ranges::equal(groupKeyColumns, currentGroupKey, {}, cellOf)) {
    TRY(BeginSeries(cells));
  }
  // A bad cell must not leave fields of different lengths.
  std::vector<data::Value> row;
  // Converts the whole record first, so an error leaves the frame as it was.
  for (const ColumnInfo& column : columnInfos) {
    const std::string& cell = cells[column.Index];
    row.push_back(cell.empty() ? data::Value() : TRY(column.Converter->Convert(cell)));
  }
  for (size_t i = 0; i < row.size(); ++i) {
    data::Field& field = *active->Fields[i];
    // Lengthens each field by one null, which stays if the cell was empty and is overwritten
    // otherwise.
    field.PushNull();
    if (!row[i].IsEmpty()) {
      field.SetConcrete(field.Len() - 1, std::move(row[i]));
    }
  }
  // Checked after adding: with a limit of 2 the third row stays in the frame and the error says 3.
  if (active->Rows() > maxPoints) {
    return errors::Of(MaxPointsExceededError{active->Rows()});
  }
  return {};
}

Result<> ReadRecords(TableStream& stream, FrameBuilder& builder) {
  while (TRY(stream.Next())) {
    // Init has to run before the first Append of a table. A table without records never gets here,
    // because Next goes on to the following one.
    if (stream.TableChanged()) {
      TRY(builder.Init(stream.Columns()));
    }
    TRY(builder.Append(stream.Cells()));
  }
  return {};
}

}  // namespace

std::string MaxPointsExceededError::Text() const {
  return text::Format("max data points limit exceeded (count is %d)", Count);
}

backend::DataResponse ReadDataFrames(io::Reader& answer, int64_t maxPoints, int64_t maxSeries) {
  TableStream stream(answer);
  FrameBuilder builder(maxPoints, maxSeries);
  const Result<> read = ReadRecords(stream, builder);
  // Taken whether or not the reading failed, so the frames before an error are kept.
  backend::DataResponse response{.Frames = builder.TakeFrames()};
  if (!read) {
    response.Error = read.Err();
  }
  return response;
}

}  // namespace lumeris::flux
