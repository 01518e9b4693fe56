#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace lumeris::frontendlogging {

/// Texts by key, in the order in which the keys were first set.
class KeyVal {
 public:
  /// Replaces an earlier value, which keeps its place.
  void Set(std::string_view key, std::string value);

  auto begin() const { return pairs.begin(); }
  auto end() const { return pairs.end(); }

 private:
  std::vector<std::pair<std::string, std::string>> pairs;
  std::map<std::string, size_t, std::less<>> places;
};

/// Sets the pair, unless the value is empty.
void KeyValAdd(KeyVal& target, std::string_view key, std::string value);

/// The entries that are not empty.
KeyVal KeyValFromMap(const std::map<std::string, std::string>& entries);

void MergeKeyVal(KeyVal& target, const KeyVal& source);
void MergeKeyValWithPrefix(KeyVal& target, const KeyVal& source, std::string_view prefix);

}  // namespace lumeris::frontendlogging
