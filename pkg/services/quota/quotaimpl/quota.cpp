/*
 * Decides whether a target has used up its quota by checking each limit that applies to it, first
 * the server's and then that of an organisation or user. The public calls all end in Ask, which
 * finds the scopes of the target and stops at the first one that says yes. Server limits come from
 * the settings alone, while for an organisation or user the store returns the limit together with
 * the count. Sessions are counted by the token service and follow a rule of their own. The
 * configuration is read anew on every call, so changed settings take effect at once.
 */
#include "pkg/services/quota/quotaimpl/quota.h"

#include "pkg/models/errors.h"
#include "pkg/models/quotas.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user_token_service.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::quota {
namespace {

using models::QuotaScope;

constexpr const char* GlobalScope = "global";
constexpr const char* OrgScope = "org";
constexpr const char* UserScope = "user";

/// In the order in which they are checked; none for an unknown target.
std::vector<QuotaScope> ScopesOf(std::string_view target, const setting::QuotaSettings& limits) {
  const struct {
    std::string_view Target;
    const char* Scope;
    const char* Counted;
    int64_t Limit;
  } rows[] = {
      {"org", GlobalScope, "org", limits.Global.Org},
      {"org", UserScope, "org_user", limits.User.Org},
      {"user", GlobalScope, "user", limits.Global.User},
      {"user", OrgScope, "org_user", limits.Org.User},
      {"dashboard", GlobalScope, "dashboard", limits.Global.Dashboard},
      {"dashboard", OrgScope, "dashboard", limits.Org.Dashboard},
      {"data_source", GlobalScope, "data_source", limits.Global.DataSource},
      {"data_source", OrgScope, "data_source", limits.Org.DataSource},
      {"api_key", GlobalScope, "api_key", limits.Global.ApiKey},
      {"api_key", OrgScope, "api_key", limits.Org.ApiKey},
      {"alert_rule", GlobalScope, "alert_rule", limits.Global.AlertRule},
      {"alert_rule", OrgScope, "alert_rule", limits.Org.AlertRule},
      {"session", GlobalScope, "session", limits.Global.Session},
      {"file", GlobalScope, "file", limits.Global.File},
  };
  std::vector<QuotaScope> scopes;
  for (const auto& row : rows) {
    if (row.Target == target) {
      scopes.push_back({.Name = row.Scope, .Target = row.Counted, .DefaultLimit = row.Limit});
    }
  }
  return scopes;
}

/// What is asked about a limit: whether one more item would exceed it, or whether the present ones do.
enum class Question : uint8_t { Reached, Exceeded };

// A negative limit means no limit. With a limit of 3, three items have reached it but not exceeded
// it, and four have done both. A limit of 0 is reached before there is any item.
bool Answer(Question question, int64_t limit, int64_t used) {
  return limit >= 0 && (question == Question::Reached ? used >= limit : used > limit);
}

class QuotaService final : public Service {
 public:
  QuotaService(sqlstore::Store& store, const setting::Cfg& cfg, models::ActiveTokenService& sessions)
      : store(store), cfg(cfg), sessions(sessions) {}

  Result<bool> QuotaReached(const models::ReqContext& context, std::string_view target) override {
    std::optional<ScopeParameters> parameters;
    // A visitor who is not signed in gets no parameters, so only the server's limits apply.
    if (context.IsSignedIn) {
      parameters = {.OrgID = context.OrgID, .UserID = context.UserID};
    }
    return CheckQuotaReached(context.Ctx(), target, parameters);
  }

  Result<bool> CheckQuotaReached(const Context& ctx, std::string_view target,
                                 const std::optional<ScopeParameters>& parameters) override {
    return Ask(Question::Reached, ctx, target, parameters);
  }

  Result<bool> CheckQuotaExceeded(const Context& ctx, std::string_view target,
                                  const std::optional<ScopeParameters>& parameters) override {
    return Ask(Question::Exceeded, ctx, target, parameters);
  }

 private:
  Result<bool> Ask(Question question, const Context& ctx, std::string_view target,
                   const std::optional<ScopeParameters>& parameters) {
    // This comes before the target is looked up, so with quotas off even an unknown target gives
    // false and nothing is counted.
    if (!cfg.Quota.Enabled) {
      return false;
    }
    const std::vector<QuotaScope> scopes = ScopesOf(target, cfg.Quota);
    // Each known target has at least one row, so an empty list can only mean an unknown one.
    if (scopes.empty()) {
      return models::ErrInvalidQuotaTarget;
    }
    for (const QuotaScope& scope : scopes) {
      logger.Debug("Checking quota", "target", target, "scope", scope);
      // A failed count ends the check with its error and is not taken for a no.
      if (TRY(AskScope(question, ctx, scope, parameters))) {
        return true;
      }
    }
    return false;
  }

  Result<bool> AskScope(Question question, const Context& ctx, const QuotaScope& scope,
                        const std::optional<ScopeParameters>& parameters) {
    if (scope.Name == GlobalScope) {
      return AskServer(question, ctx, scope);
    }
    // Without parameters there is no organisation or user to count for, so the limit is passed
    // over.
    if (!parameters) {
      return false;
    }
    return scope.Name == OrgScope ? AskOrg(question, ctx, scope, parameters->OrgID)
                                  : AskUser(question, ctx, scope, parameters->UserID);
  }

  Result<bool> AskOrg(Question question, const Context& ctx, const QuotaScope& scope, int64_t orgID) {
    // The setting goes along as the default. A limit stored for the organisation takes its place,
    // so the answer must use the limit that comes back and not that of the scope.
    const models::GetOrgQuotaByTargetQuery query{.Target = scope.Target,
                                                 .OrgId = orgID,
                                                 .Default = scope.DefaultLimit,
                                                 .UnifiedAlertingEnabled = cfg.UnifiedAlerting.IsEnabled()};
    const models::OrgQuotaDTO quota = TRY(store.GetOrgQuotaByTarget(ctx, query));
    return Answer(question, quota.Limit, quota.Used);
  }

  Result<bool> AskUser(Question question, const Context& ctx, const QuotaScope& scope, int64_t userID) {
    // Nobody in particular has no quota, so even a limit of 0 does not hold here.
    if (userID == 0) {
      return false;
    }
    const models::GetUserQuotaByTargetQuery query{.Target = scope.Target,
                                                  .UserId = userID,
                                                  .Default = scope.DefaultLimit,
                                                  .UnifiedAlertingEnabled = cfg.UnifiedAlerting.IsEnabled()};
    const models::UserQuotaDTO quota = TRY(store.GetUserQuotaByTarget(ctx, query));
    return Answer(question, quota.Limit, quota.Used);
  }

  Result<bool> AskServer(Question question, const Context& ctx, const QuotaScope& scope) {
    const int64_t limit = scope.DefaultLimit;
    // No count would change the result.
    if (limit <= 0) {
      // A negative limit admits everything and 0 admits nothing, whichever question is asked.
      // Returning here also saves the count, and means that the code below sees only positive
      // limits.
      return limit == 0;
    }
    // Has to follow the check above, so that a session limit of 0 refuses even the first session.
    if (scope.Target == "session") {
      return TooManySessions(ctx, limit);
    }
    const models::GetGlobalQuotaByTargetQuery query{.Target = scope.Target,
                                                    .UnifiedAlertingEnabled = cfg.UnifiedAlerting.IsEnabled()};
    return Answer(question, limit, TRY(store.GetGlobalQuotaByTarget(ctx, query)).Used);
  }

  /// Unlike the other limits, this one admits one more when it is met exactly.
  Result<bool> TooManySessions(const Context& ctx, int64_t limit) {
    const int64_t active = TRY(sessions.ActiveTokenCount(ctx));
    // With a limit of 1, one active session still gives false and two give true. The question
    // plays no part here.
    if (active <= limit) {
      return false;
    }
    logger.Debug("Sessions limit reached", "active", active, "limit", limit);
    return true;
  }

  // The service owns none of these three, so they must outlive it.
  sqlstore::Store& store;
  const setting::Cfg& cfg;
  models::ActiveTokenService& sessions;
  const log::Logger logger = log::New("quota_service");
};

}  // namespace

std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg,
                                        models::ActiveTokenService& sessions) {
  return std::make_unique<QuotaService>(store, cfg, sessions);
}

}  // namespace lumeris::quota
