#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <typeinfo>

#include "base/errors/result.h"
#include "base/records/fwd.h"

namespace lumeris::json {
class Reader;
class Writer;
}  // namespace lumeris::json
namespace lumeris::sql {
class Value;
}
namespace lumeris::yaml {
class Node;
class Writer;
}  // namespace lumeris::yaml

namespace lumeris::records {

enum class Kind : uint8_t {
  Bool,
  Int8,
  Int16,
  Int32,
  Int64,
  Uint8,
  Uint16,
  Uint32,
  Uint64,
  Float32,
  Float64,
  Text,      ///< std::string
  Bytes,     ///< lumeris::Bytes; the operations of a list work on it too
  Time,      ///< lumeris::Time
  Array,     ///< std::array
  List,      ///< std::vector
  Map,       ///< std::map or std::unordered_map
  Optional,  ///< std::optional or std::shared_ptr
  Record,
  Opaque,  ///< Known only through its hooks.
};

constexpr bool IsSigned(Kind kind) {
  return kind >= Kind::Int8 && kind <= Kind::Int64;
}

constexpr bool IsUnsigned(Kind kind) {
  return kind >= Kind::Uint8 && kind <= Kind::Uint64;
}

constexpr bool IsFloat(Kind kind) {
  return kind == Kind::Float32 || kind == Kind::Float64;
}

/// What each reader of the table is told about a field. An empty tag means that reader's default, "-" that it skips
/// the field.
struct Tags {
  std::string_view json;     ///< "key", "key,omitempty"
  std::string_view yaml;     ///< "key", "key,omitempty", "key,flow", ",inline"
  std::string_view orm;      ///< The ORM's tag language: "pk autoincr 'id'"
  std::string_view db;       ///< The column for plain SQL sessions.
  std::string_view binding;  ///< "Required"
  std::string_view target;   ///< The name of a quota.
  std::string_view tvp;      ///< Whether it is a column of a table that goes to SQL Server; `json` decides without it.
  int protobuf = 0;          ///< The field's number in the binary encoding of base/protobuf/records.h.
  bool emptyAsNull = false;  ///< JSON has null for an empty list or map, not [] or {}.
  bool machineInt = false;   ///< An int64_t that is stored in the database's plain integer column, not the wide one.
};

struct Field {
  std::string_view name;
  const Type& (*type)() = nullptr;
  Tags tags;
  uint32_t offset = 0;
  void* (*toBase)(void* record) = nullptr;

  /// Whether it is a base class.
  constexpr bool IsEmbedded() const { return toBase != nullptr; }

  void* In(void* record) const { return IsEmbedded() ? toBase(record) : static_cast<char*>(record) + offset; }
  const void* In(const void* record) const { return In(const_cast<void*>(record)); }
};

/// The optional operations of a type, found by the names of its public methods; null where it has none. A derived
/// record has those of its base.
struct Hooks {
  std::string (*String)(const void*) = nullptr;
  bool (*IsZero)(const void*) = nullptr;
  bool (*Equal)(const void*, const void*) = nullptr;  ///< The `==` of an opaque type.
  Result<> (*Validate)(void*) = nullptr;
  Result<> (*WriteJSON)(const void*, json::Writer&) = nullptr;
  Result<> (*ReadJSON)(void*, json::Reader&) = nullptr;
  Result<> (*WriteYAML)(const void*, yaml::Writer&) = nullptr;
  Result<> (*ReadYAML)(void*, const yaml::Node&) = nullptr;
  std::string (*TableName)(const void*) = nullptr;
  Result<std::optional<std::string>> (*ToDB)(const void*) = nullptr;  ///< Nothing is NULL.
  Result<> (*FromDB)(void*, std::string_view) = nullptr;
  Result<> (*Scan)(void*, const sql::Value&) = nullptr;
  Result<> (*ToValue)(const void*, sql::Value&) = nullptr;
};

/// A table that one reader keeps about a record, such as the methods that templates may call. The table's class has
/// `template <class T> static const void* For()`, which returns its constant instance for the record T.
struct Facet {
  const std::type_info* id;
  const void* (*table)();
};

/// The description of a type. There is one for each type, so addresses can be compared.
struct Type {
  using EntryVisitor = void (*)(void* state, const void* key, const void* element);

  Kind kind;
  std::string_view name;  ///< Without namespace; empty for lists, maps and optionals.
  uint32_t size;
  bool declared = false;  ///< A type of its own over a plain one: an enumeration, a duration, a DESCRIBE_AS.
  Hooks hooks;

  void* (*create)() = nullptr;
  void (*destroy)(void*) = nullptr;
  void (*reset)(void*) = nullptr;  ///< Makes it as a new one: empties a list or map, removes an optional's value.
  void (*copy)(void* to, const void* from) = nullptr;

  // Lists, arrays, maps and optionals. An optional is a list of at most one element.
  const Type& (*element)() = nullptr;
  size_t (*length)(const void*) = nullptr;
  void* (*at)(const void*, size_t index) = nullptr;  ///< Not for maps.
  void* (*append)(void*) = nullptr;                  ///< A new element; not for arrays and maps.

  // Maps.
  const Type& (*key)() = nullptr;
  void* (*insert)(void*, const void* key) = nullptr;  ///< The element under the key, made if missing.
  const void* (*find)(const void*, const void* key) = nullptr;
  void (*each)(const void*, void* state, EntryVisitor visit) = nullptr;  ///< In the map's own order.

  // Records.
  std::span<const Field> fields;
  std::span<const Facet> facets;

  template <class Table>
  const Table* FindFacet() const {
    for (const Facet& facet : facets) {
      if (*facet.id == typeid(Table)) {
        return static_cast<const Table*>(facet.table());
      }
    }
    return nullptr;
  }
};

/// A type's name for messages: "User", "[]string", "map[string]int64", "*bool".
std::string TypeName(const Type& type);

constexpr std::string_view Unqualified(std::string_view name) {
  return name.substr(name.rfind(':') + 1);
}

}  // namespace lumeris::records
