#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"

#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/acimpl/stopwatch.h"
#include "pkg/services/accesscontrol/resolvers.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::accesscontrol {
namespace {

class ResolvingAccessControl final : public AccessControl {
 public:
  ResolvingAccessControl(const setting::Cfg& cfg, tasks::Clock& clock, metrics::Catalogue& metrics)
      : cfg(cfg), clock(clock), metrics(metrics), resolvers(logger, clock) {}

  Result<bool> Evaluate(const Context& ctx, const user::SignedInUser& user, const Evaluator& evaluator) override {
    const Stopwatch stopwatch(clock, metrics.AccessEvaluationDuration);
    metrics.AccessEvaluationCount.Inc();
    if (user.Permissions.empty()) {
      logger.Warn("no permissions set for user", "userID", user.UserID, "orgID", user.OrgID, "login", user.Login);
      return false;
    }

    const user::PermissionSet none;
    const user::PermissionSet* loaded = user.PermissionsIn(user.OrgID);
    const user::PermissionSet& permissions = loaded != nullptr ? *loaded : none;
    // Resolvers read the database, and most callers pass without them.
    if (evaluator.Evaluate(permissions)) {
      return true;
    }
    const Result<Evaluator> resolved = evaluator.MutateScopes(ctx, resolvers.GetScopeAttributeMutator(user.OrgID));
    if (resolved.Is(ErrResolverNotFound)) {
      return false;
    }
    return TRY(resolved).Evaluate(permissions);
  }

  bool IsDisabled() const override { return accesscontrol::IsDisabled(cfg); }

  void RegisterScopeAttributeResolver(std::string prefix, ScopeAttributeResolver resolver) override {
    resolvers.AddScopeAttributeResolver(std::move(prefix), std::move(resolver));
  }

 private:
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  metrics::Catalogue& metrics;
  const log::Logger logger = log::New("accesscontrol");
  Resolvers resolvers;
};

}  // namespace

std::unique_ptr<AccessControl> ProvideAccessControl(const setting::Cfg& cfg, tasks::Clock& clock,
                                                    metrics::Catalogue& metrics) {
  return std::make_unique<ResolvingAccessControl>(cfg, clock, metrics);
}

}  // namespace lumeris::accesscontrol
