/*
 * Turns a described value into readable text by recursion on its kind. Print lets the type's
 * String hook answer first, formats scalars itself and passes containers, records and opaque
 * values to helpers. The helpers for lists, maps and records call Print again for each part, so
 * hooks also apply to nested values.
 */
#include "base/records/print.h"

#include <algorithm>
#include <vector>

#include "base/json/json.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::records {
namespace {

using Parts = std::vector<std::string>;

// This goes by the declared fields and ignores tags, so a base class appears as a nested value
// under its own name.
std::string PrintRecord(ConstRef record) {
  const auto printField = [&](const Field& field) { return text::Concat(field.name, ":", Print(record[field])); };
  return text::Concat("{", text::Join(record.type->fields, " ", printField), "}");
}

std::string PrintList(ConstRef list) {
  Parts elements;
  for (size_t i = 0; i < list.type->length(list.value); ++i) {
    elements.push_back(Print({list.type->element(), list.type->at(list.value, i)}));
  }
  return text::Concat("[", text::Join(elements, " "), "]");
}

std::string PrintMap(ConstRef map) {
  struct Walk {
    const Type& type;
    Parts entries;
  } walk{*map.type};
  map.type->each(map.value, &walk, [](void* state, const void* key, const void* element) {
    auto& [type, entries] = *static_cast<Walk*>(state);
    entries.push_back(text::Concat(Print({type.key(), key}), ":", Print({type.element(), element})));
  });
  // Sorting makes the output independent of the map's iteration order. It compares the finished
  // entries as text, so "10:a" comes before "9:b".
  std::ranges::sort(walk.entries);
  return text::Concat("map[", text::Join(walk.entries, " "), "]");
}

/// All that can be learnt of an opaque value is its JSON.
std::string PrintOpaque(ConstRef value) {
  // A failure of the JSON codec is not passed on; the name of the type is printed instead.
  const Result<json::Value> document = json::ToValue(value);
  return document ? document->String() : TypeName(*value.type);
}

}  // namespace

std::string Print(ConstRef value) {
  const Type& type = *value.type;
  // The hook must come before the kind, or an enumeration with a String function and a Duration
  // would print as the integers that store them.
  if (type.hooks.String != nullptr) {
    return type.hooks.String(value.value);
  }
  switch (type.kind) {
    case Kind::Bool:
      return text::ToString(GetInteger(value) != 0);
    // Only this width needs the cast: narrower unsigned values fit into int64_t and go through the
    // default, while one above its maximum would print as negative.
    case Kind::Uint64:
      return text::ToString(static_cast<uint64_t>(GetInteger(value)));
    // Narrowed again so that ToString sees a float; 0.1f widened to a double is about
    // 0.1000000015.
    case Kind::Float32:
      return text::ToString(static_cast<float>(GetFloat(value)));
    case Kind::Float64:
      return text::ToString(GetFloat(value));
    case Kind::Text:
      return detail::As<std::string>(value.value);
    case Kind::Time:
      return text::ToString(detail::As<Time>(value.value));
    case Kind::Bytes:
    case Kind::Array:
    case Kind::List:
      return PrintList(value);
    case Kind::Map:
      return PrintMap(value);
    case Kind::Optional:
      return type.length(value.value) == 0 ? "<nil>" : Print({type.element(), type.at(value.value, 0)});
    case Kind::Record:
      return PrintRecord(value);
    case Kind::Opaque:
      return PrintOpaque(value);
    default:
      return text::ToString(GetInteger(value));
  }
}

}  // namespace lumeris::records
