#pragma once

// Record descriptions: one constant table of fields for each record, read at run time by the JSON and YAML codecs,
// the ORM, request binding and the template engine.
//
//   // user.h                        // user.cpp
//   struct User {                    DESCRIBE(User,
//     int64_t ID = 0;                         FIELD(ID, .json = "id", .orm = "pk autoincr 'id'"),
//     std::string Login;                      FIELD(Login, .json = "login,omitempty"));
//   };
//   RECORD(User);
//
// Numbers, enumerations, texts, bytes, times, durations, and lists, maps, optionals and smart pointers of described
// types need no description. A record used in one .cpp file only needs no RECORD line.

#include <array>
#include <cstddef>
#include <memory>
#include <type_traits>
#include <utility>

#include "base/records/type.h"
#include "base/text/bytes.h"

namespace lumeris {
class Time;
}

namespace lumeris::records {

template <class T>
const Type& TypeOf();

/// A value of a described type that may be changed.
struct Ref {
  Ref() = default;
  Ref(const Type& type, void* value) : type(&type), value(value) {}

  template <class T>
  static Ref To(T& value) {
    static_assert(!std::is_const_v<T>, "a constant needs a ConstRef");
    return {TypeOf<T>(), &value};
  }

  Ref operator[](const Field& field) const { return {field.type(), field.In(value)}; }

  const Type* type = nullptr;
  void* value = nullptr;
};

/// A value of a described type that is only read.
struct ConstRef {
  ConstRef() = default;
  ConstRef(const Type& type, const void* value) : type(&type), value(value) {}
  ConstRef(Ref ref) : type(ref.type), value(ref.value) {}

  template <class T>
  static ConstRef To(const T& value) {
    return {TypeOf<T>(), &value};
  }

  ConstRef operator[](const Field& field) const { return {field.type(), field.In(value)}; }

  const Type* type = nullptr;
  const void* value = nullptr;
};

/// An owned value of a type that is known only at run time.
class Box {
 public:
  explicit Box(const Type& type) : type(&type), value(type.create(), type.destroy) {}

  Ref Get() const { return {*type, value.get()}; }

 private:
  const Type* type;
  std::unique_ptr<void, void (*)(void*)> value;
};

/// The value of a Bool, signed or unsigned kind, widened. Unsigned 64-bit values keep their bits.
int64_t GetInteger(ConstRef ref);

/// Stores into a signed or unsigned kind. False, with nothing stored, when the value does not fit.
[[nodiscard]] bool SetInteger(Ref ref, int64_t value);
[[nodiscard]] bool SetUnsigned(Ref ref, uint64_t value);

/// The value of a Float32 or Float64 kind.
double GetFloat(ConstRef ref);
void SetFloat(Ref ref, double value);

/// Whether a value is as a new one would be: false, 0, empty, absent, the zero time, a record of such fields, or what
/// the `IsZero` hook of an opaque type says.
bool IsZeroValue(ConstRef ref);

namespace detail {

template <class T>
T& As(void* value) {
  return *static_cast<T*>(value);
}

template <class T>
const T& As(const void* value) {
  return *static_cast<const T*>(value);
}

template <class T>
constexpr Hooks DetectHooks() {
  Hooks hooks;
  if constexpr (requires(const T& value) { std::string(value.String()); }) {
    hooks.String = [](const void* self) { return std::string(As<T>(self).String()); };
  } else if constexpr (std::is_enum_v<T> && requires(const T& value) { String(value); }) {
    hooks.String = [](const void* self) { return std::string(String(As<T>(self))); };
  }
  if constexpr (requires { &T::IsZero; }) {
    hooks.IsZero = [](const void* self) { return As<T>(self).IsZero(); };
  }
  if constexpr (requires(T& value) { requires std::is_same_v<decltype(value.Validate()), Result<>>; }) {
    hooks.Validate = [](void* self) { return As<T>(self).Validate(); };
  }
  if constexpr (requires { &T::WriteJSON; }) {
    hooks.WriteJSON = [](const void* self, json::Writer& writer) -> Result<> { return As<T>(self).WriteJSON(writer); };
  }
  if constexpr (requires { &T::ReadJSON; }) {
    hooks.ReadJSON = [](void* self, json::Reader& reader) -> Result<> { return As<T>(self).ReadJSON(reader); };
  }
  if constexpr (requires { &T::WriteYAML; }) {
    hooks.WriteYAML = [](const void* self, yaml::Writer& writer) -> Result<> { return As<T>(self).WriteYAML(writer); };
  }
  if constexpr (requires { &T::ReadYAML; }) {
    hooks.ReadYAML = [](void* self, const yaml::Node& node) -> Result<> { return As<T>(self).ReadYAML(node); };
  }
  if constexpr (requires(const T& value) { value.TableName(); }) {
    hooks.TableName = [](const void* self) { return std::string(As<T>(self).TableName()); };
  }
  if constexpr (requires { &T::ToDB; }) {
    hooks.ToDB = [](const void* self) -> Result<std::optional<std::string>> { return As<T>(self).ToDB(); };
  }
  if constexpr (requires { &T::FromDB; }) {
    hooks.FromDB = [](void* self, std::string_view stored) -> Result<> { return As<T>(self).FromDB(stored); };
  }
  if constexpr (requires { &T::Scan; }) {
    hooks.Scan = [](void* self, const sql::Value& value) -> Result<> { return As<T>(self).Scan(value); };
  }
  if constexpr (requires { &T::ToValue; }) {
    hooks.ToValue = [](const void* self, sql::Value& value) -> Result<> { return As<T>(self).ToValue(value); };
  }
  return hooks;
}

template <class T>
constexpr Type Basics(Kind kind, std::string_view name) {
  Type type{.kind = kind, .name = name, .size = sizeof(T), .hooks = DetectHooks<T>()};
  type.create = []() -> void* { return new T(); };
  type.destroy = [](void* value) { delete static_cast<T*>(value); };
  type.reset = [](void* value) { As<T>(value) = T(); };
  type.copy = [](void* to, const void* from) { As<T>(to) = As<T>(from); };
  return type;
}

template <class T>
constexpr Type DescribeOpaque(std::string_view name) {
  Type type = Basics<T>(Kind::Opaque, name);
  // A container seems to have an `==` even when its elements have none.
  constexpr bool isContainer = requires { typename T::value_type; };
  if constexpr (!isContainer && requires(const T& value) { bool(value == value); }) {
    type.hooks.Equal = [](const void* left, const void* right) { return bool(As<T>(left) == As<T>(right)); };
  }
  return type;
}

template <class T>
constexpr Type DescribeNumber() {
  constexpr int width = sizeof(T) == 1 ? 0 : sizeof(T) == 2 ? 1 : sizeof(T) == 4 ? 2 : 3;
  if constexpr (std::is_same_v<T, bool>) {
    return Basics<T>(Kind::Bool, "bool");
  } else if constexpr (std::is_floating_point_v<T>) {
    return width == 2 ? Basics<T>(Kind::Float32, "float32") : Basics<T>(Kind::Float64, "float64");
  } else if constexpr (std::is_signed_v<T>) {
    return Basics<T>(Kind(int(Kind::Int8) + width), std::array{"int8", "int16", "int32", "int64"}[width]);
  } else {
    return Basics<T>(Kind(int(Kind::Uint8) + width), std::array{"uint8", "uint16", "uint32", "uint64"}[width]);
  }
}

/// T as a type of its own that is stored exactly like the plain type `Inner`.
template <class T, class Inner>
constexpr Type DeclaredOver(Type inner, std::string_view name, std::span<const Facet> facets = {}) {
  static_assert(sizeof(T) == sizeof(Inner));
  const Type own = Basics<T>(inner.kind, name);
  inner.name = name;
  inner.declared = true;
  inner.hooks = own.hooks;
  inner.facets = facets;
  inner.create = own.create;
  inner.destroy = own.destroy;
  return inner;
}

template <class T>
constexpr Type DescribeList() {
  constexpr bool grows = requires(T& list) { list.emplace_back(); };
  Type type = Basics<T>(std::is_same_v<T, Bytes> ? Kind::Bytes : grows ? Kind::List : Kind::Array, "");
  type.element = &TypeOf<typename T::value_type>;
  type.length = [](const void* list) -> size_t { return As<T>(list).size(); };
  type.at = [](const void* list, size_t index) -> void* { return &const_cast<T&>(As<T>(list))[index]; };
  if constexpr (grows) {
    type.append = [](void* list) -> void* { return &As<T>(list).emplace_back(); };
  }
  return type;
}

template <class T>
constexpr Type DescribeMap() {
  using Key = typename T::key_type;
  Type type = Basics<T>(Kind::Map, "");
  type.key = &TypeOf<Key>;
  type.element = &TypeOf<typename T::mapped_type>;
  type.length = [](const void* map) -> size_t { return As<T>(map).size(); };
  type.insert = [](void* map, const void* key) -> void* { return &As<T>(map)[As<Key>(key)]; };
  type.find = [](const void* map, const void* key) -> const void* {
    const auto found = As<T>(map).find(As<Key>(key));
    return found != As<T>(map).end() ? &found->second : nullptr;
  };
  type.each = [](const void* map, void* state, Type::EntryVisitor visit) {
    for (const auto& entry : As<T>(map)) {
      visit(state, &entry.first, &entry.second);
    }
  };
  return type;
}

template <class T>
constexpr Type DescribeOptional() {
  using Element = std::remove_cvref_t<decltype(*std::declval<T&>())>;
  Type type = Basics<T>(Kind::Optional, "");
  type.element = &TypeOf<Element>;
  type.length = [](const void* optional) -> size_t { return As<T>(optional) ? 1 : 0; };
  type.at = [](const void* optional, size_t) -> void* { return const_cast<Element*>(&*As<T>(optional)); };
  type.append = [](void* optional) -> void* {
    if constexpr (requires { typename T::element_type; }) {
      As<T>(optional) = std::make_shared<Element>();
    } else {
      As<T>(optional) = Element();
    }
    return const_cast<Element*>(&*As<T>(optional));
  };
  return type;
}

template <class T>
constexpr Type DescribeBuiltIn() {
  if constexpr (std::is_arithmetic_v<T>) {
    return DescribeNumber<T>();
  } else if constexpr (std::is_enum_v<T>) {
    constexpr Type inner = DescribeNumber<std::underlying_type_t<T>>();
    return DeclaredOver<T, std::underlying_type_t<T>>(inner, inner.name);
  } else if constexpr (std::is_same_v<T, std::string>) {
    return Basics<T>(Kind::Text, "string");
  } else if constexpr (std::is_same_v<T, Time>) {
    return Basics<T>(Kind::Time, "Time");
  } else if constexpr (std::is_same_v<T, Duration>) {
    Type type = DeclaredOver<T, int64_t>(DescribeNumber<int64_t>(), "Duration");
    type.hooks.String = [](const void* self) { return FormatDuration(As<T>(self)); };
    return type;
  } else if constexpr (requires { typename T::mapped_type; }) {
    return DescribeMap<T>();
  } else if constexpr (requires(T& optional) { optional.reset(); }) {
    return DescribeOptional<T>();
  } else {
    static_assert(requires { typename T::value_type; }, "this type is not described: see RECORD and DESCRIBE");
    return DescribeList<T>();
  }
}

template <class T>
inline constexpr Type BuiltIn = DescribeBuiltIn<T>();

/// A field with what the check of its table needs.
struct Slot {
  Field field;
  size_t size;
  size_t alignment;
};

template <class... Slots>
constexpr auto MakeSlots(Slots... slots) {
  return std::array<Slot, sizeof...(slots)>{slots...};
}

template <size_t N>
constexpr std::array<Field, N> FieldsOf(const std::array<Slot, N>& slots) {
  std::array<Field, N> fields;
  for (size_t i = 0; i < N; ++i) {
    fields[i] = slots[i].field;
  }
  return fields;
}

/// Whether the slots are in order and leave no room for a member that was forgotten.
template <class T, size_t N>
constexpr bool Covers(const std::array<Slot, N>& slots) {
  const auto roundUp = [](size_t at, size_t alignment) { return (at + alignment - 1) / alignment * alignment; };
  size_t end = 0;
  bool afterBase = false;  // The first member may move into the padding at the end of a base class.
  for (const Slot& slot : slots) {
    const size_t expected = roundUp(end, slot.alignment);
    const size_t offset = slot.field.IsEmbedded() ? expected : slot.field.offset;
    if (afterBase ? offset > expected : offset != expected) {
      return false;
    }
    afterBase = slot.field.IsEmbedded();
    end = offset + slot.size;
  }
  return std::is_empty_v<T> || roundUp(end, alignof(T)) >= sizeof(T);
}

/// Stands for a member of any type in an aggregate's initialiser.
struct AnyMember {
  template <class T>
  operator T() const;
};

/// Whether an aggregate has more members than the slots, as it has when one was forgotten that hides in padding.
template <class T, size_t... Slot>
constexpr bool HasMoreMembers(std::index_sequence<Slot...>) {
  return std::is_aggregate_v<T> && requires { T{(void(Slot), AnyMember())..., AnyMember()}; };
}

/// Whether all that follows the key in a tag is an option that its reader knows.
constexpr bool HasKnownOptions(std::string_view tag) {
  const std::string_view options = tag.substr(std::min(tag.find(','), tag.size()));
  return options.empty() || options == ",omitempty" || options == ",inline";
}

/// YAML has one more option, which comes last.
constexpr bool HasKnownYamlOptions(std::string_view tag) {
  constexpr std::string_view flow = ",flow";
  return HasKnownOptions(tag.ends_with(flow) ? tag.substr(0, tag.size() - flow.size()) : tag);
}

template <size_t N>
constexpr bool HasKnownTags(const std::array<Slot, N>& slots) {
  for (const Slot& slot : slots) {
    const Tags& tags = slot.field.tags;
    if (!HasKnownOptions(tags.json) || !HasKnownYamlOptions(tags.yaml) ||
        !(tags.binding.empty() || tags.binding == "Required")) {
      return false;
    }
  }
  return true;
}

template <class T>
constexpr Type DescribeRecord(std::string_view name, std::span<const Field> fields, std::span<const Facet> facets) {
  Type type = Basics<T>(Kind::Record, name);
  type.fields = fields;
  type.facets = facets;
  return type;
}

template <class T, class... Tables>
inline constexpr std::array<Facet, sizeof...(Tables)> FacetsOf{Facet{&typeid(Tables), &Tables::template For<T>}...};

}  // namespace detail

template <class T>
const Type& TypeOf() {
  if constexpr (HasDescription<T>) {
    return DescribeType(Of<T>{});
  } else {
    return detail::BuiltIn<T>;
  }
}

}  // namespace lumeris::records

/// In the header, after the type and in its namespace: says that a DESCRIBE for it exists.
#define RECORD(Name) const ::lumeris::records::Type& DescribeType(::lumeris::records::Of<Name>)

/// In the .cpp file: every base class (EMBEDDED) and member (FIELD) of a record, in the order of their declaration.
#define DESCRIBE(Name, ...) DESCRIBE_WITH(Name, FACETS(), __VA_ARGS__)

/// Like DESCRIBE, with tables for readers that need more than the hooks: `DESCRIBE_WITH(Alert, FACETS(Methods), ...)`.
#define DESCRIBE_WITH(Name, facets, ...)                                                                     \
  [[maybe_unused]] RECORD(Name) {                                                                            \
    using Described = Name;                                                                                  \
    namespace describing = ::lumeris::records::detail;                                                       \
    static constexpr auto slots = describing::MakeSlots(__VA_ARGS__);                                        \
    static_assert(describing::Covers<Described>(slots), "a member of " #Name " is missing or out of order"); \
    static_assert(!describing::HasMoreMembers<Described>(std::make_index_sequence<slots.size()>()),          \
                  "a member of " #Name " is missing");                                                       \
    static_assert(describing::HasKnownTags(slots), "a tag of " #Name " is misspelt");                        \
    static constexpr auto fields = describing::FieldsOf(slots);                                              \
    static constexpr auto type = describing::DescribeRecord<Described>(#Name, fields, facets);               \
    return type;                                                                                             \
  }                                                                                                          \
  static_assert(true)

#define FACETS(...) (::lumeris::records::detail::FacetsOf<Described __VA_OPT__(, ) __VA_ARGS__>)

/// A member, with its `Tags` as designated initialisers.
#define FIELD(Member, ...)                                                                                             \
  (::lumeris::records::detail::Slot{                                                                                   \
      {#Member, &::lumeris::records::TypeOf<decltype(Described::Member)>, {__VA_ARGS__}, offsetof(Described, Member)}, \
      sizeof(Described::Member),                                                                                       \
      alignof(decltype(Described::Member))})

/// A base class, whose fields count as the record's own.
#define EMBEDDED(Base, ...)                                                                        \
  (::lumeris::records::detail::Slot{                                                               \
      {::lumeris::records::Unqualified(#Base),                                                     \
       &::lumeris::records::TypeOf<Base>,                                                          \
       {__VA_ARGS__},                                                                              \
       0,                                                                                          \
       [](void* record) -> void* { return static_cast<Base*>(static_cast<Described*>(record)); }}, \
      sizeof(Base),                                                                                \
      alignof(Base)})

/// `DESCRIBE_AS(Role, std::string)`: codecs treat a `Role` as the plain type that is its only member or base class.
#define DESCRIBE_AS(Name, ...) DESCRIBE_AS_WITH(Name, FACETS(), __VA_ARGS__)

#define DESCRIBE_AS_WITH(Name, facets, ...)                                                           \
  [[maybe_unused]] RECORD(Name) {                                                                     \
    using Described = Name;                                                                           \
    namespace describing = ::lumeris::records::detail;                                                \
    static constexpr auto type =                                                                      \
        describing::DeclaredOver<Name, __VA_ARGS__>(describing::BuiltIn<__VA_ARGS__>, #Name, facets); \
    return type;                                                                                      \
  }                                                                                                   \
  static_assert(true)

/// A type that codecs know only through its hooks.
#define DESCRIBE_OPAQUE(Name)                                                             \
  [[maybe_unused]] RECORD(Name) {                                                         \
    static constexpr auto type = ::lumeris::records::detail::DescribeOpaque<Name>(#Name); \
    return type;                                                                          \
  }                                                                                       \
  static_assert(true)
