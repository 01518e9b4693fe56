#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/records/records.h"

/// Maps as documents see them, where every key is a text: texts stand for themselves, integers are decimal.
namespace lumeris::records {

bool HasTextualKeys(const Type& map);

/// Stores a text into a Text kind, or its decimal number into an integer kind. False when it does not fit.
[[nodiscard]] bool SetFromText(Ref ref, std::string_view text);

struct MapEntry {
  std::string KeyText;
  ConstRef Key;
  ConstRef Element;
};

/// The entries of a map with textual keys, in ascending byte order of the keys' texts.
std::vector<MapEntry> SortedEntries(ConstRef map);

/// The element under the key; without a value when there is none.
ConstRef FindEntry(ConstRef map, std::string_view key);

/// A new element under the key, in place of any that was there; without a value when the key does not fit the map.
Ref NewEntry(Ref map, std::string_view key);

}  // namespace lumeris::records
