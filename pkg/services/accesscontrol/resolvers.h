#pragma once

#include <map>
#include <string>

#include "base/localcache/cache.h"
#include "pkg/infra/log/log.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/accesscontrol/evaluator.h"

namespace lumeris::accesscontrol {

inline constexpr errors::Named ErrResolverNotFound{"no resolver found"};

/// The resolvers of scopes by prefix, and their results of the last 30 seconds.
class Resolvers {
 public:
  Resolvers(log::Logger logger, tasks::Clock& clock);

  /// Replaces an earlier one. Only before any mutator runs.
  void AddScopeAttributeResolver(std::string prefix, ScopeAttributeResolver resolver);

  /// Resolves scopes within an organisation, on any thread. `ErrResolverNotFound` for a prefix that has no resolver.
  ScopeAttributeMutator GetScopeAttributeMutator(int64_t orgID);

 private:
  Result<std::vector<std::string>> Resolve(const Context& ctx, int64_t orgID, const std::string& scope);

  const log::Logger logger;
  localcache::CacheService cache;
  std::map<std::string, ScopeAttributeResolver, std::less<>> attributeResolvers;
};

}  // namespace lumeris::accesscontrol
