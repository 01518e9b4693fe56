#include "pkg/services/accesscontrol/acimpl/accesscontrol.h"

#include "pkg/infra/metrics/metrics.h"
#include "pkg/services/accesscontrol/acimpl/stopwatch.h"
#include "pkg/services/accesscontrol/resolvers.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::accesscontrol {
namespace {

class ResolvingAccessControl final : public AccessControl {
 public:
  ResolvingAccessControl(const setting::Cfg& cfg, Service& service, tasks::Clock& clock, metrics::Catalogue& metrics)
      : cfg(cfg), service(service), clock(clock), metrics(metrics), resolvers(logger, clock) {}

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

  Result<bool> EvaluateAnew(const Context& ctx, user::SignedInUser& user, const Evaluator& evaluator) override {
    if (TRY(Evaluate(ctx, user, evaluator))) {
      return true;
    }
    const user::PermissionSet* held = user.PermissionsIn(user.OrgID);
    if (held == nullptr || held->Number == 0) {
      return false;
    }
    user.Permissions[user.OrgID] = TRY(service.GetUserPermissions(ctx, user, {.OthersThanHeld = true}));
    return Evaluate(ctx, user, evaluator);
  }

  bool IsDisabled() const override { return accesscontrol::IsDisabled(cfg); }

  void RegisterScopeAttributeResolver(std::string prefix, ScopeAttributeResolver resolver) override {
    resolvers.AddScopeAttributeResolver(std::move(prefix), std::move(resolver));
  }

 private:
  const setting::Cfg& cfg;
  Service& service;
  const tasks::Clock& clock;
  metrics::Catalogue& metrics;
  const log::Logger logger = log::New("accesscontrol");
  Resolvers resolvers;
};

}  // namespace

std::unique_ptr<AccessControl> ProvideAccessControl(const setting::Cfg& cfg, Service& service, tasks::Clock& clock,
                                                    metrics::Catalogue& metrics) {
  return std::make_unique<ResolvingAccessControl>(cfg, service, clock, metrics);
}

}  // namespace lumeris::accesscontrol
