#include "plugin-sdk/azure/aztokenprovider/token_cache.h"

#include <algorithm>

#include "base/tasks/clock.h"
#include "base/tasks/mutex.h"
#include "base/text/strings.h"

namespace lumeris::aztokenprovider {
namespace {

constexpr Duration RenewalMargin = 2min;

std::string KeyForScopes(Scopes scopes) {
  std::ranges::sort(scopes);
  return text::Join(scopes, " ");
}

class ScopesEntry {
 public:
  ScopesEntry(const TokenRetriever& retriever, Scopes scopes) : retriever(retriever), scopes(std::move(scopes)) {}

  Result<std::string> GetAccessToken(const Context& ctx, const tasks::Clock& clock) {
    // The lock also marks a refresh as running, and so releases the waiting callers even after an exception.
    const auto lock = TRY(mutex.Lock(ctx));
    if (current.ExpiresOn <= clock.Now() + RenewalMargin) {
      current = TRY(retriever.GetAccessToken(ctx, scopes, clock));
    }
    return current.Token;
  }

 private:
  const TokenRetriever& retriever;
  const Scopes scopes;
  tasks::Mutex mutex;
  AccessToken current;
};

}  // namespace

class ConcurrentTokenCache::CredentialEntry {
 public:
  explicit CredentialEntry(std::shared_ptr<TokenRetriever> retriever) : retriever(std::move(retriever)) {}

  Result<ScopesEntry*> EntryOf(const Scopes& scopes) {
    const std::string key = KeyForScopes(scopes);
    const std::lock_guard lock(mutex);
    if (!initialized) {
      TRY(retriever->Init());
      initialized = true;
    }
    return &entries.try_emplace(key, *retriever, scopes).first->second;
  }

 private:
  const std::shared_ptr<TokenRetriever> retriever;
  std::mutex mutex;
  bool initialized = false;
  std::map<std::string, ScopesEntry> entries;
};

ConcurrentTokenCache& ConcurrentTokenCache::Shared() {
  // Never destroyed: tasks may still ask while the process ends.
  static auto* const cache = new ConcurrentTokenCache(tasks::Clock::System());
  return *cache;
}

ConcurrentTokenCache::ConcurrentTokenCache(const tasks::Clock& clock) : clock(clock) {}

ConcurrentTokenCache::~ConcurrentTokenCache() = default;

Result<std::string> ConcurrentTokenCache::GetAccessToken(const Context& ctx,
                                                         const std::shared_ptr<TokenRetriever>& retriever,
                                                         const Scopes& scopes) {
  ScopesEntry* entry = TRY(EntryOf(retriever).EntryOf(scopes));
  return entry->GetAccessToken(ctx, clock);
}

ConcurrentTokenCache::CredentialEntry& ConcurrentTokenCache::EntryOf(const std::shared_ptr<TokenRetriever>& retriever) {
  const std::string key = retriever->GetCacheKey();
  const std::lock_guard lock(mutex);
  std::unique_ptr<CredentialEntry>& entry = entries[key];
  if (!entry) {
    entry = std::make_unique<CredentialEntry>(retriever);
  }
  return *entry;
}

}  // namespace lumeris::aztokenprovider
