/*
 * Stores sessions and unfinished sign-ins under their ids and bounds the memory of the latter.
 * Each change takes the lock and ends in Put or Forget, which expect it to be held and keep
 * `unfinished` and its total in step with the entries.
 */
#include "proxy/oidc/session_cache.h"

namespace lumeris::oidc {
namespace {

/// What an entry takes beside its address, with all that is kept to find it.
constexpr size_t EntrySize = 1200;

}  // namespace

EntryPtr SessionCache::Find(std::string_view id) const {
  return entries.Get<EntryPtr>(id).value_or(nullptr);
}

void SessionCache::Add(EntryPtr entry) {
  const std::lock_guard lock(changing);
  Put(std::move(entry));
}

void SessionCache::Replace(const EntryPtr& seen, EntryPtr next) {
  const std::lock_guard lock(changing);
  // Compares pointers, not contents: an equal entry that was created anew is a different one.
  if (Find(seen->Session.SessionId) == seen) {
    Put(std::move(next));
  }
}

void SessionCache::Remove(const EntryPtr& seen) {
  const std::lock_guard lock(changing);
  if (Find(seen->Session.SessionId) == seen) {
    Forget(seen->Session.SessionId);
  }
}

void SessionCache::Remove(std::string_view id) {
  const std::lock_guard lock(changing);
  Forget(id);
}

void SessionCache::Put(EntryPtr entry) {
  const std::string id = entry->Session.SessionId;
  // Takes off the old size first, so an id is not counted twice, and an entry with a token stops
  // counting.
  EndSignIn(id);
  if (!entry->Token) {
    const size_t size = EntrySize + entry->RedirectURL.size();
    unfinished.Put(id, size);
    unfinishedSize += size;
  }
  entries.Set(id, std::move(entry), localcache::DefaultExpiration);
  // With empty addresses 55,924 sign-ins of 1,200 bytes fit into 67,108,864; one more pushes out
  // the oldest.
  while (unfinishedSize > MaxUnfinishedSize) {
    const auto [oldest, size] = unfinished.TakeOldest();
    unfinishedSize -= size;
    entries.Delete(oldest);
  }
}

void SessionCache::Forget(std::string_view id) {
  EndSignIn(id);
  entries.Delete(id);
}

void SessionCache::EndSignIn(std::string_view id) {
  if (const size_t* size = unfinished.Find(id)) {
    unfinishedSize -= *size;
    unfinished.Remove(id);
  }
}

}  // namespace lumeris::oidc
