/*
 * Turns a scope into other scopes through a resolver chosen by its prefix. A mutator fixes the
 * organisation and calls Resolve, which goes to the resolver only if the cache has no answer. The
 * resolver map has no lock, so it must be filled before mutators run.
 */
#include "pkg/services/accesscontrol/resolvers.h"

namespace lumeris::accesscontrol {

Resolvers::Resolvers(log::Logger logger, tasks::Clock& clock) : logger(std::move(logger)), cache(clock, 30s, 2min) {}

void Resolvers::AddScopeAttributeResolver(std::string prefix, ScopeAttributeResolver resolver) {
  logger.Debug(text::Format("adding scope attribute resolver for '%v'", prefix));
  attributeResolvers[std::move(prefix)] = std::move(resolver);
}

ScopeAttributeMutator Resolvers::GetScopeAttributeMutator(int64_t orgID) {
  // Captures `this`, so the mutator must not outlive this object.
  return [this, orgID](const Context& ctx, const std::string& scope) { return Resolve(ctx, orgID, scope); };
}

Result<std::vector<std::string>> Resolvers::Resolve(const Context& ctx, int64_t orgID, const std::string& scope) {
  // The organisation is part of the key: "dashboards:uid:abc" in organisation 2 is kept as
  // "dashboards:uid:abc-2", apart from the same scope elsewhere.
  std::string key = text::Format("%s-%d", scope, orgID);
  if (auto cached = cache.Get<std::vector<std::string>>(key)) {
    logger.Debug("used cache to resolve scope", "scope", scope, "resolved_scopes", *cached);
    return std::move(*cached);
  }

  const auto resolver = attributeResolvers.find(ScopePrefix(scope));
  if (resolver == attributeResolvers.end()) {
    return ErrResolverNotFound;
  }
  // A failure returns here and is not cached, so the next call asks the resolver again.
  std::vector<std::string> resolved =
      TRY_OR(resolver->second(ctx, orgID, scope), errors::Format("could not resolve %s: %w", scope, error));
  cache.Set(std::move(key), resolved, localcache::DefaultExpiration);
  logger.Debug("resolved scope", "scope", scope, "resolved_scopes", resolved);
  return resolved;
}

}  // namespace lumeris::accesscontrol
