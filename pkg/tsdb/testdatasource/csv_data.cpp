#include "pkg/tsdb/testdatasource/csv_data.h"

#include "base/csv/reader.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/tsdb/testdatasource/answers.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::testdatasource {
namespace {

using data::FieldPtr;
using data::Optional;

bool IsNull(std::string_view cell) {
  return cell.empty() || cell == "null";
}

FieldPtr ToBooleans(const std::vector<std::string>& cells) {
  FieldPtr field = data::NewField<Optional<bool>>("");
  for (const std::string& cell : cells) {
    const std::string value = text::AsciiUpper(cell);
    if (value.empty() || value == "NULL") {
      field->PushNull();
    } else {
      field->Push(value == "T" || value == "TRUE");
    }
  }
  return field;
}

/// Null when a cell can't be parsed, and when there is no value at all.
template <class T>
FieldPtr ToNumbers(const std::vector<std::string>& cells, Result<T> (*parse)(std::string_view)) {
  FieldPtr field = data::NewField<Optional<T>>("");
  bool anyValue = false;
  for (const std::string& cell : cells) {
    if (IsNull(cell)) {
      field->PushNull();
      continue;
    }
    const Result<T> value = parse(cell);
    if (!value.Ok()) {
      return nullptr;
    }
    field->Push(*value);
    anyValue = true;
  }
  return anyValue ? field : nullptr;
}

FieldPtr ToTexts(const std::vector<std::string>& cells) {
  FieldPtr field = data::NewField<Optional<std::string>>("");
  for (const std::string& cell : cells) {
    IsNull(cell) ? field->PushNull() : field->Push(cell);
  }
  return field;
}

/// There is at least one cell.
FieldPtr CsvValuesToField(const std::vector<std::string>& cells) {
  const std::string first = text::AsciiUpper(cells.front());
  if (first == "T" || first == "F" || first == "TRUE" || first == "FALSE") {
    return ToBooleans(cells);
  }
  if (FieldPtr integers = ToNumbers<int64_t>(cells, [](std::string_view cell) { return text::ParseInt(cell); })) {
    return integers;
  }
  if (FieldPtr floats = ToNumbers<double>(cells, text::ParseFloat)) {
    return floats;
  }
  return ToTexts(cells);
}

std::optional<Time> TimeAt(const data::Field& field, int64_t row) {
  if (field.Type().Numeric()) {
    const std::optional<int64_t> milliseconds = data::Truncate<int64_t>(MUST(field.FloatAt(row)));
    return milliseconds ? std::optional(Time::FromUnixMilli(*milliseconds).UTC()) : std::nullopt;
  }
  const std::string* text = field.Find<std::string>(row);
  const std::optional<Time> time = text != nullptr ? Time::Parse(layouts::RFC3339, *text).OrNothing() : std::nullopt;
  return time ? std::optional(time->UTC()) : std::nullopt;
}

/// Null when no cell is a time.
FieldPtr ToTimeField(const data::Field& field) {
  if (!field.Type().Numeric() && field.Type().NonNullableType() != data::types::String) {
    return nullptr;
  }
  FieldPtr times = data::NewField<Optional<Time>>("");
  bool anyTime = false;
  for (int64_t row = 0; row < field.Len(); ++row) {
    const std::optional<Time> time = TimeAt(field, row);
    time ? times->Push(*time) : times->PushNull();
    anyTime = anyTime || time;
  }
  return anyTime ? times : nullptr;
}

}  // namespace

Result<data::FramePtr> LoadCsvContent(io::Reader& input, std::string name, Budget& budget) {
  csv::Reader reader(input);
  const csv::Record header = TRY_OR(reader.Read(), errors::Format("failed to read header line: %v", error));
  std::vector<std::vector<std::string>> columns(header.size());
  while (true) {
    Result<csv::Record> record = reader.Read();
    if (record.Is(io::ErrEOF)) {
      break;
    }
    const csv::Record cells = TRY_OR(std::move(record), errors::Format("failed to read line: %v", error));
    if (cells.size() != header.size()) {
      return errors::Format("failed to read line: record on line %d: wrong number of fields", reader.Line());
    }
    TRY(budget.TakeRow(static_cast<int64_t>(cells.size())));
    for (size_t i = 0; i < cells.size(); ++i) {
      columns[i].emplace_back(text::Trim(cells[i], " "));
    }
  }

  data::FramePtr frame = data::NewFrame(std::move(name));
  for (size_t i = 0; i < columns.size() && !columns[i].empty(); ++i) {
    FieldPtr field = CsvValuesToField(columns[i]);
    const std::string_view title = text::Trim(header[i], " ");
    if (text::AsciiLower(title).contains("time")) {
      if (FieldPtr times = ToTimeField(*field)) {
        field = std::move(times);
      }
    }
    field->Name = title;
    frame->Fields.push_back(std::move(field));
  }
  return frame;
}

FieldPtr CsvLineToField(std::string_view line) {
  return CsvValuesToField(text::Split(text::ReplaceAll(line, " ", ""), ","));
}

}  // namespace lumeris::testdatasource
