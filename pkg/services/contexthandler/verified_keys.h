#pragma once

#include <cstddef>
#include <map>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>

namespace lumeris::contexthandler {

/// The stored hashes of keys that have been presented with success, because computing one takes milliseconds. A text
/// always has the same hash, so an entry never goes stale, and it says nothing about whether the key still exists. The
/// texts themselves are not kept. Safe to use from any thread.
class VerifiedKeys {
 public:
  explicit VerifiedKeys(size_t capacity) : capacity(capacity) {}

  std::optional<std::string> HashOf(std::string_view presented) const;

  /// When it is full, some other key is forgotten.
  void Remember(std::string_view presented, std::string hash);

 private:
  const size_t capacity;
  mutable std::shared_mutex mutex;
  /// By the SHA-256 of the presented text.
  std::map<std::string, std::string> hashes;
};

}  // namespace lumeris::contexthandler
