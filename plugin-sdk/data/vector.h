#pragma once

#include <concepts>
#include <cstdint>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

#include "plugin-sdk/data/cell.h"
#include "plugin-sdk/data/value.h"

namespace lumeris::data {

/// The element of a row. That of a null row is the zero value, and not present.
struct Concrete {
  data::Value Value;
  bool Present = false;
};

/// The cells of one field, for callers that learn their type only at run time. `TypedVector` is behind it.
///
/// A row out of range, a negative count and a value of another type than the cells' throw, and change
/// nothing. A nullable vector also takes the empty value, as null. Any number of tasks may read a vector; one that
/// changes it, or a value that its cells refer to, must have it to itself.
class Vector {
 public:
  Vector(const Vector&) = delete;
  Vector& operator=(const Vector&) = delete;
  virtual ~Vector() = default;

  FieldType Type() const { return type; }
  virtual int64_t Len() const = 0;

  /// The cell. That of a nullable vector refers to the vector's own value.
  virtual Value At(int64_t row) const = 0;
  /// A cell that refers to a new value.
  virtual Value CopyAt(int64_t row) const = 0;
  virtual Concrete ConcreteAt(int64_t row) const = 0;

  /// These three take a cell, and a nullable vector shares its value with the caller.
  virtual void Set(int64_t row, Value cell) = 0;
  virtual void Append(Value cell) = 0;
  virtual void Insert(int64_t row, Value cell) = 0;
  /// Takes a bare element, also in a nullable vector.
  virtual void SetConcrete(int64_t row, Value element) = 0;

  /// Adds rows that are zero, or null.
  virtual void Extend(int64_t count) = 0;
  virtual void Delete(int64_t row) = 0;
  /// Makes room for this many rows in all.
  virtual void Reserve(int64_t rows) = 0;

 protected:
  explicit Vector(FieldType type) : type(type) {}

  static size_t CheckedIndex(int64_t row, size_t length) {
    if (static_cast<size_t>(row) >= length) {
      FailOutOfRange(row, length);
    }
    return static_cast<size_t>(row);
  }

 private:
  [[noreturn]] static void FailOutOfRange(int64_t row, size_t length);

  const FieldType type;
};

namespace detail {

/// As much of std::vector as `TypedVector` needs, for the one element that std::vector packs into bits.
class BoolArray {
 public:
  explicit BoolArray(const std::vector<bool>& values);

  bool* data() const { return items.get(); }
  size_t size() const { return length; }
  void reserve(size_t count);
  void resize(size_t count);
  void push_back(bool value) {
    resize(length + 1);
    items[length - 1] = value;
  }

 private:
  std::unique_ptr<bool[]> items;
  size_t length = 0;
  size_t room = 0;
};

struct NoSupply {};

}  // namespace detail

/// The vector with cells of type C: `TypedVector<double>`, `TypedVector<Optional<Time>>`. Its own methods make no
/// `Value` and are inline. Spans and pointers last until the length changes.
template <Cell C>
class TypedVector final : public Vector {
 public:
  using Element = ElementOf<C>;
  static constexpr bool Nullable = FieldTypeOf<C>.Nullable();

  explicit TypedVector(std::vector<C> values);
  ~TypedVector() override;

  std::span<C> Cells() { return {cells.data(), cells.size()}; }
  std::span<const C> Cells() const { return {cells.data(), cells.size()}; }

  /// The row's own slot.
  C* PointerAt(int64_t row) { return cells.data() + CheckedIndex(row, cells.size()); }
  /// The row's element; null for a null row.
  const Element* Find(int64_t row) const { return ElementIn(cells.data()[CheckedIndex(row, cells.size())]); }

  /// Adds a row with the element.
  void Push(Element element) {
    if constexpr (Nullable) {
      cells.push_back(boxes.Make(std::move(element), cells.capacity() - cells.size()));
    } else {
      cells.push_back(std::move(element));
    }
  }

  /// Like `Push`, but nullable cells share their value with the row before when it is equal. That saves memory where
  /// values come in long runs, as the times of many series do. Floats never share, for 0 equals -0.
  void PushRun(Element element) {
    if constexpr (Nullable && !std::floating_point<Element>) {
      if (!cells.empty() && cells.back() && *cells.back() == element) {
        cells.push_back(C(cells.back()));
        return;
      }
    }
    Push(std::move(element));
  }

  /// Adds a row with the cell. A nullable one goes on sharing its value.
  void PushCell(C cell) { cells.push_back(std::move(cell)); }

  /// Adds a row that is null, or in a plain vector zero.
  void PushNull() { cells.push_back(C()); }

  /// Stores the element. In a nullable vector it is a new value: those who share the old one keep it.
  void Put(int64_t row, Element element) {
    C* cell = PointerAt(row);
    if constexpr (Nullable) {
      *cell = boxes.Make(std::move(element), cells.capacity() - static_cast<size_t>(row));
    } else {
      *cell = std::move(element);
    }
  }

  int64_t Len() const override { return static_cast<int64_t>(cells.size()); }
  Value At(int64_t row) const override;
  Value CopyAt(int64_t row) const override;
  Concrete ConcreteAt(int64_t row) const override;
  void Set(int64_t row, Value cell) override;
  void Append(Value cell) override;
  void Insert(int64_t row, Value cell) override;
  void SetConcrete(int64_t row, Value element) override;
  void Extend(int64_t count) override;
  void Delete(int64_t row) override;
  void Reserve(int64_t rows) override;

 private:
  std::conditional_t<std::is_same_v<C, bool>, detail::BoolArray, std::vector<C>> cells;
  [[no_unique_address]] std::conditional_t<Nullable, detail::BoxSupply<Element>, detail::NoSupply> boxes;
};

}  // namespace lumeris::data
