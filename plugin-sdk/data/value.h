#pragma once

#include <cstddef>
#include <new>
#include <string>
#include <string_view>

#include "base/text/bytes.h"
#include "plugin-sdk/data/cell.h"

namespace lumeris::data {

/// A cell together with its exact type, or nothing at all: what the operations on rows take and give where the type is
/// known only at run time. It also holds `Bytes`, which converters take and no field does.
///
/// Nothing converts: `Value(1)` is an int32, and neither an int64 field nor a nullable int32 field accepts it.
class Value {
 public:
  Value() = default;
  Value(std::nullptr_t) {}
  template <class T>
    requires Cell<T> || std::same_as<T, Bytes>
  Value(T value) : tag(TagOf<T>) {
    static_assert(sizeof(T) <= sizeof(storage));
    new (storage) T(std::move(value));
  }
  Value(std::string_view text) : Value(std::string(text)) {}
  Value(const char* text) : Value(std::string(text)) {}

  Value(const Value& other);
  Value(Value&& other) noexcept;
  Value& operator=(Value other) noexcept;
  ~Value();

  /// Whether it holds nothing, not even a null.
  bool IsEmpty() const { return tag == 0; }
  /// Whether it is empty or a null `Optional`.
  bool IsNull() const;

  /// The type of the fields that hold such cells; no type when it is empty or holds bytes.
  FieldType Type() const { return tag == BytesTag ? FieldType() : FieldType(tag); }

  /// What it holds if that is exactly a T, else null.
  template <class T>
    requires Cell<T> || std::same_as<T, Bytes>
  const T* As() const {
    return tag == TagOf<T> ? std::launder(reinterpret_cast<const T*>(storage)) : nullptr;
  }
  template <class T>
  T* As() {
    return const_cast<T*>(std::as_const(*this).As<T>());
  }

  /// For messages: "int64", "*string", "[]uint8", "<nil>".
  std::string_view TypeName() const;
  /// The element as "%v" prints it; "<nil>" when there is none.
  std::string String() const;

  /// Of one type and equal.
  friend bool operator==(const Value& left, const Value& right);

 private:
  static constexpr int BytesTag = -1;
  template <class T>
  static constexpr int TagOf = std::same_as<T, Bytes> ? BytesTag : FieldTypeOf<T>.Number();

  template <class Visitor>
  void VisitHeldType(Visitor&& visit) const;

  alignas(std::string) std::byte storage[sizeof(std::string)];
  int tag = 0;
};

/// The plain type of a plain element; no type for anything else, an `Optional` included.
inline FieldType FieldTypeFor(const Value& value) {
  return value.Type().Nullable() ? FieldType() : value.Type();
}

}  // namespace lumeris::data
