/*
 * Converts map keys to and from text, and lists, finds and adds entries through the functions in
 * the map's description. FindEntry and NewEntry parse the text into a boxed key of the map's own
 * key type before they touch the map. SortedEntries goes the other way and formats the keys; its
 * entries refer to keys and elements that still belong to the map.
 */
#include "base/records/map_keys.h"

#include <algorithm>

#include "base/text/numbers.h"

namespace lumeris::records {
namespace {

std::string TextOf(ConstRef key) {
  if (key.type->kind == Kind::Text) {
    return *static_cast<const std::string*>(key.value);
  }
  const int64_t number = GetInteger(key);
  // The cast back to unsigned undoes the reinterpretation in GetInteger, so large 64-bit keys do
  // not come out negative.
  return IsUnsigned(key.type->kind) ? text::FormatUint(static_cast<uint64_t>(number)) : text::FormatInt(number);
}

}  // namespace

bool HasTextualKeys(const Type& map) {
  const Kind kind = map.key().kind;
  return kind == Kind::Text || IsSigned(kind) || IsUnsigned(kind);
}

bool SetFromText(Ref ref, std::string_view text) {
  if (ref.type->kind == Kind::Text) {
    *static_cast<std::string*>(ref.value) = text;
    return true;
  }
  if (IsSigned(ref.type->kind)) {
    const Result<int64_t> number = text::ParseInt(text);
    // Parsing checks for 64 bits only; SetInteger then checks the real width, so "300" parses but
    // is refused by an int8 key.
    return number && SetInteger(ref, *number);
  }
  const Result<uint64_t> number = text::ParseUint(text);
  return IsUnsigned(ref.type->kind) && number && SetUnsigned(ref, *number);
}

std::vector<MapEntry> SortedEntries(ConstRef map) {
  struct Gathering {
    const Type& type;
    std::vector<MapEntry> entries;
  } gathering{*map.type, {}};

  gathering.entries.reserve(map.type->length(map.value));
  map.type->each(map.value, &gathering, [](void* state, const void* key, const void* element) {
    auto& [type, entries] = *static_cast<Gathering*>(state);
    const ConstRef keyRef(type.key(), key);
    entries.push_back({TextOf(keyRef), keyRef, {type.element(), element}});
  });
  // Maps ordered by text usually arrive sorted and skip the sort. Integer keys may not: 9 comes
  // before 10, but "10" before "9".
  if (!std::ranges::is_sorted(gathering.entries, {}, &MapEntry::KeyText)) {
    std::ranges::sort(gathering.entries, {}, &MapEntry::KeyText);
  }
  return std::move(gathering.entries);
}

ConstRef FindEntry(ConstRef map, std::string_view key) {
  const Box typedKey(map.type->key());
  if (!SetFromText(typedKey.Get(), key)) {
    return {};
  }
  // For a missing key, find gives null, so the result has a type but no value, whereas a text that
  // does not fit gives neither.
  return {map.type->element(), map.type->find(map.value, typedKey.Get().value)};
}

Ref NewEntry(Ref map, std::string_view key) {
  const Box typedKey(map.type->key());
  if (!SetFromText(typedKey.Get(), key)) {
    return {};
  }
  const Ref element(map.type->element(), map.type->insert(map.value, typedKey.Get().value));
  // For a key already present, insert returns the existing element, so the reset is what drops its
  // old content.
  element.type->reset(element.value);
  return element;
}

}  // namespace lumeris::records
