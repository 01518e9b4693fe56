/*
 * Reads and stores quotas for organisations and users, and counts what is used of them. A limit
 * stored for an owner takes precedence over the configured one, which fills in where none is
 * stored. Use is not kept anywhere but counted from the tables on each request, with a target
 * doubling as the table's name. The server-wide quota has no stored limit here and takes its limit
 * from the query.
 */
#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/models/quotas.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

/// An organisation or a user; the other id is 0.
struct Owner {
  int64_t OrgId = 0;
  int64_t UserId = 0;
};

// Matches both ids, the unused one as 0. Matching one alone could mix quotas of organisations with
// those of users.
brelko::Session& QuotasOf(DBSession& session, Owner owner) {
  return session.Where("org_id=? AND user_id=?", owner.OrgId, owner.UserId);
}

// Judges by whether a row exists, not by its value, so a stored limit of 0 also overrides the
// configured one.
Result<int64_t> LimitOf(DBSession& session, Owner owner, std::string_view target, int64_t configured) {
  const auto stored = TRY(QuotasOf(session, owner).Get<models::Quota>("target=?", target));
  return stored ? stored->Limit : configured;
}

// Takes the configured map by value because it strikes out the targets that are stored. With 10
// configured for a and 20 for b, and 5 stored for a, the result is a with 5, then b with 20.
Result<std::vector<models::Quota>> LimitsOf(DBSession& session, Owner owner, setting::QuotaMap configured) {
  auto quotas = TRY(QuotasOf(session, owner).Find<models::Quota>());
  for (const models::Quota& stored : quotas) {
    configured.erase(stored.Target);
  }
  // What is left has no stored row. These entries carry just target and limit, without owner or
  // times.
  for (const auto& [target, limit] : configured) {
    quotas.push_back({.Target = target, .Limit = limit});
  }
  return quotas;
}

// Looks first and then updates or inserts, so it belongs inside a transaction, as both callers
// have it.
Result<> StoreLimit(DBSession& session, Owner owner, std::string_view target, int64_t limit, const Time& now) {
  const models::Quota quota{.OrgId = owner.OrgId,
                            .UserId = owner.UserId,
                            .Target = std::string(target),
                            .Limit = limit,
                            .Created = now,
                            .Updated = now};
  if (const auto stored = TRY(QuotasOf(session, owner).Get<models::Quota>("target=?", target))) {
    // Names the columns so that the Created value set above does not overwrite the time of the
    // first storing.
    return session.ID(stored->Id).Cols("limit", "updated").Update(quota).Status();
  }
  return session.Insert(quota).Status();
}

/// Counts the rows that take up a quota.
class Usage {
 public:
  // Says whether folders, which are rows of the dashboard table too, take up the dashboard quota.
  // It has no effect on other targets.
  enum class Folders : uint8_t { Counted, LeftOut };

  // Holds a reference to the session, so it must not outlive the callback that received it.
  Usage(DBSession& session, bool unifiedAlerting) : session(session), unifiedAlerting(unifiedAlerting) {}

  Result<int64_t> OfOrg(std::string_view target, int64_t orgID, Folders folders) {
    std::string clause = " WHERE org_id=?";
    if (target == "org_user") {
      // Service accounts have membership rows as well, but take up no quota; the subquery keeps
      // the others.
      clause += text::Format(" AND user_id IN (SELECT id FROM %s WHERE %s)", UserTable(session),
                             NotServiceAccountFilter(session));
    } else if (target == "dashboard" && folders == Folders::LeftOut) {
      clause += " AND is_folder=" + False();
    }
    return Count(target, clause, {orgID});
  }

  Result<int64_t> OfUser(std::string_view target, int64_t userID) {
    return Count(target, " WHERE user_id=?", {userID});
  }

  Result<int64_t> OfServer(std::string_view target) {
    // Paths that end in a slash are not counted as files.
    if (target == "file") {
      return Count(target, " WHERE path NOT LIKE '%/'");
    }
    // Folders are left out of the server's count, with no choice as in OfOrg.
    if (target == "dashboard") {
      return Count(target, " WHERE is_folder=" + False());
    }
    if (target == "user") {
      return Count(target, " WHERE is_service_account=" + False());
    }
    return Count(target, "");
  }

 private:
  // Databases write boolean literals differently, so the dialect supplies the text.
  std::string False() const { return session.GetDialect().BooleanStr(false); }

  Result<int64_t> Count(std::string_view target, std::string_view clause, const sql::Values& args = {}) {
    int64_t count = 0;
    // With unified alerting off, alert rules count as 0 and their table is not queried.
    if (target != "alert_rule" || unifiedAlerting) {
      // The target goes into the statement as an identifier, which cannot be a bound parameter.
      // Quoting also makes a reserved word such as user usable as a table name.
      const std::string table = session.GetDialect().Quote(target);
      // The clause is an argument of Format, not part of its pattern, so the % in the LIKE clause
      // stays as it is. Values in `args` must follow the order of its question marks.
      TRY(session.SQL(text::Format("SELECT COUNT(*) AS count FROM %s%s", table, clause), args).Get(count));
    }
    return count;
  }

  DBSession& session;
  const bool unifiedAlerting;
};

}  // namespace

Result<models::OrgQuotaDTO> SQLStore::GetOrgQuotaByTarget(const Context& ctx,
                                                          const models::GetOrgQuotaByTargetQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<models::OrgQuotaDTO> {
    const Owner owner{.OrgId = query.OrgId};
    const int64_t limit = TRY(LimitOf(session, owner, query.Target, query.Default));
    Usage usage(session, query.UnifiedAlertingEnabled);
    // Leaves folders out, whereas GetOrgQuotas counts them: with 3 dashboards and 2 folders this
    // method reports 3 used, and that one 5.
    const int64_t used = TRY(usage.OfOrg(query.Target, query.OrgId, Usage::Folders::LeftOut));
    return models::OrgQuotaDTO{query.OrgId, query.Target, limit, used};
  });
}

Result<std::vector<models::OrgQuotaDTO>> SQLStore::GetOrgQuotas(const Context& ctx,
                                                                const models::GetOrgQuotasQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<std::vector<models::OrgQuotaDTO>> {
    const Owner owner{.OrgId = query.OrgId};
    // One counter serves all targets, but each target costs a query of its own, apart from alert
    // rules while unified alerting is off.
    Usage usage(session, query.UnifiedAlertingEnabled);
    std::vector<models::OrgQuotaDTO> quotas;
    for (const models::Quota& quota : TRY(LimitsOf(session, owner, cfg.Quota.Org.ToMap()))) {
      const int64_t used = TRY(usage.OfOrg(quota.Target, query.OrgId, Usage::Folders::Counted));
      quotas.push_back({query.OrgId, quota.Target, quota.Limit, used});
    }
    return quotas;
  });
}

Result<> SQLStore::UpdateOrgQuota(const Context& ctx, const models::UpdateOrgQuotaCmd& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Checked in the same transaction as the write, so that no limit is stored for an unknown
    // organisation.
    if (!TRY(OrgExists(session, command.OrgId))) {
      return models::ErrOrganizationNotFound;
    }
    return StoreLimit(session, {.OrgId = command.OrgId}, command.Target, command.Limit, clock.Now());
  });
}

// Does not check that the user exists: without a stored limit, an unknown id gets the default from
// the query.
Result<models::UserQuotaDTO> SQLStore::GetUserQuotaByTarget(const Context& ctx,
                                                            const models::GetUserQuotaByTargetQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<models::UserQuotaDTO> {
    const Owner owner{.UserId = query.UserId};
    const int64_t limit = TRY(LimitOf(session, owner, query.Target, query.Default));
    const int64_t used = TRY(Usage(session, query.UnifiedAlertingEnabled).OfUser(query.Target, query.UserId));
    return models::UserQuotaDTO{query.UserId, query.Target, limit, used};
  });
}

Result<std::vector<models::UserQuotaDTO>> SQLStore::GetUserQuotas(const Context& ctx,
                                                                  const models::GetUserQuotasQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<std::vector<models::UserQuotaDTO>> {
    const Owner owner{.UserId = query.UserId};
    Usage usage(session, query.UnifiedAlertingEnabled);
    std::vector<models::UserQuotaDTO> quotas;
    // Takes its defaults from the user section of the configuration, where GetUserQuotaByTarget
    // takes one from its caller.
    for (const models::Quota& quota : TRY(LimitsOf(session, owner, cfg.Quota.User.ToMap()))) {
      const int64_t used = TRY(usage.OfUser(quota.Target, query.UserId));
      quotas.push_back({query.UserId, quota.Target, quota.Limit, used});
    }
    return quotas;
  });
}

Result<> SQLStore::UpdateUserQuota(const Context& ctx, const models::UpdateUserQuotaCmd& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // As for organisations, an unknown id is refused before anything is stored.
    if (!TRY(session.Where("id=?", command.UserId).Exist(user::User{}))) {
      return user::ErrUserNotFound;
    }
    return StoreLimit(session, {.UserId = command.UserId}, command.Target, command.Limit, clock.Now());
  });
}

// Passes the caller's default through as the limit, so the database is asked for the count alone.
Result<models::GlobalQuotaDTO> SQLStore::GetGlobalQuotaByTarget(const Context& ctx,
                                                                const models::GetGlobalQuotaByTargetQuery& query) {
  const int64_t used = TRY(FromSession(
      ctx, [&](DBSession& session) { return Usage(session, query.UnifiedAlertingEnabled).OfServer(query.Target); }));
  return models::GlobalQuotaDTO{query.Target, query.Default, used};
}

}  // namespace lumeris::sqlstore
