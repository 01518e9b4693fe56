/*
 * Fills described C++ values from parsed YAML. Read gives a node to the type's own hook or to
 * ReadWithoutHook, which picks a reader by the kinds of target and node. Lists, maps and records
 * call Read again for what they hold, so hooks apply at every level. The first error ends the walk
 * and is passed up, while values stored before it remain in the target.
 */
#include "base/yaml/yaml.h"

#include <algorithm>

#include "base/records/keyed_fields.h"
#include "base/records/map_keys.h"
#include "base/time/duration_text.h"
#include "base/time/time.h"

namespace lumeris::yaml {
namespace {

using records::Ref;
using TypeKind = records::Kind;

Error Mismatch(const Node& node, const records::Type& wanted) {
  return errors::Format("yaml: line %d: cannot read this %s into %s", node.Line(), KindName(node.GetKind()),
                        records::TypeName(wanted));
}

// T must be exactly the type behind the target, since the pointer carries none. A failed result
// leaves the old value in place.
template <class T>
bool Store(Ref target, const Result<T>& value) {
  if (value.Ok()) {
    *static_cast<T*>(target.value) = *value;
  }
  return value.Ok();
}

bool StoreNumber(const Node& node, Ref target) {
  const TypeKind kind = target.type->kind;
  if (records::IsSigned(kind)) {
    return node.AsInt64() && records::SetInteger(target, *node.AsInt64());
  }
  if (records::IsUnsigned(kind)) {
    return node.AsUint64() && records::SetUnsigned(target, *node.AsUint64());
  }
  // Kinds that are no number at all also arrive here from StoreScalar and end as a mismatch.
  if (!records::IsFloat(kind) || !node.AsDouble()) {
    return false;
  }
  records::SetFloat(target, *node.AsDouble());
  return true;
}

bool StoreScalar(const Node& node, Ref target) {
  // Durations are recognised by type, before the switch on kinds. One given as a number passes on
  // to StoreNumber.
  if (target.type == &records::TypeOf<Duration>() && node.GetKind() == Kind::String) {
    return Store(target, ParsePlainDuration(node.Text()));
  }
  switch (target.type->kind) {
    case TypeKind::Text:
      return Store<std::string>(target, std::string(node.Text()));
    case TypeKind::Bytes:
      return Store<Bytes>(target, ToBytes(node.Text()));
    case TypeKind::Time:
      return Store(target, Time::ParseDatabaseText(node.Text(), Zone::UTC()));
    case TypeKind::Bool:
      return node.AsBool().has_value() && Store<bool>(target, *node.AsBool());
    default:
      return StoreNumber(node, target);
  }
}

Result<> ReadList(const Node& node, Ref list) {
  const records::Type& type = *list.type;
  const bool fixed = type.kind == TypeKind::Array;
  // Checked before the reset, so an array of the wrong length keeps its contents.
  if (fixed && node.Items().size() != type.length(list.value)) {
    return Mismatch(node, type);
  }
  type.reset(list.value);
  size_t index = 0;
  for (const Node& item : node.Items()) {
    // The address of an appended element is used up before the next append, which may move the
    // elements.
    TRY(Read(item, Ref(type.element(), fixed ? type.at(list.value, index++) : type.append(list.value))));
  }
  return {};
}

Result<> ReadMap(const Node& node, Ref map) {
  for (const auto& [key, value] : node.Entries()) {
    // A key that is not a scalar gives an empty Ref, so it is reported in the same way as one that
    // the map's key type refuses.
    const Ref element = key.IsScalar() ? records::NewEntry(map, key.Text()) : Ref();
    if (element.value == nullptr) {
      return Mismatch(key, map.type->key());
    }
    TRY(Read(value, element));
  }
  return {};
}

Result<> ReadRecord(const Node& node, Ref record) {
  const auto& fields = records::KeyedFields(*record.type, records::Naming::Yaml);
  for (const auto& [key, value] : node.Entries()) {
    const auto field = std::ranges::find(fields, key.Text(), &records::KeyedField::Key);
    if (field != fields.end()) {
      TRY(Read(value, field->Reach(record)));
    } else if (node.RefusesUnknownKeys()) {
      // The choice is asked of the node, which had it from Parse, so no reader in between has to
      // pass it along.
      return errors::Format("yaml: line %d: %s has no key %q", key.Line(), records::TypeName(*record.type), key.Text());
    }
  }
  return {};
}

}  // namespace

Result<> ReadWithoutHook(const Node& node, Target target) {
  const TypeKind kind = target.type->kind;
  // Needed here as well as in Read, because hooks may call this function directly.
  if (node.IsNull()) {
    return {};
  }
  if (target.type == &records::TypeOf<json::Value>()) {
    *static_cast<json::Value*>(target.value) = node.ToJson();
    return {};
  }
  if (kind == TypeKind::Optional) {
    // Goes back through Read, so that a hook of the type inside the optional is still used.
    return Read(node, records::OwnValue(target));
  }
  if (node.GetKind() == Kind::Sequence && (kind == TypeKind::List || kind == TypeKind::Array)) {
    return ReadList(node, target);
  }
  if (node.GetKind() == Kind::Mapping && kind == TypeKind::Map) {
    return ReadMap(node, target);
  }
  if (node.GetKind() == Kind::Mapping && kind == TypeKind::Record) {
    return ReadRecord(node, target);
  }
  if (node.IsScalar() && StoreScalar(node, target)) {
    return {};
  }
  return Mismatch(node, *target.type);
}

Result<> Read(const Node& node, Target target) {
  if (target.type->hooks.ReadYAML != nullptr && !node.IsNull()) {
    return target.type->hooks.ReadYAML(target.value, node);
  }
  return ReadWithoutHook(node, target);
}

Result<> Unmarshal(std::string_view text, Target target, UnknownKeys unknownKeys) {
  // A text that does not parse returns here, before the target is touched.
  return Read(TRY(Parse(text, unknownKeys)), target);
}

}  // namespace lumeris::yaml
