/*
 * Reads TOML text into described C++ objects. Unmarshal has toml++ parse the whole text, then Read
 * walks the nodes and the target's type side by side, and is called again by ReadList, ReadMap and
 * ReadRecord for what is nested. Scalars go through StoreScalar, and a pair that doesn't fit ends
 * in Mismatch. The first error stops the walk, and what was stored before it stays in the target.
 */
#include "base/toml/toml.h"

#include <algorithm>

#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/text/strings.h"

// Without exceptions, toml::parse returns a result that can be asked whether it failed, as
// Unmarshal does. The settings have to stand before the include to take effect.
#define TOML_EXCEPTIONS 0
#define TOML_ENABLE_FORMATTERS 0
// The parser asserts things of its input, such as the first character of a table's name, that it goes on to check and
// report. A slip in a file must not end the process, nor may the compiler assume them, as it does under NDEBUG.
#define TOML_ASSERT(condition) static_assert(true)
#undef NDEBUG
#include <toml++/toml.h>

namespace lumeris::toml {
namespace {

using records::Kind;
using records::Ref;
using Node = ::toml::node;

Result<> Read(const Node& node, Ref target);

// Indexes a table from the parser's impl namespace by the number of the node type, so a new toml++
// may break it.
Error Mismatch(const Node& node, const records::Type& wanted) {
  return errors::Format("toml: line %d: cannot read this %s into %s", node.source().begin.line,
                        ::toml::impl::node_type_friendly_names[std::to_underlying(node.type())],
                        records::TypeName(wanted));
}

// A whole number may fill a float, 5 giving 5.0, but StoreScalar doesn't let a float fill an
// integer.
bool StoreInteger(int64_t value, Ref target) {
  const Kind kind = target.type->kind;
  if (records::IsFloat(kind)) {
    records::SetFloat(target, static_cast<double>(value));
    return true;
  }
  return (records::IsSigned(kind) || records::IsUnsigned(kind)) && records::SetInteger(target, value);
}

bool StoreScalar(const Node& node, Ref target) {
  const Kind kind = target.type->kind;
  if (node.is_integer()) {
    return StoreInteger(node.as_integer()->get(), target);
  }
  if (node.is_string() && kind == Kind::Text) {
    *static_cast<std::string*>(target.value) = node.as_string()->get();
  } else if (node.is_boolean() && kind == Kind::Bool) {
    *static_cast<bool*>(target.value) = node.as_boolean()->get();
  } else if (node.is_floating_point() && records::IsFloat(kind)) {
    records::SetFloat(target, node.as_floating_point()->get());
  } else {
    // Dates and times end here too, as no branch takes them.
    return false;
  }
  return true;
}

Result<> ReadList(const ::toml::array& items, Ref list) {
  // A list in the file replaces the one in the target, while ReadMap doesn't clear its map first.
  list.type->reset(list.value);
  for (const Node& item : items) {
    TRY(Read(item, Ref(list.type->element(), list.type->append(list.value))));
  }
  return {};
}

Result<> ReadMap(const ::toml::table& table, Ref map) {
  for (const auto& [key, value] : table) {
    const Ref element = records::NewEntry(map, key.str());
    if (element.value == nullptr) {
      return Mismatch(table, *map.type);
    }
    TRY(Read(value, element));
  }
  return {};
}

Result<> ReadRecord(const ::toml::table& table, Ref record) {
  // The loop goes over the fields and not the table, so a key without a field is ignored and a
  // field without a key keeps its value.
  for (const records::KeyedField& field : records::KeyedFields(*record.type, records::Naming::Yaml)) {
    if (const Node* value = table.get(field.Key)) {
      TRY(Read(*value, field.Reach(record)));
    }
  }
  return {};
}

Result<> Read(const Node& node, Ref target) {
  const Kind kind = target.type->kind;
  // TOML has no null, so a key that is present always goes to the optional's content.
  if (kind == Kind::Optional) {
    return Read(node, records::OwnValue(target));
  }
  if (node.is_array() && kind == Kind::List) {
    return ReadList(*node.as_array(), target);
  }
  if (node.is_table() && kind == Kind::Map) {
    return ReadMap(*node.as_table(), target);
  }
  if (node.is_table() && kind == Kind::Record) {
    return ReadRecord(*node.as_table(), target);
  }
  if (StoreScalar(node, target)) {
    return {};
  }
  return Mismatch(node, *target.type);
}

}  // namespace

Result<> Unmarshal(std::string_view text, json::Target target) {
  const ::toml::parse_result parsed = ::toml::parse(text);
  if (parsed.failed()) {
    const ::toml::source_position place = parsed.error().source().begin;
    // Behind the colon the parser quotes what it saw.
    return errors::Format("toml: line %d, column %d: %s", place.line, place.column,
                          text::Cut(parsed.error().description(), ":").Before);
  }
  return Read(parsed.table(), target);
}

}  // namespace lumeris::toml
