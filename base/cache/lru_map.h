#pragma once

#include <cstddef>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>

namespace lumeris::cache {

/// Values by texts, in the order of their last use, so that the owner can keep them within its bounds:
///
///   connections.Put(address, connection);
///   if (connections.Size() > MaxConnections) {
///     connections.TakeOldest().second->Close();
///   }
template <class Value>
class LruMap {
 public:
  using Entry = std::pair<std::string, Value>;

  // A copy's look-up table would point into the original's list.
  LruMap() = default;
  LruMap(LruMap&&) noexcept = default;
  LruMap& operator=(LruMap&&) noexcept = default;
  ~LruMap() = default;

  /// The value, which becomes the one used last; null when there is none. Valid until it is removed.
  Value* Find(std::string_view key) {
    const auto found = places.find(key);
    if (found == places.end()) {
      return nullptr;
    }
    entries.splice(entries.begin(), entries, found->second);
    return &found->second->second;
  }

  /// Takes the place of any value under this key.
  void Put(std::string_view key, Value value) {
    if (Value* present = Find(key)) {
      *present = std::move(value);
      return;
    }
    entries.emplace_front(key, std::move(value));
    places.emplace(entries.front().first, entries.begin());
  }

  /// False when there is none.
  bool Remove(std::string_view key) {
    const auto found = places.find(key);
    if (found == places.end()) {
      return false;
    }
    const auto entry = found->second;
    places.erase(found);
    entries.erase(entry);
    return true;
  }

  /// Removes (evicts) the entry that was used longest ago. There must be one.
  Entry TakeOldest() {
    places.erase(entries.back().first);
    Entry oldest = std::move(entries.back());
    entries.pop_back();
    return oldest;
  }

  size_t Size() const { return entries.size(); }

 private:
  std::list<Entry> entries;  // The one used last comes first.
  std::unordered_map<std::string_view, typename std::list<Entry>::iterator> places;
};

}  // namespace lumeris::cache
