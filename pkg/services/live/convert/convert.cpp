/*
 * Turns metrics in line protocol into data frames, in one of two layouts that `Convert` picks by
 * name. With `labels_column` a measurement becomes one growing table, its tags joined in a text
 * column; with `wide` the lines of one measurement and time share a frame of one row, where tags
 * are labels of the columns. Both read line by line into one reused metric and add up an estimated
 * cost, which can end the conversion early. The maps keep views of names and keys across lines, so
 * the text behind them must stay in place until the end.
 */
#include "pkg/services/live/convert/convert.h"

#include <map>
#include <unordered_map>

#include "base/logging/throttle.h"
#include "base/tasks/clock.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "base/time/time.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/live/convert/line_protocol.h"

namespace lumeris::convert {
namespace {

data::FieldType TypeOf(const FieldValue& field) {
  // Numbers of any kind share one column type, so integers and fractions can follow each other.
  // The text "NaN" stands for a number that is missing.
  if (const auto* text = std::get_if<std::string_view>(&field.Value)) {
    return *text == "NaN" ? data::types::NullableFloat64 : data::types::NullableString;
  }
  return std::holds_alternative<bool>(field.Value) ? data::types::NullableBool : data::types::NullableFloat64;
}

/// Adds the value to a column of its type.
void Append(data::Field& column, const FieldValue& field) {
  if (const auto* number = std::get_if<double>(&field.Value)) {
    column.Push(*number);
  } else if (const auto* integer = std::get_if<int64_t>(&field.Value)) {
    column.Push(static_cast<double>(*integer));
  } else if (const auto* natural = std::get_if<uint64_t>(&field.Value)) {
    column.Push(static_cast<double>(*natural));
  } else if (const auto* flag = std::get_if<bool>(&field.Value)) {
    column.Push(*flag);
  } else if (column.Type() == data::types::NullableString) {
    column.Push(std::string(std::get<std::string_view>(field.Value)));
  } else {
    // Only the text "NaN" gets here, given that the column has the type that `TypeOf` names.
    column.PushNull();
  }
}

/// Each field of a few bytes can be a new column, with a cell for each line: a small body would fill the memory. So the
/// cells are counted, and a column as if it had this many more.
constexpr size_t ColumnCost = 100;

Result<> CheckCost(size_t cost) {
  constexpr size_t MaxCost = 32'000'000;
  return cost <= MaxCost ? Result<>() : errors::New("too many different fields at once");
}

/// What a copy of the tags costs, in cells. In wide frames each column has one, in memory and several times in JSON.
size_t CostOf(const data::Labels& tags) {
  constexpr size_t TagCost = 25;
  constexpr size_t BytesOfCell = 4;
  // A tag `host` with the value `server-01` costs 25 + 13 / 4 = 28 cells.
  size_t cost = tags.size() * TagCost;
  for (const auto& [name, value] : tags) {
    cost += (name.size() + value.size()) / BytesOfCell;
  }
  return cost;
}

/// After so many rows of a table its length is guessed.
constexpr int64_t RowsToJudgeBy = 16;

std::string_view Excerpt(std::string_view text) {
  return text::FirstBytes(text, 200);
}

// A line without time asks the clock anew, so in the wide layout such lines can end up in
// different frames.
Time TimeOf(const Metric& metric, const tasks::Clock& clock) {
  return metric.Time ? Time::FromUnixNano(*metric.Time) : clock.Now();
}

/// The frame of one measurement in the format "labels_column".
class Table {
 public:
  explicit Table(std::string_view name)
      : frame(data::NewFrame(std::string(name), {data::NewField<std::string>("labels"), data::NewField<Time>("time")})),
        labels(frame->Fields[0]->As<std::string>()),
        times(frame->Fields[1]->As<Time>()) {}

  Result<> Append(Metric& metric, Time time) {
    const int64_t row = labels.Len();
    labels.Push(LabelsText(metric.Tags));
    times.Push(time);
    if (!std::ranges::equal(metric.Fields, lastColumns, {}, &FieldValue::Key, &Column::Key)) {
      FindColumns(metric.Fields);
      TRY(CheckCost(Cost()));  // Before the new columns get a cell for each row.
    }
    for (size_t i = 0; i < metric.Fields.size(); ++i) {
      const FieldValue& field = metric.Fields[i];
      const data::FieldType type = TypeOf(field);
      data::Field& column = *lastColumns[i].Field;
      // Fills the rows in which the column was missing with nulls: one that first comes up in row
      // 5 gets 5 of them before its value.
      column.Extend(row - column.Len());
      if (column.Type() == type) {
        convert::Append(column, field);
      } else {
        AppendOther(column, field, type, metric.Line);
      }
    }
    return {};
  }

  int64_t Rows() const { return labels.Len(); }

  void Reserve(int64_t rows) {
    for (const data::FieldPtr& column : frame->Fields) {
      column->Reserve(rows);
    }
  }

  // Ten columns, `labels` and `time` included, with 1000 rows cost 10 * (1000 + 100) = 11,000.
  size_t Cost() const { return frame->Fields.size() * (static_cast<size_t>(labels.Len()) + ColumnCost); }

  // Columns that the last lines didn't have are still short; they get nulls, as the columns of a
  // frame must be equally long.
  data::FramePtr Take() {
    for (const data::FieldPtr& column : frame->Fields) {
      column->Extend(labels.Len() - column->Len());
    }
    return std::move(frame);
  }

 private:
  static std::string LabelsText(const std::vector<Tag>& tags) {
    std::string text;
    for (const Tag& tag : tags) {
      text.append(text.empty() ? "" : ", ").append(tag.Key).append("=").append(tag.Value);
    }
    return text;
  }

  /// New columns come in the order of their keys.
  void FindColumns(std::vector<FieldValue>& fields) {
    std::vector<FieldValue> sorted = fields;
    SortFields(sorted);
    for (const FieldValue& field : sorted) {
      const auto [column, isNew] = columns.try_emplace(field.Key, nullptr);
      if (isNew) {
        column->second = frame->Fields.emplace_back(data::NewFieldFromFieldType(TypeOf(field), 0)).get();
        column->second->Name = field.Key;
      }
    }
    // Sorting has dropped a repeated key. The fields have to follow, or a column would get two
    // values in one row. Otherwise they keep the order of the line, by which the next one is
    // compared.
    if (sorted.size() < fields.size()) {
      fields = std::move(sorted);
    }
    lastColumns.clear();
    for (const FieldValue& field : fields) {
      lastColumns.push_back({field.Key, columns.at(field.Key)});
    }
  }

  // The first value of a column decides its type, and a later one of another type doesn't fail the
  // conversion. A text column takes it as text, the integer 5 as `5`; any other column gets a
  // null, so the row count stays right.
  static void AppendOther(data::Field& column, const FieldValue& field, data::FieldType type, std::string_view line) {
    static const log::Logger logger = log::New("live.telemetry.telegraf");
    static logging::Throttle throttle;
    const std::string value = std::visit([](auto value) { return text::Format("%v", value); }, field.Value);
    if (throttle.Admits()) {
      logger.Warn("error appending values", "type", column.Type(), "expect", type, "value", Excerpt(value), "key",
                  Excerpt(field.Key), "line", Excerpt(line));
    }
    if (column.Type() == data::types::NullableString && value != "NaN") {
      column.Push(value);
    } else {
      column.PushNull();
    }
  }

  struct Column {
    std::string_view Key;
    data::Field* Field;
  };

  // Comes before `labels` and `times`, which are initialised from it and refer to its fields.
  data::FramePtr frame;
  data::TypedVector<std::string>& labels;
  data::TypedVector<Time>& times;
  std::unordered_map<std::string_view, data::Field*> columns;
  std::vector<Column> lastColumns;  ///< Those of the last line, which the next one mostly has too.
};

Result<data::Frames> ToTables(std::string_view body, const tasks::Clock& clock) {
  std::vector<Table> tables;
  size_t cost = 0;
  std::unordered_map<std::string_view, size_t> places;
  LineReader reader(body);
  Metric metric;
  while (TRY(reader.Next(metric))) {
    // Places are indices, as the tables move when the vector grows.
    const auto [place, isNew] = places.try_emplace(metric.Name, tables.size());
    if (isNew) {
      tables.emplace_back(metric.Name);
    }
    Table& table = tables[place->second];
    // The table's old share is taken out and its new one added, so the sum needs no pass over the
    // tables.
    cost -= isNew ? 0 : table.Cost();
    TRY(table.Append(metric, TimeOf(metric, clock)));
    cost += table.Cost();
    if (table.Rows() == RowsToJudgeBy) {
      // 16 rows after a tenth of the body make room for 160.
      table.Reserve(static_cast<int64_t>(RowsToJudgeBy / reader.Progress()));
    }
    // `Append` has checked this table alone, and just for new columns; this is the sum over the
    // tables.
    TRY(CheckCost(cost));
  }
  data::Frames frames;
  for (Table& table : tables) {
    frames.push_back(table.Take());
  }
  return frames;
}

Result<data::Frames> ToWideFrames(std::string_view body, const tasks::Clock& clock) {
  data::Frames frames;
  size_t cost = 0;
  std::map<std::pair<std::string_view, Time>, data::Frame*> places;
  LineReader reader(body);
  Metric metric;
  while (TRY(reader.Next(metric))) {
    const Time time = TimeOf(metric, clock);
    data::Frame*& frame = places[{metric.Name, time}];
    if (frame == nullptr) {
      frames.push_back(data::NewFrame(std::string(metric.Name), {data::NewField<Time>("time", {}, {time})}));
      frame = frames.back().get();
    }
    data::Labels labels;
    for (const Tag& tag : metric.Tags) {
      labels.emplace_hint(labels.end(), tag.Key, tag.Value);
    }
    // Counted before the columns are made: 3 fields with tags worth 28 cost (3 + 2) * (100 + 28) =
    // 640.
    cost += (metric.Fields.size() + 2) * (ColumnCost + CostOf(labels));
    TRY(CheckCost(cost));
    SortFields(metric.Fields);
    for (const FieldValue& field : metric.Fields) {
      // A field makes a column of its own even if the key is there already, as the tags may
      // differ; so the frame keeps its single row.
      const data::FieldPtr& column = frame->Fields.emplace_back(data::NewFieldFromFieldType(TypeOf(field), 0));
      column->Name = field.Key;
      column->Labels = labels;
      Append(*column, field);
    }
  }
  return frames;
}

}  // namespace

Result<data::Frames> Convert(std::string_view body, std::string_view frameFormat, const tasks::Clock& clock) {
  const bool isWide = frameFormat == "wide";
  if (!isWide && frameFormat != "labels_column") {
    return ErrUnsupportedFrameFormat;
  }
  return TRY_OR(isWide ? ToWideFrames(body, clock) : ToTables(body, clock),
                errors::Format("error converting metrics: error parsing metrics: %w", error));
}

}  // namespace lumeris::convert
