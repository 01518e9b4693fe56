#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/errors/result.h"
#include "base/records/records.h"
#include "plugin-sdk/data/field.h"

namespace lumeris::data {

struct Frame;
struct FrameMeta;
struct Notice;
struct TimeSeriesSchema;

using FramePtr = std::shared_ptr<Frame>;

/// The answer to one query.
using Frames = std::vector<FramePtr>;

/// A table of fields. Nothing forces them to be of one length: `RowLen` checks it, and the encodings ask it.
///
/// A copy shares the fields and the metadata. Any number of tasks may read a frame; one that changes it, a field or the
/// metadata must have it to itself. A field or row that is not there and a value of the wrong type throw.
struct Frame {
  std::string Name;
  std::vector<FieldPtr> Fields;
  std::string RefID;  ///< Of the query that it answers.
  std::shared_ptr<FrameMeta> Meta;

  Frame& SetMeta(FrameMeta meta);
  /// The metadata, which is made if there is none.
  FrameMeta& EnsureMeta();
  void AppendNotices(const std::vector<Notice>& notices);
  /// Takes one name for each field.
  Result<> SetFieldNames(const std::vector<std::string>& names);

  /// The length of the first field.
  int64_t Rows() const;
  /// The length of all fields, or an error when they differ or one is missing.
  Result<int64_t> RowLen() const;
  /// The indexes of the fields that have one of the types, ascending.
  std::vector<int64_t> TypeIndices(std::initializer_list<FieldType> types) const;

  struct FoundField {
    FieldPtr Field;
    int64_t Index = -1;
  };
  /// The first field of that name; none and -1 when there is none.
  FoundField FieldByName(std::string_view name) const;

  /// See time_series.h.
  data::TimeSeriesSchema TimeSeriesSchema() const;

  Value At(int64_t field, int64_t row) const { return FieldAt(field).At(row); }
  Value CopyAt(int64_t field, int64_t row) const { return FieldAt(field).CopyAt(row); }
  Concrete ConcreteAt(int64_t field, int64_t row) const { return FieldAt(field).ConcreteAt(row); }
  Result<double> FloatAt(int64_t field, int64_t row) const { return FieldAt(field).FloatAt(row); }
  void Set(int64_t field, int64_t row, Value cell) { FieldAt(field).Set(row, std::move(cell)); }
  void SetConcrete(int64_t field, int64_t row, Value element) { FieldAt(field).SetConcrete(row, std::move(element)); }

  /// These take one cell for each field. Fewer touch only the first fields.
  void AppendRow(std::vector<Value> cells);
  void InsertRow(int64_t row, std::vector<Value> cells);
  void SetRow(int64_t row, std::vector<Value> cells);

  void DeleteRow(int64_t row);
  void Extend(int64_t rows);
  std::vector<Value> RowCopy(int64_t row) const;

  /// The names, the reference id, the types and the labels (an empty set for none), without rows, metadata and
  /// configuration.
  FramePtr EmptyCopy() const;

  /// An `EmptyCopy` with copies of the rows for whose cell in `field` the filter says true.
  Result<FramePtr> FilterRowsByField(int64_t field, const std::function<Result<bool>(const Value&)>& filter) const;

  /// A drawing for debug logs. A negative limit is none, and so is 0 for `maxFields`, which must not be 1.
  Result<std::string> StringTable(int64_t maxFields, int64_t maxRows) const;

  /// Frame JSON with both parts; see frame_json.h. `UnmarshalJSON` adds to the fields that the frame has, while
  /// `ReadJSON` replaces the frame, and only when it succeeds.
  Result<std::string> MarshalJSON() const;
  Result<> UnmarshalJSON(std::string_view text);
  Result<> WriteJSON(json::Writer& writer) const;
  Result<> ReadJSON(json::Reader& reader);
  bool IsZero() const { return Fields.empty() && RefID.empty() && !Meta; }

 private:
  Field& FieldAt(int64_t index) const;
};
RECORD(Frame);

FramePtr NewFrame(std::string name, std::vector<FieldPtr> fields = {});

/// One field without a name for each type, with rows that are zero, or null.
FramePtr NewFrameOfFieldTypes(std::string name, int64_t rows, const std::vector<FieldType>& types);

}  // namespace lumeris::data
