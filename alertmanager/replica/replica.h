#pragma once

#include <algorithm>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "alertmanager/cluster/cluster_peer.h"
#include "base/protobuf/records.h"
#include "base/time/time.h"

namespace lumeris::alertmanager::replica {

/// Records that all instances keep alike: the latest version of each, until it expires. The lock of its owner guards
/// it.
///
/// A `Record` derives from its `Stored` form, the one in files and messages, which says when it `ExpiresAt`. Its
/// `ChangedAt` decides between versions.
template <class Record>
class Replica {
 public:
  /// Records never change, so whoever has got one may keep it.
  using RecordPtr = std::shared_ptr<const Record>;

  struct HashKey {
    using is_transparent = void;
    size_t operator()(std::string_view key) const { return std::hash<std::string_view>()(key); }
  };
  using Records = std::unordered_map<std::string, RecordPtr, HashKey, std::equal_to<>>;

  const Records& All() const { return records; }

  /// Null when there is none.
  RecordPtr Find(std::string_view key) const {
    const auto found = records.find(key);
    return found != records.end() ? found->second : nullptr;
  }

  void Replace(Records loaded) { records = std::move(loaded); }

  /// Refuses a record that has expired, and one that is no newer than the one it has.
  bool TakeIn(const std::string& key, RecordPtr record, const Time& now) {
    if (record->ExpiresAt < now) {
      return false;
    }
    const auto [held, isNew] = records.try_emplace(key, record);
    if (!isNew && held->second->ChangedAt() >= record->ChangedAt()) {
      return false;
    }
    held->second = std::move(record);
    return true;
  }

  /// Takes in what another instance sent in a message, and returns how much of it was new here. A message with news
  /// goes on to further instances, with a call of `passedOn` for each new record, unless it is too large for gossip.
  size_t Merge(const Records& received, std::string_view message, const Time& now,
               const std::function<void(const Record&)>& passedOn) {
    size_t taken = 0;
    for (const auto& [key, record] : received) {
      if (TakeIn(key, record, now)) {
        ++taken;
        if (message.size() <= cluster::MaxGossipPacketSize) {
          Broadcast(std::string(message));
          passedOn(*record);
        }
      }
    }
    return taken;
  }

  /// Returns how many it removed.
  Result<size_t> RemoveExpired(const Time& now) {
    size_t removed = 0;
    for (auto entry = records.begin(); entry != records.end();) {
      const Time& expiry = entry->second->ExpiresAt;
      if (expiry.IsZero()) {
        return errors::New("unexpected zero expiration timestamp");
      }
      if (expiry <= now) {
        entry = records.erase(entry);
        ++removed;
      } else {
        ++entry;
      }
    }
    return removed;
  }

  /// In the order of the keys, so that instances which know the same write the same.
  Result<std::string> Marshal() const {
    std::vector<const typename Records::value_type*> sorted;
    sorted.reserve(records.size());
    for (const auto& entry : records) {
      sorted.push_back(&entry);
    }
    std::ranges::sort(sorted, {}, [](const auto* entry) -> const std::string& { return entry->first; });
    std::string stream;
    for (const auto* entry : sorted) {
      TRY(protobuf::AppendToStream<typename Record::Stored>(stream, *entry->second));
    }
    return stream;
  }

  /// Sends a change to the other instances.
  std::function<void(std::string)> Broadcast = [](std::string) {};

 private:
  Records records;
};

}  // namespace lumeris::alertmanager::replica
