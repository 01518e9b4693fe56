/*
 * Recognizes the shape of a time series frame from its field types, and turns long frames into
 * wide ones. `LongToWide` first feeds the rows to a `Layout`, which finds the distinct times and
 * the series of each row and applies the limit on cells. Only then does `WidenField` make the
 * fields, filling gaps through `GetMissing`. `SortWideFrameFields` puts the result in order at the
 * end. The rows must be added from row 0 upwards and completely before any field is widened.
 */
#include "plugin-sdk/data/time_series.h"

#include <algorithm>
#include <array>
#include <tuple>
#include <unordered_map>

#include "base/text/byte_order.h"
#include "base/text/numbers.h"
#include "plugin-sdk/data/frame_meta.h"
#include "plugin-sdk/data/numbers.h"

namespace lumeris::data {
namespace {

// The number as a cell of type C, so a nullable field gets an optional that holds it. Integers
// drop the fraction and stop at the limits: -3.9 becomes -3 in an int16, and 300 becomes 255 in a
// uint8.
template <Cell C>
Result<Value> NumberAs(double number) {
  using E = ElementOf<C>;
  if constexpr (!NumericElement<E>) {
    return errors::New("no numeric value");
  } else if constexpr (std::integral<E>) {
    return Value(C(TruncateClamped<E>(number)));
  } else {
    return Value(C(static_cast<E>(number)));
  }
}

/// A null reads as the zero value, and so joins the series of the empty text or of false.
std::string_view FactorText(const Field& factor, int64_t row) {
  // Factors are boolean or text fields, so what is not boolean here is read as a string. The view
  // may point into the field and holds only while the field is unchanged.
  if (factor.Type().NonNullableType() == types::Bool) {
    const bool* flag = factor.Find<bool>(row);
    return text::FormatBool(flag != nullptr && *flag);
  }
  const auto* text = factor.Find<std::string>(row);
  return text != nullptr ? std::string_view(*text) : std::string_view();
}

/// Where the rows of a long frame go in the wide one.
class Layout {
 public:
  Layout(const Frame& source, const TimeSeriesSchema& schema, int64_t mostCells)
      : source(source), schema(schema), mostCells(mostCells) {
    SeriesOfRows.reserve(source.Rows());
  }

  // Call it for rows 0, 1, 2 and so on without a gap, because `SeriesOfRows` is indexed by the
  // row. After an error the layout is incomplete and must be dropped.
  Result<> AddRow(int64_t row) {
    const Time* time = source.Fields[schema.TimeIndex]->Find<Time>(row);
    if (time == nullptr) {
      return errors::New("can not convert to wide series, input has null time values");
    }
    // The test for row 0 keeps `back()` from being called on an empty list. A time equal to the
    // last one adds nothing, so its rows share one wide row.
    if (row == 0 || *time > Times.back()) {
      Times.push_back(*time);
      FirstRows.push_back(row);
    } else if (*time < Times.back()) {
      return errors::New("long series must be sorted ascending by time to be converted");
    }
    SeriesOfRows.push_back(TRY(SeriesOfRow(row)));
    // Dividing the limit avoids a product that could overflow. The 1 counts the time column: 3
    // times, 3 series and one value field make 3 * (1 + 3) = 12 cells. A limit of 12 gives 12 / 4
    // = 3 and passes, while 11 gives 2 and fails.
    if (std::ssize(Times) > mostCells / static_cast<int64_t>(1 + Series.size() * schema.ValueIndices.size())) {
      return errors::Format("the wide series would have more than %d values", mostCells);
    }
    return {};
  }

  std::vector<Time> Times;
  std::vector<int64_t> FirstRows;  ///< The first row of each time.
  std::vector<Labels> Series;
  std::vector<uint32_t> SeriesOfRows;

 private:
  Result<uint32_t> SeriesOfRow(int64_t row) {
    key.clear();
    for (const int64_t index : schema.FactorIndices) {
      const std::string_view text = FactorText(*source.Fields[index], row);
      // Without the length, the factors "ab", "c" and "a", "bc" would both give the key "abc" and
      // merge two series.
      text::AppendLittleEndian(key, text.size());
      key += text;
    }
    // A new key gets the next index, which is where its labels are then appended. `Series` and the
    // map must therefore grow together.
    const auto [series, isNew] = seriesByKey.try_emplace(key, Series.size());
    if (isNew) {
      Series.push_back(TRY(LabelsOfRow(row)));
    }
    return series->second;
  }

  Result<Labels> LabelsOfRow(int64_t row) const {
    // The pairs are collected before the labels so that the error can show all of them, as in "[[f
    // a] [f a]]" for two factor fields named f.
    std::vector<std::array<std::string_view, 2>> pairs;
    for (const int64_t index : schema.FactorIndices) {
      pairs.push_back({source.Fields[index]->Name, FactorText(*source.Fields[index], row)});
    }
    Labels labels;
    for (const auto& [name, text] : pairs) {
      if (!labels.emplace(name, text).second) {
        return errors::Format("duplicate key '%v' in lables: %v", name, pairs);
      }
    }
    return labels;
  }

  // Held by reference, so the frame and the schema must outlive the layout.
  const Frame& source;
  const TimeSeriesSchema& schema;
  const int64_t mostCells;
  std::unordered_map<std::string, uint32_t> seriesByKey;  // By the factors, each behind its length.
  std::string key;
};

// Appends cells until the field has `end` of them. The fill is worked out once from the last cell
// before the gap, which suits the whole gap because repeating it changes nothing. In an empty
// field the previous row is -1, so there is no earlier value.
void FillRows(Field& field, int64_t end, const std::optional<FillMissing>& fill) {
  const int64_t first = field.Len();
  if (const Result<Value> missing = GetMissing(fill, field, first - 1)) {
    for (int64_t row = first; row < end; ++row) {
      field.Append(*missing);
    }
  } else {
    // Reached when filling is off, or when a fixed value meets a field that is not numeric.
    field.Extend(end - first);
  }
}

/// Adds a cell to a field of its type or of the nullable twin, after the gap that may lie before that row.
template <Cell C>
void AddCell(Field& field, int64_t row, const C& cell, const std::optional<FillMissing>& fill) {
  // Wide rows are visited in ascending order, so a longer field ends with exactly this row.
  // Deleting that cell and adding the new one lets the last of several points win.
  if (field.Len() > row) {  // The same time again.
    field.Delete(row);
  } else if (field.Len() < row) {
    FillRows(field, row, fill);
  }
  if (field.Type() == FieldTypeOf<C>) {
    field.As<C>().PushCell(cell);
  } else {
    // Only a plain cell gets here, because the nullable type of a nullable field is that same
    // type. It holds an element, so the pointer can be followed.
    field.Push(*ElementIn(cell));
  }
}

/// The field of each series for one value field of the long frame.
std::vector<FieldPtr> WidenField(const Field& values, const Layout& layout, const std::optional<FillMissing>& fill) {
  // A gap before the first point has no previous value and needs a null, so this mode asks for
  // nullable fields as well. A fixed value fits the type as it is.
  const bool needsNulls = fill && fill->Mode != FillMode::Value;
  const FieldType type = needsNulls ? values.Type().NullableType() : values.Type();
  const int64_t rows = std::ssize(layout.Times);
  std::vector<FieldPtr> fields;
  for (const Labels& labels : layout.Series) {
    Field& field = *fields.emplace_back(NewFieldFromFieldType(type, 0));
    field.Name = values.Name;
    field.Labels = labels;
    field.Reserve(rows);
  }
  VisitCellType(values.Type(), [&]<class C>() {
    const std::span<const C> cells = values.Cells<C>();
    // Times 1, 2, 2, 2, 3, 4 have the first rows 0, 1, 4, 5, so wide row 1 takes the long rows 1
    // to 3. The last wide row runs to the end of the cells.
    for (int64_t wideRow = 0; wideRow < rows; ++wideRow) {
      const int64_t end = wideRow + 1 < rows ? layout.FirstRows[wideRow + 1] : std::ssize(cells);
      for (int64_t row = layout.FirstRows[wideRow]; row < end; ++row) {
        AddCell(*fields[layout.SeriesOfRows[row]], wideRow, cells[row], fill);
      }
    }
  });
  // `AddCell` closes a gap only when a later point arrives, so a series that ends early is still
  // short here.
  for (const FieldPtr& field : fields) {
    if (field->Len() < rows) {
      FillRows(*field, rows, fill);
    }
  }
  return fields;
}

/// A field with what orders it, which is made once and not for each comparison.
struct RankedField {
  // Without keys, the text of all labels is the one entry, otherwise there is one for each key in
  // the order given. The parameter has been moved from, so the body reads the member.
  RankedField(FieldPtr field, const std::vector<std::string>& keys) : Field(std::move(field)) {
    if (Field->Labels && keys.empty()) {
      LabelTexts.push_back(Field->Labels->String());
    } else if (Field->Labels) {
      for (const std::string& key : keys) {
        LabelTexts.emplace_back(Field->Labels->Get(key));
      }
    }
  }

  bool operator<(const RankedField& other) const {
    return std::tie(Field->Name, LabelTexts) < std::tie(other.Field->Name, other.LabelTexts);
  }

  FieldPtr Field;
  std::vector<std::string> LabelTexts;  ///< None for a field without labels, which thus comes first.
};

}  // namespace

std::string_view String(TimeSeriesType type) {
  return type == TimeSeriesType::Long ? "long" : type == TimeSeriesType::Wide ? "wide" : "not";
}

// The shape stays `Not` when there are no value fields, though the time and the factors found are
// still reported. Further time fields count as values.
TimeSeriesSchema Frame::TimeSeriesSchema() const {
  const std::vector<int64_t> timeIndices = TypeIndices({types::Time, types::NullableTime});
  if (timeIndices.empty()) {
    return {};
  }
  // Qualified because inside this method the plain name means the method itself.
  data::TimeSeriesSchema schema;
  schema.TimeIndex = timeIndices.front();
  schema.TimeIsNullable = Fields[schema.TimeIndex]->Nullable();
  schema.FactorIndices = TypeIndices({types::String, types::NullableString, types::Bool, types::NullableBool});
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    // The binary search needs the factor indices in ascending order.
    if (i != schema.TimeIndex && !std::ranges::binary_search(schema.FactorIndices, i)) {
      schema.ValueIndices.push_back(i);
    }
  }
  if (!schema.ValueIndices.empty()) {
    schema.Type = schema.FactorIndices.empty() ? TimeSeriesType::Wide : TimeSeriesType::Long;
  }
  return schema;
}

Result<Value> GetMissing(const std::optional<FillMissing>& fill, const Field& field, int64_t previousRow) {
  static constexpr errors::Named ErrDisabled{"fill missing is disabled"};
  if (!fill) {
    return ErrDisabled;
  }
  if (fill->Mode == FillMode::Value) {
    return VisitCellType(field.Type(), [&]<class C>() { return NumberAs<C>(fill->Value); });
  }
  // Previous without an earlier row, null, and a mode outside the enum all end in the empty value.
  // `previousRow` must be a row that the field has, or negative.
  return fill->Mode == FillMode::Previous && previousRow >= 0 ? field.At(previousRow) : Value();
}

Result<FramePtr> LongToWide(const Frame& longFrame, const std::optional<FillMissing>& fill, int64_t mostCells) {
  const TimeSeriesSchema schema = longFrame.TimeSeriesSchema();
  if (schema.Type != TimeSeriesType::Long) {
    return errors::Format("can not convert to wide series, expected long format series input but got %s series",
                          schema.Type);
  }
  // Fails when fields differ in length, so the row numbers used from here on are valid in each
  // field.
  const int64_t rows = TRY(longFrame.RowLen());
  if (rows == 0) {
    return errors::New("can not convert to wide series, input fields have no rows");
  }

  Layout layout(longFrame, schema, mostCells);
  for (int64_t row = 0; row < rows; ++row) {
    TRY(layout.AddRow(row));
  }
  std::vector<std::vector<FieldPtr>> columns;
  for (const int64_t index : schema.ValueIndices) {
    columns.push_back(WidenField(*longFrame.Fields[index], layout, fill));
  }
  // Moves the times out of the layout, so it has to follow `WidenField`, which reads them. The new
  // time field is not nullable, as null times were refused.
  const FramePtr wide =
      NewFrame(longFrame.Name, {NewField<Time>(longFrame.Fields[schema.TimeIndex]->Name, {}, std::move(layout.Times))});
  for (size_t series = 0; series < layout.Series.size(); ++series) {
    for (const std::vector<FieldPtr>& column : columns) {
      wide->Fields.push_back(column[series]);
    }
  }
  std::vector<std::string> factorNames;
  for (const int64_t index : schema.FactorIndices) {
    factorNames.push_back(longFrame.Fields[index]->Name);
  }
  TRY(SortWideFrameFields(*wide, factorNames));
  // Comes last because it also changes the metadata of the long frame, which a failure above thus
  // leaves alone.
  wide->Meta = longFrame.Meta;
  wide->EnsureMeta().Type = FrameTypeTimeSeriesWide;
  return wide;
}

Result<> SortWideFrameFields(Frame& frame, const std::vector<std::string>& keys) {
  const TimeSeriesSchema schema = frame.TimeSeriesSchema();
  if (schema.Type != TimeSeriesType::Wide) {
    return errors::New("field sorting for a wide time series frame called on a series that is not a wide frame");
  }
  if (const auto missing = std::ranges::find(frame.Fields, nullptr); missing != frame.Fields.end()) {
    return errors::Format("frame's field at index %v is nil", missing - frame.Fields.begin());
  }

  // The last field takes the place of the time, which shows in the order of fields that rank equal.
  std::swap(frame.Fields[schema.TimeIndex], frame.Fields.back());
  std::vector<RankedField> ranked;
  // Stops before the last field, which is the time after the swap.
  for (size_t i = 0; i + 1 < frame.Fields.size(); ++i) {
    ranked.emplace_back(frame.Fields[i], keys);
  }
  std::stable_sort(ranked.begin(), ranked.end());

  // Overwrites a field that `ranked` still holds, so nothing is lost. The time leaves the last
  // place, which the loop then fills.
  frame.Fields.front() = frame.Fields.back();
  for (size_t i = 0; i < ranked.size(); ++i) {
    frame.Fields[i + 1] = std::move(ranked[i].Field);
  }
  return {};
}

}  // namespace lumeris::data
