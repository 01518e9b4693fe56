#include "pkg/api/frontendlogging/key_val.h"

#include "base/text/strings.h"

namespace lumeris::frontendlogging {

void KeyVal::Set(std::string_view key, std::string value) {
  const auto [place, isNew] = places.try_emplace(std::string(key), pairs.size());
  if (isNew) {
    pairs.emplace_back(key, std::move(value));
  } else {
    pairs[place->second].second = std::move(value);
  }
}

void KeyValAdd(KeyVal& target, std::string_view key, std::string value) {
  if (!value.empty()) {
    target.Set(key, std::move(value));
  }
}

KeyVal KeyValFromMap(const std::map<std::string, std::string>& entries) {
  KeyVal pairs;
  for (const auto& [key, value] : entries) {
    KeyValAdd(pairs, key, value);
  }
  return pairs;
}

void MergeKeyVal(KeyVal& target, const KeyVal& source) {
  MergeKeyValWithPrefix(target, source, "");
}

void MergeKeyValWithPrefix(KeyVal& target, const KeyVal& source, std::string_view prefix) {
  for (const auto& [key, value] : source) {
    target.Set(text::Concat(prefix, key), value);
  }
}

}  // namespace lumeris::frontendlogging
