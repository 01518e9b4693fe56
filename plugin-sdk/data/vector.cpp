#include "plugin-sdk/data/vector.h"

#include <algorithm>

namespace lumeris::data {
namespace {

/// Moves out what the value holds, which must be a T.
template <class T>
T Take(Value& value) {
  if (T* held = value.As<T>()) {
    return std::move(*held);
  }
  if (!FieldTypeOf<T>.Nullable() || !value.IsEmpty()) {
    errors::Fail("type mismatch: got %s where %s is needed", value.TypeName(), FieldTypeOf<T>.ItemTypeString());
  }
  return T();
}

}  // namespace

void Vector::FailOutOfRange(int64_t row, size_t length) {
  errors::Fail("index out of range: row %d of %d", row, length);
}

namespace detail {

BoolArray::BoolArray(const std::vector<bool>& values) {
  resize(values.size());
  std::ranges::copy(values, data());
}

void BoolArray::reserve(size_t count) {
  if (count > room) {
    auto larger = std::make_unique_for_overwrite<bool[]>(count);
    std::copy_n(data(), length, larger.get());
    items = std::move(larger);
    room = count;
  }
}

void BoolArray::resize(size_t count) {
  if (count > room) {
    reserve(std::max(count, 2 * room));
  }
  if (count > length) {
    std::fill(data() + length, data() + count, false);
  }
  length = count;
}

}  // namespace detail

template <Cell C>
TypedVector<C>::TypedVector(std::vector<C> values) : Vector(FieldTypeOf<C>), cells(std::move(values)) {}

template <Cell C>
TypedVector<C>::~TypedVector() = default;

template <Cell C>
Value TypedVector<C>::At(int64_t row) const {
  return cells.data()[CheckedIndex(row, cells.size())];
}

template <Cell C>
Value TypedVector<C>::CopyAt(int64_t row) const {
  const Element* element = Find(row);
  return element != nullptr ? C(*element) : C();
}

template <Cell C>
Concrete TypedVector<C>::ConcreteAt(int64_t row) const {
  const Element* element = Find(row);
  return {element != nullptr ? *element : Element(), element != nullptr};
}

template <Cell C>
void TypedVector<C>::Set(int64_t row, Value cell) {
  C taken = Take<C>(cell);
  *PointerAt(row) = std::move(taken);
}

template <Cell C>
void TypedVector<C>::Append(Value cell) {
  cells.push_back(Take<C>(cell));
}

template <Cell C>
void TypedVector<C>::Insert(int64_t row, Value cell) {
  if (row > Len()) {
    errors::Fail("Invalid index; vector length should be greater or equal to that index");
  }
  const size_t index = CheckedIndex(row, cells.size() + 1);
  C taken = Take<C>(cell);
  PushNull();
  C* const end = cells.data() + cells.size();
  std::move_backward(cells.data() + index, end - 1, end);
  cells.data()[index] = std::move(taken);
}

template <Cell C>
void TypedVector<C>::SetConcrete(int64_t row, Value element) {
  Put(row, Take<Element>(element));
}

template <Cell C>
void TypedVector<C>::Extend(int64_t count) {
  if (count < 0) {
    errors::Fail("negative count: %d rows", count);
  }
  cells.resize(cells.size() + static_cast<size_t>(count));
}

template <Cell C>
void TypedVector<C>::Delete(int64_t row) {
  C* const deleted = PointerAt(row);
  std::move(deleted + 1, cells.data() + cells.size(), deleted);
  cells.resize(cells.size() - 1);
}

template <Cell C>
void TypedVector<C>::Reserve(int64_t rows) {
  cells.reserve(static_cast<size_t>(std::max<int64_t>(rows, 0)));
}

#define TWINS(E)                 \
  template class TypedVector<E>; \
  template class TypedVector<Optional<E>>

TWINS(int8_t);
TWINS(int16_t);
TWINS(int32_t);
TWINS(int64_t);
TWINS(uint8_t);
TWINS(uint16_t);
TWINS(uint32_t);
TWINS(uint64_t);
TWINS(float);
TWINS(double);
TWINS(std::string);
TWINS(bool);
TWINS(Time);
TWINS(RawMessage);

}  // namespace lumeris::data
