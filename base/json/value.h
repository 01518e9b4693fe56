#pragma once

#include <concepts>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/records/records.h"

namespace lumeris::json {

enum class Kind : uint8_t { Null, Bool, Number, String, Array, Object };

/// "null", "boolean", "number", "string", "array" or "object", for messages.
std::string_view KindName(Kind kind);

class Member;
class Reader;
class Writer;

/// Any JSON value: the dynamic document.
///
/// Arrays and objects are shared. A copy of a value refers to the same elements, so an edit through
/// one holder is seen by all; `DeepCopy` makes an independent tree. Never put a container inside
/// itself. Any number of threads may read and copy a tree; an edit must be the only access.
///
/// A number that was read from JSON keeps its text and is written back unchanged; one that the
/// program stored stays an integer or a double. Members are kept in ascending byte order of their
/// keys. Look-ups never fail and edits of a value of the wrong kind do nothing.
///
/// Views, spans and references into a value last until it, or the container they lie in, is edited
/// or destroyed.
class Value {
 public:
  constexpr Value() = default;
  constexpr Value(std::nullptr_t) {}
  template <std::same_as<bool> Bool>
  Value(Bool value) : tag(value ? Tag::True : Tag::False) {}
  template <std::signed_integral Integer>
  Value(Integer value) : Value(Tag::Int, int64_t{value}) {}
  template <std::unsigned_integral Integer>
    requires(!std::same_as<Integer, bool>)
  Value(Integer value) : Value(Tag::Uint, uint64_t{value}) {}
  Value(double value) : Value(Tag::Double, value) {}
  Value(std::string_view text) { StoreText(Tag::ShortString, Tag::LongString, text); }
  Value(const std::string& text) : Value(std::string_view(text)) {}
  Value(const char* text) : Value(std::string_view(text)) {}

  /// An array of the converted elements.
  template <std::convertible_to<Value> Element>
  Value(const std::vector<Element>& elements) : Value(Array()) {
    for (const Element& element : elements) {
      Append(element);
    }
  }

  /// A number with the given text, which must be a JSON number.
  static Value Number(std::string_view literal);
  static Value Array(std::initializer_list<Value> items = {});
  static Value Object(std::initializer_list<std::pair<std::string_view, Value>> members = {});

  /// An object of the converted entries of a map with text keys.
  template <class Map>
  static Value ObjectOf(const Map& entries) {
    Value object = Object();
    for (const auto& [key, value] : entries) {
      object.Set(key, value);
    }
    return object;
  }

  /// Containers made at once by moving out of the span. Of equal keys the last one counts.
  static Value TakeItems(std::span<Value> items);
  static Value TakeMembers(std::span<Member> members);

  Value(const Value& other) noexcept {
    CopyBits(other);
    if (IsCounted()) {
      Retain();
    }
  }
  Value(Value&& other) noexcept {
    CopyBits(other);
    other.tag = Tag::Null;
  }
  Value& operator=(Value other) noexcept {
    Value previous(std::move(*this));
    CopyBits(other);
    other.tag = Tag::Null;
    return *this;
  }
  constexpr ~Value() {
    if (IsCounted()) {
      Release();
    }
  }

  Kind GetKind() const;
  bool IsNull() const { return tag == Tag::Null; }
  bool IsBool() const { return tag == Tag::False || tag == Tag::True; }
  bool IsNumber() const { return GetKind() == Kind::Number; }
  bool IsString() const { return tag == Tag::ShortString || tag == Tag::LongString; }
  bool IsArray() const { return tag == Tag::Array; }
  bool IsObject() const { return tag == Tag::Object; }
  /// Whether this is a number held as the text it was read from.
  bool IsLiteralNumber() const { return tag == Tag::ShortNumber || tag == Tag::LongNumber; }
  /// Whether this is a number held as a double.
  bool IsDouble() const { return tag == Tag::Double; }

  std::optional<bool> AsBool() const;
  std::optional<std::string_view> AsString() const&;
  std::optional<std::string_view> AsString() const&& = delete;
  /// Nothing for other kinds and for numbers out of range. A literal must be written as an integer
  /// (2.0 and 1e3 are not); a double is truncated toward zero.
  std::optional<int64_t> AsInt64() const;
  std::optional<uint64_t> AsUint64() const;
  std::optional<double> AsDouble() const;
  /// A number as it would be written; empty for other kinds.
  std::string NumberText() const;

  /// The number of items or members; 0 for other kinds.
  size_t Size() const;
  /// The items of an array and the members of an object; empty for other kinds.
  std::span<const Value> Items() const;
  std::span<const Member> Members() const;

  /// The member, or nullptr.
  const Value* Find(std::string_view key) const;
  /// The member or item, or null.
  const Value& operator[](std::string_view key) const;
  const Value& At(size_t index) const;
  /// The member as a value of its own, through which a nested container can be edited.
  Value Get(std::string_view key) const { return (*this)[key]; }

  void Set(std::string_view key, Value value);
  void Erase(std::string_view key);
  void Append(Value item);
  /// Replaces an existing item.
  void SetAt(size_t index, Value item);
  void EraseAt(size_t index);

  Value DeepCopy() const;

  /// The printed form, which is not JSON: a string as it is, "[a b]", "map[k:v]", "<nil>".
  std::string String() const;

  bool IsZero() const { return IsNull(); }
  Result<> WriteJSON(Writer& writer) const;
  Result<> ReadJSON(Reader& reader);

  /// Equal by kind and content; numbers by value, so 1 equals 1.0.
  friend bool operator==(const Value& left, const Value& right);

 private:
  friend class Member;
  friend class Writer;

  // From LongNumber on, the payload is a pointer to a counted block.
  enum class Tag : uint8_t {
    Null,
    False,
    True,
    Int,
    Uint,
    Double,
    ShortNumber,
    ShortString,
    LongNumber,
    LongString,
    Array,
    Object,
  };
  static constexpr size_t ShortCapacity = 14;

  template <class Payload>
  Value(Tag tag, Payload value) : tag(tag) {
    std::memcpy(payload, &value, sizeof(uint64_t));
  }
  template <class Payload>
  Payload Load() const {
    Payload value;
    std::memcpy(&value, payload, sizeof(uint64_t));
    return value;
  }

  constexpr bool IsCounted() const { return tag >= Tag::LongNumber; }
  void CopyBits(const Value& other) {
    std::memcpy(static_cast<void*>(this), static_cast<const void*>(&other), sizeof(Value));
  }
  void Retain() const;
  void Release();

  void StoreText(Tag shortTag, Tag longTag, std::string_view text);
  std::string_view Text() const { return IsCounted() ? LongText() : std::string_view(payload, shortLength); }
  std::string_view LongText() const;

  alignas(8) char payload[ShortCapacity] = {};
  uint8_t shortLength = 0;
  Tag tag = Tag::Null;
};
RECORD(Value);

/// A key and a value of an object.
class Member {
 public:
  Member(std::string_view key, Value value) : key(key), value(std::move(value)) {}

  std::string_view Key() const { return key.Text(); }
  const Value& GetValue() const { return value; }

 private:
  friend class Reader;
  friend class Value;

  Value key;
  Value value;
};

/// JSON text that passes through a record unread: it is kept byte for byte when read, and written
/// with only its white space and escaping adapted. Empty text is written as null.
struct Raw {
  std::string Text;

  bool IsZero() const { return Text.empty(); }
  Result<> WriteJSON(Writer& writer) const;
  Result<> ReadJSON(Reader& reader);

  friend bool operator==(const Raw&, const Raw&) = default;
};
RECORD(Raw);

}  // namespace lumeris::json
