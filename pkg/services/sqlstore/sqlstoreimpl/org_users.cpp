/*
 * Keeps the memberships that tie users to organisations, and lists the members of an organisation.
 * The writing methods run in one transaction: they lock first, then change rows, and return an
 * error when a rule is broken, which also undoes what was already written. Adding and removing
 * also keep the account's current organisation among those it belongs to. Both listings share one
 * join and one reader, and differ in columns, paging and total.
 */
#include <algorithm>

#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/org_user.h"
#include "pkg/services/accesscontrol/actions.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/strings.h"

namespace lumeris::sqlstore {
namespace {

using brelko::builder::Cond;
using brelko::builder::Expr;

// GetOrgUsers asks for three more columns on top of these; SearchOrgUsers does not fetch them.
constexpr std::string_view MemberColumns =
    "org_user.org_id,org_user.user_id,user.email,user.name,user.login,org_user.role,user.last_seen_at";

// Adds the condition to the session, for the statement chained onto it. The column names are
// unqualified, so it suits statements on org_user alone, not the joins below.
brelko::Session& Membership(DBSession& session, int64_t orgID, int64_t userID) {
  return session.Where("org_id=? AND user_id=?", orgID, userID);
}

// The inner join drops memberships whose organisation row is gone. No order is asked for, so a
// caller that takes the first id gets whichever the database returns first.
Result<std::vector<int64_t>> OrgsOfUser(DBSession& session, int64_t userID) {
  return session.Table("org_user")
      .Join("INNER", "org", "org_user.org_id=org.id")
      .Where("org_user.user_id=?", userID)
      .Cols("org_user.org_id")
      .Find<int64_t>();
}

// Compares with the current organisation in `account` as it was read, so later changes to the row
// do not show here. An empty list gives false.
bool WorksInOneOf(const user::User& account, const std::vector<int64_t>& orgIDs) {
  return std::ranges::find(orgIDs, account.OrgID) != orgIDs.end();
}

/// Removes a membership with what the user had through it, and returns whether there was one.
Result<bool> DeleteMembership(DBSession& session, int64_t orgID, int64_t userID) {
  const int64_t removed = TRY(Membership(session, orgID, userID).Delete(models::OrgUser{}));
  // The table names come from this fixed list, since a name cannot be a bound parameter; the ids
  // are bound. These deletes also run when there was no membership.
  for (const std::string_view table : {"dashboard_acl", "team_member", "query_history_star"}) {
    TRY(session.Exec(text::Format("DELETE FROM %s WHERE org_id=? and user_id = ?", table), orgID, userID));
  }
  // Takes the user before the organisation, the reverse of Membership. Both are int64_t, so the
  // compiler would not notice a swap.
  TRY(DeleteGrantsToUser(session, userID, orgID));
  return removed > 0;
}

// Turns the reader's permissions into a condition on org_user.user_id: the scope users:id:5 admits
// the row with user_id 5. A reader without the permission yields an error instead of an empty
// list.
Result<Cond> ReadableBy(const user::SignedInUser* reader) {
  const auto readable =
      TRY(accesscontrol::Filter(reader, "org_user.user_id", "users:id:", {accesscontrol::ActionOrgUsersRead}));
  return Expr(readable.Where, readable.Args);
}

// Leaves the session open for columns and a limit. The statement that ends the chain uses it up,
// so a second statement needs a second call.
brelko::Session& Members(DBSession& session, int64_t orgID, const Cond& condition) {
  const std::string users = UserTable(session);
  return session.Table("org_user")
      .Join("INNER", users, text::Format("org_user.user_id=%s.id", users))
      .Where("org_user.org_id = ?", orgID)
      .And(NotServiceAccountFilter(session))
      .And(condition);
}

// The login breaks ties between equal addresses, which keeps pages steady. The age is not stored
// but worked out here, for all rows against the same `now`.
Result<std::vector<models::OrgUserDTO>> ReadMembers(brelko::Session& members, const Time& now) {
  auto found = TRY(members.Asc("user.email", "user.login").Find<models::OrgUserDTO>());
  for (models::OrgUserDTO& member : found) {
    member.LastSeenAtAge = util::GetAgeString(member.LastSeenAt, now);
  }
  return found;
}

}  // namespace

Result<> SQLStore::AddOrgUser(const Context& ctx, const models::AddOrgUserCommand& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    const std::string allowed = command.AllowAddingServiceAccount ? "" : NotServiceAccountFilter(session);
    // Or the membership could outlive an account that is being deleted.
    session.ForUpdate();
    // Unless the command allows service accounts, one is reported as an unknown user. This check
    // comes first, so with both ids unknown the caller learns of the user.
    const auto account = TRY(session.ID(command.UserId).Get<user::User>(allowed));
    if (!account) {
      return user::ErrUserNotFound;
    }
    if (TRY(Membership(session, command.OrgId, command.UserId).Exist(models::OrgUser{}))) {
      return models::ErrUserAlreadyInOrganization;
    }
    if (!TRY(OrgExists(session, command.OrgId))) {
      return models::ErrOrganizationNotFound;
    }

    // What an earlier membership has left must not come back, such as a grant at the very moment when it ended.
    TRY(DeleteGrantsToUser(session, command.UserId, command.OrgId));
    const Time now = clock.Now();
    TRY(session.Insert(models::OrgUser{
        .OrgId = command.OrgId, .UserId = command.UserId, .Role = command.Role, .Created = now, .Updated = now}));
    // Runs after the insert, so the new organisation is in the list. An account that has left
    // everything has OrgID 0, which is in no list, and so moves to the new one.
    if (WorksInOneOf(*account, TRY(OrgsOfUser(session, command.UserId)))) {
      return {};
    }
    return SetUsingOrgInTransaction(session, command.UserId, command.OrgId);
  });
}

Result<> SQLStore::UpdateOrgUser(const Context& ctx, const models::UpdateOrgUserCommand& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Comes before the membership is read, and is the same lock that RemoveOrgUser takes, as both
    // can cost an organisation its last administrator.
    TRY(LockOrgAdmins(session, command.OrgId));
    const auto membership = TRY(Membership(session, command.OrgId, command.UserId).Get<models::OrgUser>());
    if (!membership) {
      return models::ErrOrganizationUserNotFound;
    }
    TRY(session.ID(membership->Id).Update(models::OrgUser{.Role = command.Role, .Updated = clock.Now()}));
    // Looks at the state after the update; an error here takes the new role back with the
    // transaction.
    return ValidateOneAdminLeftInOrg(session, command.OrgId);
  });
}

Result<models::RemoveOrgUserResult> SQLStore::RemoveOrgUser(const Context& ctx,
                                                            const models::RemoveOrgUserCommand& command) {
  return FromTransaction(ctx, [&](DBSession& session) -> Result<models::RemoveOrgUserResult> {
    // The account may be written or deleted below, and may be a server administrator's.
    TRY(LockServerAdmins(session));
    TRY(LockOrgAdmins(session, command.OrgId));
    // Somebody who is being added elsewhere is not orphaned. MySQL shows the present rows only to locking reads.
    session.ForUpdate();
    // A service account is refused as an unknown user. The copy is taken before the removal, and
    // its OrgID and IsAdmin are judged below.
    const user::User account = TRY(GetOrdinaryUser(session, command.UserId));
    const bool wasMember = TRY(DeleteMembership(session, command.OrgId, command.UserId));
    TRY(ValidateOneAdminLeftInOrg(session, command.OrgId));

    session.ForUpdate();
    const std::vector<int64_t> remaining = TRY(OrgsOfUser(session, command.UserId));
    // The administrator of an organisation has no say over an account that never belonged to it.
    const bool isOrphaned = remaining.empty() && wasMember;
    // Applies whether or not deletion was asked for. The error also restores the membership
    // removed above.
    if (isOrphaned && account.IsAdmin && !command.MayDeleteServerAdmin) {
      return models::ErrServerAdminOrphaned;
    }
    if (isOrphaned && command.ShouldDeleteOrphanedUser) {
      TRY(DeleteUserInTransaction(session, command.UserId));
      return models::RemoveOrgUserResult{.UserWasDeleted = true};
    }
    // Leaving organisation 1 while working there, with 2 remaining, moves the account to 2. With
    // nothing remaining it gets 0.
    if (!WorksInOneOf(account, remaining)) {
      TRY(SetUsingOrgInTransaction(session, command.UserId, remaining.empty() ? 0 : remaining.front()));
    }
    return models::RemoveOrgUserResult{};
  });
}

Result<std::vector<models::OrgUserDTO>> SQLStore::GetOrgUsers(const Context& ctx,
                                                              const models::GetOrgUsersQuery& query) {
  // Goes on with a warning: where access control is enforced, ReadableBy then fails with missing
  // permissions, and elsewhere no user is needed.
  if (query.User == nullptr) {
    logger.Warn("Query user not set for filtering.");
  }
  // A UserID of 0 means no restriction to one user.
  Cond condition = query.UserID != 0 ? Expr("org_user.user_id = ?", query.UserID) : Cond();
  if (cfg.RBACEnabled && !query.DontEnforceAccessControl) {
    condition.AndWith(TRY(ReadableBy(query.User)));
  }
  return FromSession(ctx, [&](DBSession& session) {
    Members(session, query.OrgId, condition.And(UserContains(session, query.Query)));
    // A limit of 0 or less lists everybody.
    if (query.Limit > 0) {
      session.Limit(query.Limit);
    }
    return ReadMembers(session.Cols(MemberColumns, "user.created", "user.updated", "user.is_disabled"), clock.Now());
  });
}

Result<models::SearchOrgUsersQueryResult> SQLStore::SearchOrgUsers(const Context& ctx,
                                                                   const models::SearchOrgUsersQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<models::SearchOrgUsersQueryResult> {
    Cond condition = UserContains(session, query.Query);
    if (cfg.RBACEnabled) {
      condition.AndWith(TRY(ReadableBy(query.User)));
    }
    if (query.Limit > 0) {
      // Set before the page is read, and used up by it. Page 2 with a limit of 2 skips two members
      // and starts at the third.
      session.Limit(query.Limit, PageOffset(query.Limit, query.Page));
    }
    models::SearchOrgUsersQueryResult found;
    found.OrgUsers = TRY(ReadMembers(Members(session, query.OrgID, condition).Cols(MemberColumns), clock.Now()));
    // The join is built anew because reading the page ended the first statement. Without the limit
    // it counts all matches: 3 members give a total of 3, though page 2 holds one.
    found.TotalCount = TRY(Members(session, query.OrgID, condition).Count());
    return found;
  });
}

}  // namespace lumeris::sqlstore
