#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "plugin-sdk/azure/aztokenprovider/token_retriever.h"

namespace lumeris::aztokenprovider {

/// The last token for each credential and set of scopes; none is ever removed. Safe to use from any thread.
class ConcurrentTokenCache {
 public:
  /// The process's own, on the system's clock.
  static ConcurrentTokenCache& Shared();

  explicit ConcurrentTokenCache(const tasks::Clock& clock);
  ~ConcurrentTokenCache();

  /// The kept token while it has more than two minutes to live, else a new one. Of all retrievers with one key, the
  /// first serves for good.
  ///
  /// One caller refreshes a token, under its own context. Others who want the token wait, until their own contexts end
  /// at the latest. Only the refreshing caller gets its failure; the next one tries again.
  Result<std::string> GetAccessToken(const Context& ctx, const std::shared_ptr<TokenRetriever>& retriever,
                                     const Scopes& scopes);

 private:
  class CredentialEntry;

  CredentialEntry& EntryOf(const std::shared_ptr<TokenRetriever>& retriever);

  const tasks::Clock& clock;
  std::mutex mutex;
  std::map<std::string, std::unique_ptr<CredentialEntry>> entries;
};

}  // namespace lumeris::aztokenprovider
