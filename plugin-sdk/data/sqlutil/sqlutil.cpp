/*
 * Reads the rows of a SQL result into a frame with one field per column. FrameFromRows normally
 * takes each field's type from the driver's column description and streams the rows into a
 * FrameBuilder. If a converter is dynamic, FrameDynamic first keeps the rows, derives the types
 * from their values and only then builds the frame. In both ways every column gets its field, in
 * column order, before the first row is added, and an error in one cell gives up the whole frame.
 */
#include "plugin-sdk/data/sqlutil/sqlutil.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <utility>

#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::sqlutil {
namespace {

namespace types = data::types;

/// No type for values of other kinds, which become texts.
data::FieldType FieldTypeOf(sql::ScanType type) {
  switch (type) {
    case sql::ScanType::Bool:
      return types::Bool;
    case sql::ScanType::Int8:
      return types::Int8;
    case sql::ScanType::Int16:
      return types::Int16;
    case sql::ScanType::Int32:
      return types::Int32;
    case sql::ScanType::Int64:
      return types::Int64;
    case sql::ScanType::Uint8:
      return types::Uint8;
    case sql::ScanType::Uint16:
      return types::Uint16;
    case sql::ScanType::Uint32:
      return types::Uint32;
    case sql::ScanType::Uint64:
      return types::Uint64;
    case sql::ScanType::Float32:
      return types::Float32;
    case sql::ScanType::Float64:
      return types::Float64;
    case sql::ScanType::Text:
      return types::String;
    case sql::ScanType::Time:
      return types::Time;
    case sql::ScanType::Any:
    case sql::ScanType::Bytes:
      return {};
  }
  return {};
}

FrameConverter DefaultConverter(const sql::Column& column) {
  const data::FieldType type = FieldTypeOf(column.Scan);
  if (!type.Valid()) {
    return ConverterTo(types::NullableString);
  }
  // A driver that does not say whether NULL may occur gets a nullable field, as a NULL in a plain
  // one would fail the whole frame in AddCell.
  return ConverterTo(column.Nullable.value_or(true) ? type.NullableType() : type);
}

/// An empty name asks for nothing, although columns may lack names and types.
bool Asks(std::string_view wanted, std::string_view name) {
  return !wanted.empty() && wanted == name;
}

bool IsFor(const Converter& converter, const sql::Column& column) {
  return (converter.InputTypeRegex && converter.InputTypeRegex->Matches(column.DatabaseType)) ||
         Asks(converter.InputColumnName, column.Name) || Asks(converter.InputTypeName, column.DatabaseType);
}

Result<> CheckNamesAreUnique(std::span<const sql::Column> columns) {
  std::map<std::string_view, size_t> seen;
  for (size_t i = 0; i < columns.size(); ++i) {
    // A repeated name leaves the first entry in place, which gives the error both positions: 0 and
    // 2 for a, b, a. Two columns without names clash as well.
    const auto [first, isNew] = seen.emplace(columns[i].Name, i);
    if (!isNew) {
      return errors::Format(
          "duplicate column names are not allowed, found identical name \"%v\" at column indices %v and %v",
          columns[i].Name, first->second, i);
    }
  }
  return {};
}

/// A column of names, such as those of series, repeats a few texts a million times. Their cells share one value each.
class SharedTexts {
 public:
  /// Adds the text to the field; false when there are too many different ones.
  bool Append(std::string_view text, data::Field& field) {
    constexpr size_t MaxTexts = 4096;
    // Asked before the lookup, so a full table refuses known texts too, and a column of mostly
    // different texts stops paying for it. The value then goes through the column's converter.
    if (known.size() == MaxTexts) {
      return false;
    }
    auto found = known.find(text);
    if (found == known.end()) {
      // The key must view the cell's own text, because the memory behind the argument need not
      // outlive this call. Copies of the cell refer to the same text, so the key stays valid when
      // the map grows.
      const data::Optional<std::string> cell = std::string(text);
      found = known.emplace(*cell, cell).first;
    }
    field.As<data::Optional<std::string>>().PushCell(found->second);
    return true;
  }

 private:
  std::unordered_map<std::string_view, data::Optional<std::string>> known;  // The keys lie in the values.
};

/// The columns of a result on their way into a frame.
class FrameBuilder {
 public:
  explicit FrameBuilder(std::span<const sql::Column> columns) : columns(columns) {}

  void AddField(const FrameConverter& converter) {
    const data::FieldPtr& field = frame->Fields.emplace_back(data::NewFieldFromFieldType(converter.FieldType, 0));
    // The number of steps so far is the index of this column, so there must be one call for each
    // column, in order and before the first row.
    field->Name = columns[steps.size()].Name;
    static const FrameConverter ToText = ConverterTo(types::NullableString);
    // The type alone is not enough: DynamicText fills the same kind of field through its own
    // function, which the shortcut would bypass.
    const bool takesTexts = converter.FieldType == ToText.FieldType && converter.Append == ToText.Append;
    steps.push_back({converter, takesTexts ? std::optional<SharedTexts>(std::in_place) : std::nullopt});
  }

  Result<> AddRow(std::span<const sql::Value> row) {
    for (size_t i = 0; i < steps.size(); ++i) {
      // A failure midway leaves fields of unequal length, so the frame must be dropped then, as
      // both callers do.
      TRY(AddCell(row[i], columns[i], steps[i], *frame->Fields[i]));
    }
    return {};
  }

  const data::FramePtr& Frame() const { return frame; }

 private:
  struct Step {
    FrameConverter Converter;
    std::optional<SharedTexts> Texts;
  };

  static Result<> AddCell(const sql::Value& value, const sql::Column& column, Step& step, data::Field& field) {
    // NULL is settled first because converters are never given one.
    if (value.IsNull()) {
      if (!field.Nullable()) {
        return errors::Format("sql: the column %q holds NULL, which its type %s does not allow", column.Name,
                              column.DatabaseType);
      }
      field.PushNull();
      return {};
    }
    if (step.Texts && value.Kind() == sql::Kind::Text && step.Texts->Append(value.Text(), field)) {
      return {};
    }
    return step.Converter.Append(value, column, field);
  }

  // Refers to the caller's columns, which must outlive the builder.
  const std::span<const sql::Column> columns;
  std::vector<Step> steps;
  const data::FramePtr frame = data::NewFrame("");
};

// Columns that are typed by their values.

std::string_view TypeNameOf(const sql::Value& value) {
  constexpr std::string_view Names[] = {"<nil>", "int64", "float64", "bool", "string", "[]uint8", "time.Time"};
  return Names[static_cast<size_t>(value.Kind())];
}

Error Unexpected(std::string_view wanted, const sql::Value& value) {
  return errors::Format("expected %s input but got type %s for value \"%v\"", wanted, TypeNameOf(value),
                        value.String());
}

constexpr FrameConverter DynamicText{types::NullableString,
                                     [](const sql::Value& value, const sql::Column&, data::Field& field) -> Result<> {
                                       field.Push(value.String());
                                       return {};
                                     }};

constexpr FrameConverter DynamicNumber{types::NullableFloat64,
                                       [](const sql::Value& value, const sql::Column&, data::Field& field) -> Result<> {
                                         // A text among the numbers is an error, not a null.
                                         // Integers become floats too and may be rounded beyond
                                         // 2^53.
                                         if (value.Kind() != sql::Kind::Int && value.Kind() != sql::Kind::Float) {
                                           return Unexpected("int or float", value);
                                         }
                                         field.Push(TRY(value.ToFloat()));
                                         return {};
                                       }};

constexpr FrameConverter DynamicTime{types::NullableTime,
                                     [](const sql::Value& value, const sql::Column&, data::Field& field) -> Result<> {
                                       if (value.Kind() != sql::Kind::Time) {
                                         return Unexpected("time", value);
                                       }
                                       field.Push(TRY(value.ToTime(Zone::UTC())));
                                       return {};
                                     }};

const FrameConverter* DynamicConverterFor(const sql::Value& value) {
  switch (value.Kind()) {
    case sql::Kind::Int:
    case sql::Kind::Float:
      return &DynamicNumber;
    case sql::Kind::Time:
      return &DynamicTime;
    default:
      return &DynamicText;
  }
}

/// Looks at the rows until each column has had a value. Of a column with values of several kinds, the last one seen by
/// then counts.
std::vector<const FrameConverter*> FindDataTypes(std::span<const sql::Values> rows, size_t columns) {
  // With the rows (1, NULL), ("x", 2.5) and (3, "y"), the first column goes from number to text
  // and the second becomes a number; the third row is not looked at, and its "y" later fails as a
  // number.
  std::vector<const FrameConverter*> found(columns);
  for (const sql::Values& row : rows) {
    if (std::ranges::find(found, nullptr) == found.end()) {
      break;
    }
    for (size_t i = 0; i < columns; ++i) {
      if (!row[i].IsNull()) {
        found[i] = DynamicConverterFor(row[i]);
      }
    }
  }
  // Columns without any value, and all columns of an empty result, become texts.
  std::ranges::replace(found, nullptr, &DynamicText);
  return found;
}

Result<data::FramePtr> FrameDynamic(sql::Rows& rows, int64_t rowLimit, std::span<const Converter> converters) {
  std::vector<sql::Values> kept;
  // The limit is compared before Next, so no row beyond it is read. A negative limit never equals
  // the size and means all rows.
  while (std::ssize(kept) != rowLimit && TRY(rows.Next())) {
    kept.emplace_back(rows.Row().begin(), rows.Row().end());
  }
  const std::vector<sql::Column>& columns = rows.Columns();
  const std::vector<const FrameConverter*> types = FindDataTypes(kept, columns.size());
  FrameBuilder builder(columns);
  for (size_t i = 0; i < columns.size(); ++i) {
    // Only the column's name counts here; type names and regexes are ignored.
    const auto given = std::ranges::find_if(
        converters, [&](const Converter& converter) { return Asks(converter.InputColumnName, columns[i].Name); });
    builder.AddField(given != converters.end() ? given->FrameConverter : *types[i]);
  }
  for (const sql::Values& row : kept) {
    TRY(builder.AddRow(row));
  }
  return builder.Frame();
}

}  // namespace

Result<data::FramePtr> FrameFromRows(sql::Rows& rows, int64_t rowLimit, std::span<const Converter> converters) {
  if (std::ranges::any_of(converters, &Converter::Dynamic)) {
    return FrameDynamic(rows, rowLimit, converters);
  }
  const std::vector<sql::Column>& columns = rows.Columns();
  TRY(CheckNamesAreUnique(columns));
  FrameBuilder builder(columns);
  for (const sql::Column& column : columns) {
    // The first match wins, so the order of the converters matters.
    const auto given =
        std::ranges::find_if(converters, [&](const Converter& converter) { return IsFor(converter, column); });
    builder.AddField(given != converters.end() ? given->FrameConverter : DefaultConverter(column));
  }
  for (int64_t count = 0; TRY(rows.Next()); ++count) {
    // Compared only once a further row has arrived: with a limit of 2, a result of 2 rows gets no
    // notice, while a third row is dropped and brings one. A negative limit is never reached.
    if (count == rowLimit) {
      builder.Frame()->AppendNotices(
          {{.Severity = data::NoticeSeverity::Warning,
            .Text = text::Format("Results have been limited to %v because the SQL row limit was reached", rowLimit)}});
      break;
    }
    TRY(builder.AddRow(rows.Row()));
  }
  return builder.Frame();
}

}  // namespace lumeris::sqlutil
