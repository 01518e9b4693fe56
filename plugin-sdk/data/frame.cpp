/*
 * Builds frames and carries out row operations on their columns. A frame stores no rows itself: an
 * operation on a row goes from field to field through `FieldAt`, which throws for an index without
 * a field. Fields change one after the other, so when one throws, those before it have already
 * changed. `FilterRowsByField` joins the parts: it checks the lengths, makes an empty copy and
 * appends copies of the chosen rows.
 */
#include "plugin-sdk/data/frame.h"

#include <algorithm>

#include "plugin-sdk/data/frame_meta.h"

namespace lumeris::data {

FramePtr NewFrame(std::string name, std::vector<FieldPtr> fields) {
  return std::make_shared<Frame>(Frame{.Name = std::move(name), .Fields = std::move(fields)});
}

FramePtr NewFrameOfFieldTypes(std::string name, int64_t rows, const std::vector<FieldType>& types) {
  FramePtr frame = NewFrame(std::move(name));
  for (const FieldType type : types) {
    frame->Fields.push_back(NewFieldFromFieldType(type, rows));
  }
  return frame;
}

Field& Frame::FieldAt(int64_t index) const {
  if (index < 0 || index >= std::ssize(Fields) || !Fields[index]) {
    errors::Fail("index out of range: no field %d among %d", index, Fields.size());
  }
  return *Fields[index];
}

Frame& Frame::SetMeta(FrameMeta meta) {
  // Makes a new object instead of assigning to the old one, so copies of the frame that share the
  // old metadata keep it. Changes through `EnsureMeta` do reach such copies when there was
  // metadata already.
  Meta = std::make_shared<FrameMeta>(std::move(meta));
  return *this;
}

FrameMeta& Frame::EnsureMeta() {
  return Meta ? *Meta : *SetMeta({}).Meta;
}

void Frame::AppendNotices(const std::vector<Notice>& notices) {
  std::vector<Notice>& all = EnsureMeta().Notices;
  all.insert(all.end(), notices.begin(), notices.end());
}

Result<> Frame::SetFieldNames(const std::vector<std::string>& names) {
  // Checked before the first name is set, so a wrong count changes nothing.
  if (names.size() != Fields.size()) {
    return errors::Format("can not set field names, number of names %v does not match frame field length %v",
                          names.size(), Fields.size());
  }
  for (int64_t i = 0; i < std::ssize(names); ++i) {
    FieldAt(i).Name = names[i];
  }
  return {};
}

int64_t Frame::Rows() const {
  return Fields.empty() ? 0 : FieldAt(0).Len();
}

Result<int64_t> Frame::RowLen() const {
  for (size_t i = 0; i < Fields.size(); ++i) {
    // Field 0 passes this check before `Rows()` is called, which would throw if that field were
    // missing.
    if (!Fields[i]) {
      return errors::Format("frame's field at index %v is nil", i);
    }
    if (Fields[i]->Len() != Rows()) {
      return errors::Format("frame has different field lengths, field 0 is len %v but field %v is len %v", Rows(), i,
                            Fields[i]->Len());
    }
  }
  return Rows();
}

std::vector<int64_t> Frame::TypeIndices(std::initializer_list<FieldType> types) const {
  std::vector<int64_t> indices;
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    if (Fields[i] && std::ranges::find(types, Fields[i]->Type()) != types.end()) {
      indices.push_back(i);
    }
  }
  return indices;
}

Frame::FoundField Frame::FieldByName(std::string_view name) const {
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    if (Fields[i] && Fields[i]->Name == name) {
      return {Fields[i], i};
    }
  }
  return {};
}

// With fewer cells than fields, the fields left out do not grow, and `RowLen` reports the
// difference. Surplus cells throw in `FieldAt`, after the fields that exist have taken theirs.
void Frame::AppendRow(std::vector<Value> cells) {
  for (int64_t i = 0; i < std::ssize(cells); ++i) {
    FieldAt(i).Append(std::move(cells[i]));
  }
}

void Frame::InsertRow(int64_t row, std::vector<Value> cells) {
  for (int64_t i = 0; i < std::ssize(cells); ++i) {
    FieldAt(i).Insert(row, std::move(cells[i]));
  }
}

void Frame::SetRow(int64_t row, std::vector<Value> cells) {
  for (int64_t i = 0; i < std::ssize(cells); ++i) {
    FieldAt(i).Set(row, std::move(cells[i]));
  }
}

void Frame::DeleteRow(int64_t row) {
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    FieldAt(i).Delete(row);
  }
}

void Frame::Extend(int64_t rows) {
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    FieldAt(i).Extend(rows);
  }
}

std::vector<Value> Frame::RowCopy(int64_t row) const {
  std::vector<Value> cells;
  cells.reserve(Fields.size());
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    cells.push_back(CopyAt(i, row));
  }
  return cells;
}

FramePtr Frame::EmptyCopy() const {
  FramePtr copy = NewFrame(Name);
  copy->RefID = RefID;
  for (int64_t i = 0; i < std::ssize(Fields); ++i) {
    const Field& source = FieldAt(i);
    // A new field, not `ShareCells`, since rows appended to the copy would otherwise turn up in
    // the source.
    Field& field = *copy->Fields.emplace_back(NewFieldFromFieldType(source.Type(), 0));
    field.Name = source.Name;
    field.Labels = source.LabelsOrEmpty();
  }
  return copy;
}

Result<FramePtr> Frame::FilterRowsByField(int64_t field,
                                          const std::function<Result<bool>(const Value&)>& filter) const {
  // Fields of different lengths end here with an error result; reading a row that one of them
  // lacks would throw.
  const int64_t rows = TRY(RowLen());
  FramePtr filtered = EmptyCopy();
  for (int64_t row = 0; row < rows; ++row) {
    // The filter sees the cell itself, while the kept row is made of copies. An error from the
    // filter drops the rows gathered so far. Without rows, `field` is not looked up at all, so a
    // wrong index goes unnoticed.
    if (TRY(filter(At(field, row)))) {
      filtered->AppendRow(RowCopy(row));
    }
  }
  return filtered;
}

}  // namespace lumeris::data
