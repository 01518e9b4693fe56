/*
 * Keeps service accounts as rows of the user table with a mark of their own, each tied to its
 * organisation by a row of org_user that holds the role. Reading and searching start from the join
 * of the two tables, so a person or another organisation's account counts as not found. Creating,
 * changing and deleting touch several rows and run in a transaction, in which the checks come
 * before the writes that rely on them.
 */
#include "pkg/services/sqlstore/accounts.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/services/accesscontrol/filter.h"
#include "pkg/services/org/org.h"
#include "pkg/services/serviceaccounts/accesscontrol.h"
#include "pkg/services/serviceaccounts/database/store.h"
#include "pkg/services/sqlstore/paging.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/sqlstore/unique_index.h"
#include "pkg/setting/cfg.h"

namespace lumeris::serviceaccounts::database {
namespace {

using brelko::builder::Cond;
using brelko::builder::Expr;
using db::DBSession;

// The role comes from the membership, the rest from the user. Profiles and searches share this
// list.
constexpr std::string_view AccountColumns =
    "org_user.user_id,org_user.org_id,org_user.role,user.name,user.login,user.is_disabled";

/// Takes the table of users and the text of true.
constexpr std::string_view StatsSQL = R"(SELECT
  (SELECT COUNT(*) FROM %s WHERE is_service_account = %s) AS serviceaccounts,
  (SELECT COUNT(*) FROM api_key WHERE service_account_id IS NOT NULL) AS serviceaccount_tokens)";

// Refers to org_user of the surrounding query, so it works only inside one that has this table. A
// token without an expiry has NULL there, which is never less than the given time.
constexpr std::string_view HasExpiredTokenSQL =
    "(SELECT count(*) FROM api_key WHERE api_key.service_account_id = org_user.user_id AND api_key.expires < ?) > 0";

std::string IsServiceAccount(const DBSession& session) {
  return text::Format("%s.is_service_account = %s", sqlstore::UserTable(session),
                      session.GetDialect().BooleanStr(true));
}

/// The memberships of an organisation's service accounts, each with its user row.
brelko::Session& Accounts(DBSession& session, int64_t orgID) {
  const std::string users = sqlstore::UserTable(session);
  // The conditions stay on the session that was passed in, and the result is that same session. A
  // caller may therefore go on with either, but must call this again for a second query.
  return session.Table("org_user")
      .Join("INNER", users, text::Format("org_user.user_id=%s.id", users))
      .Where("org_user.org_id = ?", orgID)
      .And(IsServiceAccount(session));
}

Result<ServiceAccountProfileDTO> ReadProfile(DBSession& session, int64_t orgID, int64_t serviceAccountID) {
  auto profile = TRY(Accounts(session, orgID)
                         .Cols(AccountColumns, "user.created", "user.updated")
                         .Get<ServiceAccountProfileDTO>("org_user.user_id = ?", serviceAccountID));
  // Also the case for a person and for an account of another organisation, so the caller can't
  // tell these from an unknown id.
  if (!profile) {
    return ErrServiceAccountNotFound;
  }
  return std::move(*profile);
}

/// Whether a service account of the organisation has the login, or has `other` and this name: another name may also
/// have led to `other`.
Result<bool> HasLogin(DBSession& session, int64_t orgID, const std::string& login, const std::string& other,
                      std::string_view name) {
  // Take "Night Shift" in organisation 5, with "sa-night-shift-5" as `other`. An account named
  // "Night Shift 5" has that login as well, so the login alone doesn't prove a duplicate, and the
  // name is compared too.
  const std::string user = sqlstore::UserTable(session);
  const std::string isTheirs =
      text::Format("(%s.login = ? OR (%s.login = ? AND LOWER(%s.name) = ?))", user, user, user);
  return TRY(Accounts(session, orgID).And(isTheirs, login, other, text::ToLower(name)).Count()) > 0;
}

/// Writes only the columns that the form gives, so that a simultaneous change of the other column is kept.
Result<> UpdateUserRow(DBSession& session, int64_t serviceAccountID, const UpdateServiceAccountForm& form,
                       const Time& now) {
  // Naming the columns also makes an empty or false value count: otherwise enabling an account
  // again, which writes false, could be skipped.
  session.ID(serviceAccountID).Cols("updated");
  if (form.Name) {
    session.Cols("name");
  }
  if (form.IsDisabled) {
    session.Cols("is_disabled");
  }
  // A field that the form leaves out gets a filler here, which is not written because its column
  // isn't named above.
  const user::User changes{.Name = form.Name.value_or(""), .IsDisabled = form.IsDisabled == true, .Updated = now};
  return session.Update(changes).Status();
}

Cond Passing(const ServiceAccountFilter& filter, const Time& now, const log::Logger& logger) {
  if (filter == FilterOnlyExpiredTokens) {
    // In Unix seconds, like the column that it is compared with.
    return Expr(HasExpiredTokenSQL, now.Unix());
  }
  if (filter == FilterOnlyDisabled) {
    return Expr("is_disabled = ?", true);
  }
  if (filter != FilterIncludeAll) {
    // An unknown filter is only logged; the search then goes on as if all accounts were wanted.
    logger.Warn("invalid filter user for service account filtering", "service account search filtering",
                filter.String());
  }
  return {};
}

}  // namespace

std::vector<std::string> ServiceAccountDeletions(const DBSession& session) {
  std::vector<std::string> deletions = sqlstore::UserDeletions(session);
  // The tokens go first, before the rows of the user that they point to. Each statement must have
  // exactly one placeholder, for the account's id.
  deletions.emplace(deletions.begin(), "DELETE FROM api_key WHERE service_account_id = ?");
  return deletions;
}

Result<ServiceAccountDTO> ServiceAccountsStoreImpl::CreateServiceAccount(const Context& ctx, int64_t orgID,
                                                                         const CreateServiceAccountForm& form,
                                                                         const CreateRestFunc& createRest) {
  // "Night Shift" gives "sa-night-shift", and in organisation 5 the second choice is
  // "sa-night-shift-5". Logins are shared by all organisations, so the first may be taken by a
  // stranger.
  const std::string login = "sa-" + text::ReplaceAll(text::ToLower(form.Name), " ", "-");
  const std::string loginOfOrg = text::Format("%s-%d", login, orgID);
  const roletype::RoleType role = form.Role.value_or(roletype::RoleViewer);

  const Result<user::User> created =
      services.SQLStore.FromSharedTransaction(ctx, [&](const Context& transaction) -> Result<user::User> {
        // A function because the answer can change: it is asked before the first insertion and
        // again if that fails.
        const auto isOwn = [&] {
          return HasLogin(*db::CarriedTransaction(transaction), orgID, login, loginOfOrg, form.Name);
        };
        // Without this check a second "bot" in the same organisation would quietly get the other
        // login instead of being refused.
        if (TRY(isOwn())) {
          return user::ErrUserAlreadyExists;
        }
        user::CreateUserCommand command{
            .Login = login, .Name = form.Name, .OrgID = orgID, .IsDisabled = form.IsDisabled.value_or(false)};
        // Not wrapped in TRY, since a login that is taken is no failure yet.
        Result<user::User> account = InsertAccount(transaction, command, role);
        // Somebody else has the login, of whom the organisation needn't learn: the account gets the other one.
        if (account.Is(user::ErrUserAlreadyExists) && !TRY(isOwn())) {
          command.Login = loginOfOrg;
          account = InsertAccount(transaction, command, role);
        }
        // Runs inside the transaction, so if the callback fails, the user and the membership are
        // undone with it.
        if (account && createRest) {
          TRY(createRest(transaction, account->ID));
        }
        return account;
      });
  // Another request of the organisation may have taken `loginOfOrg` just before.
  if (created.Is(user::ErrUserAlreadyExists) ||
      (!created && sqlstore::IsTaken(services.SQLStore.GetDialect(), created.Err(), "login"))) {
    // A taken login shows up in two ways, as the error of the user store or as a breach of the
    // unique index, and both get the same answer.
    return ErrServiceAccountAlreadyExists;
  }
  const user::User account = TRY_OR(created, errors::Format("failed to create service account: %w", error));
  // The role is taken from the local variable because the user row doesn't hold it.
  return ServiceAccountDTO{.Id = account.ID,
                           .Name = account.Name,
                           .Login = account.Login,
                           .OrgId = orgID,
                           .IsDisabled = account.IsDisabled,
                           .Role = role.String()};
}

// Writes the user first, as the membership needs its id. The command is a copy, so the caller can
// use its own again with another login.
Result<user::User> ServiceAccountsStoreImpl::InsertAccount(const Context& ctx, user::CreateUserCommand command,
                                                           const roletype::RoleType& role) {
  command.IsServiceAccount = true;
  // The set-up goes by [users] auto_assign_org, and without it would found an organisation for the account.
  command.SkipOrgSetup = true;
  user::User account = TRY(services.SQLStore.CreateUser(ctx, command));
  // This also writes the organisation into the user row.
  TRY(services.Orgs.AddOrgUser(
      ctx, {.Role = role, .OrgId = command.OrgID, .UserId = account.ID, .AllowAddingServiceAccount = true}));
  return account;
}

Result<ServiceAccountProfileDTO> ServiceAccountsStoreImpl::UpdateServiceAccount(const Context& ctx, int64_t orgID,
                                                                                int64_t serviceAccountID,
                                                                                const UpdateServiceAccountForm& form) {
  return services.SQLStore.FromTransaction(ctx, [&](DBSession& session) -> Result<ServiceAccountProfileDTO> {
    // Fails before anything is written if the account isn't the organisation's. The profile is
    // then brought up to date in memory instead of being read again.
    ServiceAccountProfileDTO profile = TRY(ReadProfile(session, orgID, serviceAccountID));
    const Time now = services.Clock.Now();
    // The role is in the membership, so changing it alone leaves the user row as it is. An empty
    // form writes nothing and returns the present profile.
    if (form.Role) {
      TRY(session.Where("org_id = ? AND user_id = ?", orgID, serviceAccountID)
              .Update(models::OrgUser{.Role = *form.Role, .Updated = now}));
      profile.Role = form.Role->String();
    }
    if (form.Name || form.IsDisabled) {
      TRY(UpdateUserRow(session, serviceAccountID, form, now));
      profile.Name = form.Name.value_or(profile.Name);
      profile.IsDisabled = form.IsDisabled.value_or(profile.IsDisabled);
    }
    return profile;
  });
}

Result<> ServiceAccountsStoreImpl::DeleteServiceAccount(const Context& ctx, int64_t orgID, int64_t serviceAccountID) {
  return services.SQLStore.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    // Must come first: the deletions go by the user's id alone and would remove a person or
    // another organisation's account just as well.
    TRY(CheckAccount(session, orgID, serviceAccountID));
    return DeleteAccountRows(session, serviceAccountID);
  });
}

Result<> ServiceAccountsStoreImpl::CheckAccount(DBSession& session, int64_t orgID, int64_t serviceAccountID) {
  // Goes by the organisation in the user row, which adding the membership has filled in, so no
  // join is needed.
  session.Where("org_id = ? and id = ? and is_service_account = ?", orgID, serviceAccountID, true);
  if (!TRY(session.Exist(user::User{}))) {
    return ErrServiceAccountNotFound;
  }
  return {};
}

Result<> ServiceAccountsStoreImpl::DeleteAccountRows(DBSession& session, int64_t serviceAccountID) {
  for (const std::string& deletion : ServiceAccountDeletions(session)) {
    // Stops at the first failure. The caller has to supply a transaction, or the rows deleted so
    // far would stay deleted.
    TRY(session.Exec(deletion, serviceAccountID));
  }
  return {};
}

Result<ServiceAccountProfileDTO> ServiceAccountsStoreImpl::RetrieveServiceAccount(const Context& ctx, int64_t orgID,
                                                                                  int64_t serviceAccountID) {
  return services.SQLStore.FromSession(
      ctx, [&](DBSession& session) { return ReadProfile(session, orgID, serviceAccountID); });
}

Result<int64_t> ServiceAccountsStoreImpl::RetrieveServiceAccountIdByName(const Context& ctx, int64_t orgID,
                                                                         std::string_view name) {
  return services.SQLStore.FromSession(ctx, [&](DBSession& session) -> Result<int64_t> {
    // Compares the name as it was given, not the login made from it.
    const auto account = TRY(
        session.Where("name = ? AND org_id = ?", name, orgID).Cols("id").Get<user::User>(IsServiceAccount(session)));
    if (!account) {
      return ErrServiceAccountNotFound;
    }
    return account->ID;
  });
}

Result<SearchServiceAccountsResult> ServiceAccountsStoreImpl::SearchOrgServiceAccounts(
    const Context& ctx, const SearchServiceAccountsQuery& query, const user::SignedInUser& reader) {
  Cond condition = Passing(query.Filter, services.Clock.Now(), logger);
  // The reader's scopes become part of the query, so pages and total count only what she may read.
  // With access control off, the reader isn't looked at.
  if (services.Cfg.RBACEnabled) {
    const auto readable = TRY(accesscontrol::Filter(&reader, "org_user.user_id", ScopeIDPrefix, {ActionRead}));
    condition.AndWith(Expr(readable.Where, readable.Args));
  }
  return services.SQLStore.FromReadTransaction(ctx, [&](DBSession& session) -> Result<SearchServiceAccountsResult> {
    // Kept apart from the session because both the page and the total need it.
    const Cond matching = condition.And(sqlstore::UserContains(session, query.Query));
    SearchServiceAccountsResult result{.Page = query.Page, .PerPage = query.PerPage};
    Accounts(session, query.OrgID).And(matching);
    // With 0 or less, all matching accounts are returned.
    if (query.PerPage > 0) {
      session.Limit(query.PerPage, sqlstore::PageOffset(query.PerPage, query.Page));
    }
    // A fixed order is needed for paging; without one, an account could appear on two pages or on
    // none.
    TRY(session.Cols(AccountColumns).Asc("user.email", "user.login").Find(result.ServiceAccounts));
    // Builds the query afresh, without the limit: with three accounts and two to a page, page 2
    // has one entry and the total is still 3.
    result.TotalCount = TRY(Accounts(session, query.OrgID).And(matching).Count());
    return result;
  });
}

Result<Stats> ServiceAccountsStoreImpl::GetUsageMetrics(const Context& ctx) {
  return services.SQLStore.FromSession(ctx, [](DBSession& session) -> Result<Stats> {
    // Neither count is limited to an organisation, and expired tokens are counted as well.
    const std::string counts =
        text::Format(StatsSQL, sqlstore::UserTable(session), session.GetDialect().BooleanStr(true));
    Stats stats;
    TRY(session.SQL(counts).Get(stats));
    return stats;
  });
}

}  // namespace lumeris::serviceaccounts::database
