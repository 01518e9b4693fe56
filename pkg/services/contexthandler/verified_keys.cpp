/*
 * Both calls turn the presented text into its SHA-256 digest before they take the mutex, so
 * hashing blocks nobody; readers share the lock, and an insertion holds it alone.
 */
#include "pkg/services/contexthandler/verified_keys.h"

#include <mutex>

#include "base/crypto/hash.h"

namespace lumeris::contexthandler {
namespace {

std::string Fingerprint(std::string_view presented) {
  return crypto::Digest(crypto::Algorithm::Sha256, presented);
}

}  // namespace

std::optional<std::string> VerifiedKeys::HashOf(std::string_view presented) const {
  const std::string fingerprint = Fingerprint(presented);
  const std::shared_lock lock(mutex);
  const auto found = hashes.find(fingerprint);
  return found != hashes.end() ? std::optional(found->second) : std::nullopt;
}

void VerifiedKeys::Remember(std::string_view presented, std::string hash) {
  std::string fingerprint = Fingerprint(presented);
  const std::lock_guard lock(mutex);
  // try_emplace keeps an entry that is already there. With capacity 2, a third key makes the size
  // 3, so its neighbour goes; with capacity 0, the new entry itself goes.
  const auto next = std::next(hashes.try_emplace(std::move(fingerprint), std::move(hash)).first);
  if (hashes.size() > capacity) {
    // The neighbour in the order of fingerprints is as good as a random choice.
    hashes.erase(next != hashes.end() ? next : hashes.begin());
  }
}

}  // namespace lumeris::contexthandler
