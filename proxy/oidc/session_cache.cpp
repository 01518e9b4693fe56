#include "proxy/oidc/session_cache.h"

namespace lumeris::oidc {

EntryPtr SessionCache::Find(std::string_view id) const {
  return entries.Get<EntryPtr>(id).value_or(nullptr);
}

void SessionCache::Add(EntryPtr entry) {
  const std::string id = entry->Session.SessionId;
  entries.Set(id, std::move(entry), localcache::DefaultExpiration);
}

void SessionCache::Replace(const EntryPtr& seen, EntryPtr next) {
  const std::lock_guard lock(changing);
  if (Find(seen->Session.SessionId) == seen) {
    Add(std::move(next));
  }
}

void SessionCache::Remove(const EntryPtr& seen) {
  const std::lock_guard lock(changing);
  if (Find(seen->Session.SessionId) == seen) {
    entries.Delete(seen->Session.SessionId);
  }
}

void SessionCache::Remove(std::string_view id) {
  const std::lock_guard lock(changing);
  entries.Delete(id);
}

}  // namespace lumeris::oidc
