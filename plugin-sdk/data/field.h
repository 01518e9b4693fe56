#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/errors/result.h"
#include "plugin-sdk/data/labels.h"
#include "plugin-sdk/data/vector.h"

namespace lumeris::data {

struct FieldConfig;

/// A named column of cells of one type. Frames hold their fields by reference and may share them. The rules of `Vector`
/// hold: asking for the wrong type or for a row that is not there throws.
///
/// Where the type is known, use the typed methods, which make no `Value` and touch no count:
///
///   FieldPtr load = NewField<Optional<double>>("load", Labels{{"host", "a"}});
///   load->Push(0.5);
///   load->PushNull();
///   for (const Optional<double>& cell : load->Cells<Optional<double>>()) { sum += cell ? *cell : 0; }
class Field {
 public:
  Field(std::string name, std::optional<data::Labels> labels, std::shared_ptr<Vector> values);
  Field(const Field&) = delete;
  Field& operator=(const Field&) = delete;
  ~Field();

  std::string Name;
  /// An empty set is written by the encodings, an absent one is not.
  std::optional<data::Labels> Labels;
  std::shared_ptr<FieldConfig> Config;

  const data::Labels& LabelsOrEmpty() const;

  /// A field whose name, labels and configuration are its own, and whose cells are this one's: a change to them is seen
  /// in both.
  std::shared_ptr<Field> ShareCells() const;

  Field& SetConfig(FieldConfig config);
  /// The configuration, which is made if there is none.
  FieldConfig& EnsureConfig();

  FieldType Type() const { return vector->Type(); }
  bool Nullable() const { return Type().Nullable(); }
  int64_t Len() const { return vector->Len(); }

  // By the exact type C of the cells.

  template <Cell C>
  TypedVector<C>& As() {
    if (Type() != FieldTypeOf<C>) {
      FailNotOfType(FieldTypeOf<C>);
    }
    return static_cast<TypedVector<C>&>(*vector);
  }
  template <Cell C>
  const TypedVector<C>& As() const {
    return const_cast<Field*>(this)->As<C>();
  }
  template <Cell C>
  std::span<C> Cells() {
    return As<C>().Cells();
  }
  template <Cell C>
  std::span<const C> Cells() const {
    return As<C>().Cells();
  }
  template <Cell C>
  C* PointerAt(int64_t row) {
    return As<C>().PointerAt(row);
  }

  // By the type E of the elements, in a plain field and its nullable twin alike. See `TypedVector`.

  template <Element E>
  const E* Find(int64_t row) const {
    return Nullable() ? As<Optional<E>>().Find(row) : As<E>().Find(row);
  }
  template <Element E>
  void Push(E element) {
    Nullable() ? As<Optional<E>>().Push(std::move(element)) : As<E>().Push(std::move(element));
  }
  template <Element E>
  void Put(int64_t row, E element) {
    Nullable() ? As<Optional<E>>().Put(row, std::move(element)) : As<E>().Put(row, std::move(element));
  }
  void PushNull() { Extend(1); }

  /// Calls `visit` with the `TypedVector`. It is compiled for all 28 types, so keep it small.
  template <class Visitor>
  decltype(auto) Visit(Visitor&& visit) {
    return VisitCellType(Type(), [&]<class C>() -> decltype(auto) { return visit(As<C>()); });
  }
  template <class Visitor>
  decltype(auto) Visit(Visitor&& visit) const {
    return VisitCellType(Type(), [&]<class C>() -> decltype(auto) { return visit(As<C>()); });
  }

  // For any type. See `Vector`.

  Value At(int64_t row) const { return vector->At(row); }
  Value CopyAt(int64_t row) const { return vector->CopyAt(row); }
  Concrete ConcreteAt(int64_t row) const { return vector->ConcreteAt(row); }
  void Set(int64_t row, Value cell) { vector->Set(row, std::move(cell)); }
  void SetConcrete(int64_t row, Value element) { vector->SetConcrete(row, std::move(element)); }
  void Append(Value cell) { vector->Append(std::move(cell)); }
  void Insert(int64_t row, Value cell) { vector->Insert(row, std::move(cell)); }
  void Extend(int64_t count) { vector->Extend(count); }
  void Delete(int64_t row) { vector->Delete(row); }
  void Reserve(int64_t rows) { vector->Reserve(rows); }

  /// A row as a number: a text parsed, a boolean 1 or 0, a time its `EpochMilliseconds`, null NaN. An error for a text
  /// that is no number, and for any row of a JSON field.
  Result<double> FloatAt(int64_t row) const;
  /// Like `FloatAt`, but null is nothing, in a JSON field too.
  Result<std::optional<double>> NullableFloatAt(int64_t row) const;

 private:
  [[noreturn]] void FailNotOfType(FieldType wanted) const;

  const std::shared_ptr<Vector> vector;
};

using FieldPtr = std::shared_ptr<Field>;

/// A field with these cells: `NewField<double>("value", {}, {1, 2})`. Nullable ones stay shared with the caller's.
template <Cell C>
FieldPtr NewField(std::string name, std::optional<Labels> labels = {}, std::vector<C> values = {}) {
  return std::make_shared<Field>(std::move(name), std::move(labels),
                                 std::make_shared<TypedVector<C>>(std::move(values)));
}

/// A field without a name whose rows are zero, or null. Throws for a type that is not valid.
FieldPtr NewFieldFromFieldType(FieldType type, int64_t rows);

}  // namespace lumeris::data
