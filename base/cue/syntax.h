#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/cue/cue.h"
#include "base/errors/result.h"
#include "base/regex/regex.h"

/// What sources and documents are read into. A JSON document is a CUE expression like any other, only simpler.
namespace lumeris::cue {

struct Decl;

/// Memory that is given back at once with its owner. What lies in it is never destroyed, so it owns nothing itself.
class Arena {
 public:
  template <class T, class... Args>
  T* New(Args&&... args) {
    return new (Array<T>(1)) T{std::forward<Args>(args)...};
  }

  template <class T>
  T* Array(size_t count) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= Alignment);
    const size_t size = (count * sizeof(T) + Alignment - 1) / Alignment * Alignment;
    if (size > left) {
      Grow(size);
    }
    left -= size;
    return static_cast<T*>(static_cast<void*>(std::exchange(free, free + size)));
  }

  template <class T>
  T* Copy(std::span<const T> items) {
    T* copy = Array<T>(items.size());
    std::uninitialized_copy(items.begin(), items.end(), copy);
    return copy;
  }

  std::string_view Copy(std::string_view text) {
    return {Copy(std::span<const char>(text.data(), text.size())), text.size()};
  }

 private:
  static constexpr size_t Alignment = 8;

  void Grow(size_t size);

  std::vector<std::shared_ptr<void>> blocks;
  char* free = nullptr;
  size_t left = 0;
  size_t next = 1024;
};

/// A source or document with all that was read from it.
class Source {
 public:
  enum class Form : uint8_t { Cue, Document };

  Source(std::string_view file, std::string_view text, Form form = Form::Cue);

  /// In CUE a place is an offset. In a document it is the number of a value, counted in the order of the text.
  Position PositionOf(uint32_t place) const;
  /// Where the key of a document's value stands, or a label of CUE.
  Position KeyPositionOf(uint32_t place) const;
  bool IsDocument() const { return form == Form::Document; }

  std::string Text;
  Arena Memory;
  std::deque<regex::Regex> Patterns;

 private:
  struct Offsets {
    size_t Key = 0;
    size_t Value = 0;
  };

  Position PositionAt(size_t offset) const;
  void Locate() const;
  void LocateValues() const;

  std::string file;
  Form form;
  // Only failures need positions, so the text is searched for them at the first one.
  mutable std::once_flag located;
  mutable std::vector<size_t> lines;
  mutable std::vector<Offsets> offsets;
};

enum class LabelKind : uint8_t { Regular, Definition, Hidden, HiddenDefinition, Element };

constexpr bool IsDefinition(LabelKind kind) {
  return kind == LabelKind::Definition || kind == LabelKind::HiddenDefinition;
}
constexpr bool IsHidden(LabelKind kind) {
  return kind == LabelKind::Hidden || kind == LabelKind::HiddenDefinition;
}

struct Label {
  std::string_view Name;  ///< with its "#" or "_"
  uint32_t Index = 0;     ///< of a list's element
  LabelKind Kind = LabelKind::Regular;

  bool operator==(const Label&) const = default;
};

enum class Type : uint8_t {
  // What documents consist of.
  Null,
  Bool,     ///< Flag
  Integer,  ///< Text
  Float,    ///< Text
  String,   ///< Text
  Struct,   ///< Decls
  List,     ///< Items; the last may be an Ellipsis

  Bottom,
  Top,
  Basic,      ///< a predeclared type: Number is its place in `BasicTypes`
  Reference,  ///< Text; Up scopes above, in the slot Flag or, for `NoSlot`, a field
  Selector,   ///< Items: the struct, and a String with the label's kind
  Index,      ///< Items: the list or struct, and the index
  Call,       ///< Op tells the function; Items are its arguments
  Unary,      ///< Op, and one item: a sign
  Binary,     ///< Op, and two items
  And,        ///< two items
  Or,         ///< two items
  Marked,     ///< one item: a default
  Bound,      ///< Op, and one item
  Pattern,    ///< a regular expression as the operand of a Bound or Binary
  Ellipsis,   ///< no item, or what further elements must be
  For,        ///< Items: the source, the rest, and two Strings: the names of key and value
  If,         ///< Items: the condition, and the rest
  Given,      ///< a value that was evaluated elsewhere
};

enum class Op : uint8_t {
  None,
  Add,
  Subtract,
  Multiply,
  Divide,
  Equal,
  Unequal,
  Less,
  LessEqual,
  Greater,
  GreaterEqual,
  Matches,
  Both,
  Either,
  Len,       ///< len(x)
  OneOf,     ///< or(list)
  MinRunes,  ///< strings.MinRunes(n)
};

struct Expr {
  static constexpr uint8_t NoSlot = 0xFF;

  cue::Type Type = Type::Null;
  cue::Op Op = Op::None;
  uint8_t Flag = 0;
  LabelKind Kind = LabelKind::Regular;
  uint32_t Place = 0;
  const cue::Source* Source = nullptr;
  uint32_t Count = 0;
  uint32_t Up = 0;
  union {
    const char* Characters = nullptr;
    Expr* Parts;
    Decl* Fields;
    const regex::Regex* Regex;
    cue::Node* Node;
  };

  std::string_view Text() const { return {Characters, Count}; }
  void SetText(std::string_view text) {
    Characters = text.data();
    Count = static_cast<uint32_t>(text.size());
  }
  std::span<const Expr> Items() const { return {Parts, Count}; }
  std::span<Expr> Items() { return {Parts, Count}; }
  std::span<const Decl> Decls() const;
  std::span<Decl> Decls();

  bool IsScalar() const { return Type <= Type::String; }
};

/// A line of a struct.
struct Decl {
  enum class Form : uint8_t {
    Field,
    Optional,
    Pattern,  ///< `Value` lists what labels must be, and the value. `Name` is what the label is called there, if
              ///< anything.
    Other,    ///< an embedding, a comprehension or an ellipsis, in `Value`
  };

  Form Is = Form::Field;
  LabelKind Kind = LabelKind::Regular;
  bool IsQuoted = false;  ///< References can't name such a label.
  std::string_view Name;
  Expr Value;
};

inline std::span<const Decl> Expr::Decls() const {
  return {Fields, Count};
}
inline std::span<Decl> Expr::Decls() {
  return {Fields, Count};
}

struct BasicType {
  std::string_view Name;
  cue::Kind Kind;
  /// For sized integers.
  bool Bounded = false;
  long double Least = 0;
  long double Greatest = 0;
};
std::span<const BasicType> BasicTypes();

/// The files of one package, and the packages that they import.
struct PackageFile {
  std::unique_ptr<cue::Source> Source;
  Expr Body;                           ///< a Struct
  std::vector<const Parsed*> Imports;  ///< by the slots of the references to them
};

struct Parsed {
  std::vector<PackageFile> Files;
  std::vector<std::shared_ptr<const Parsed>> Packages;
};

/// A number's value, exact as far as 64 bits reach.
long double NumberOf(const Expr& number);
bool SameScalar(const Expr& left, const Expr& right);
/// The kind of a scalar, struct or list as it is written.
Kind KindOf(Type type);

/// An expression as it would be written, without marks; structs of schemas are shortened.
std::string TextOf(const Expr& expr);

}  // namespace lumeris::cue
