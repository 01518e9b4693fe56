/*
 * Flattens a record's description into the keys that a document shows, and follows a key's path of
 * fields back to a value. KeyedFields keeps one list for each record type and naming; on a miss,
 * Collect walks the fields depth first and Add settles clashes between keys. Find walks a path for
 * reading and gives up at an absent optional, while Reach walks it for writing and has OwnValue
 * fill or unshare the optionals on the way.
 */
#include "base/records/keyed_fields.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "base/text/strings.h"

namespace lumeris::records {
namespace {

std::string_view TagOf(const Field& field, Naming naming) {
  switch (naming) {
    case Naming::Json:
      return field.tags.json;
    case Naming::Yaml:
      return field.tags.yaml;
    case Naming::Column:
      return field.tags.db;
    default:
      return {};
  }
}

bool HasOption(std::string_view options, std::string_view option) {
  return std::ranges::count(text::SplitViews(options, ","), option) > 0;
}

// The length of the path is the depth of the field. If a base class gave "id" a path of 2 and a
// later member gives it a path of 1, the base's entry is erased and the member's goes to the end,
// in its own place of declaration. On a tie the entry already there stays.
void Add(std::vector<KeyedField>& fields, KeyedField field) {
  const auto rival = std::ranges::find(fields, field.Key, &KeyedField::Key);
  if (rival != fields.end()) {
    if (rival->Path.size() <= field.Path.size()) {
      return;
    }
    fields.erase(rival);
  }
  fields.push_back(std::move(field));
}

void Collect(const Type& record, Naming naming, std::vector<const Field*>& path, std::vector<KeyedField>& fields) {
  for (const Field& field : record.fields) {
    const std::string_view tag = TagOf(field, naming);
    if (tag == "-") {
      continue;
    }
    const text::Halves parts = text::Cut(tag, ",");
    // One level of optional is looked through, which matches the single optional that Find and
    // Reach open before each step.
    const Type& inner = field.type().kind == Kind::Optional ? field.type().element() : field.type();
    const bool inlined = HasOption(parts.After, "inline") || (field.IsEmbedded() && parts.Before.empty());

    path.push_back(&field);
    if (inlined && inner.kind == Kind::Record) {
      Collect(inner, naming, path, fields);
    } else {
      std::string key(parts.Before);
      if (key.empty()) {
        key = naming == Naming::Yaml || naming == Naming::Column ? text::AsciiLower(field.name) : field.name;
      }
      // The path is copied into the entry, because the same vector is popped below and goes on to
      // serve the next fields.
      Add(fields, {std::move(key), HasOption(parts.After, "omitempty"), HasOption(parts.After, "flow"), path});
    }
    path.pop_back();
  }
}

}  // namespace

ConstRef KeyedField::Find(ConstRef record) const {
  for (const Field* field : Path) {
    // The test comes before the step, so an optional at the end of the path is returned as it is,
    // even when empty.
    if (record.type->kind == Kind::Optional) {
      if (record.type->length(record.value) == 0) {
        return {};
      }
      record = {record.type->element(), record.type->at(record.value, 0)};
    }
    record = record[*field];
  }
  return record;
}

Ref KeyedField::Reach(Ref record) const {
  for (const Field* field : Path) {
    record = (record.type->kind == Kind::Optional ? OwnValue(record) : record)[*field];
  }
  return record;
}

const std::vector<KeyedField>& KeyedFields(const Type& record, Naming naming) {
  // A cache for each thread needs no lock on the path of every answer.
  thread_local std::unordered_map<const Type*, std::vector<KeyedField>> caches[4];
  // Descriptions are told apart by address. References to the values of an unordered_map survive a
  // rehash, so lists handed out earlier stay valid as more are added.
  const auto [entry, isNew] = caches[std::to_underlying(naming)].try_emplace(&record);
  if (isNew) {
    std::vector<const Field*> path;
    Collect(record, naming, path, entry->second);
  }
  return entry->second;
}

Ref OwnValue(Ref optional) {
  const Type& type = *optional.type;
  if (type.length(optional.value) == 0) {
    return {type.element(), type.append(optional.value)};
  }
  const Box previous(type);
  type.copy(previous.Get().value, optional.value);
  const void* previousValue = type.at(previous.Get().value, 0);
  // A copied std::optional holds its element at another address, but a copied smart pointer leads
  // to the same one. Equal addresses therefore mean a pointer, which gets a new element even if
  // nobody else held the old one. The box keeps the old element alive while it is copied.
  if (previousValue == type.at(optional.value, 0)) {
    type.element().copy(type.append(optional.value), previousValue);
  }
  return {type.element(), type.at(optional.value, 0)};
}

}  // namespace lumeris::records
