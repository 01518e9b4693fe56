#include "pkg/models/user.h"

#include <algorithm>
#include <array>

#include "base/localcache/cache.h"
#include "base/tasks/clock.h"
#include "base/text/unicode.h"
#include "pkg/events/events.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/failed_logins.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/setting/cfg.h"

namespace lumeris::sqlstore {
namespace {

/// Accounts from before logins ignored case may differ in case alone; it would be a guess which of them is meant. Those
/// that differ in the case of letters beyond ASCII are each found by their own spelling, and go on as they are. But a
/// change must not make more of them: `before` is the account without the change.
Result<> CheckLoginConflict(DBSession& session, const setting::Cfg& cfg, const user::User& account,
                            const std::optional<user::User>& before = {}) {
  if (!cfg.CaseInsensitiveLogin) {
    return {};
  }
  session.Where("LOWER(email)=LOWER(?) OR LOWER(login)=LOWER(?)", account.Email, account.Login);
  std::vector<user::User> alike = TRY(session.Find<user::User>());
  std::erase_if(alike, [&](const user::User& other) {
    return std::ranges::none_of(std::array{&user::User::Email, &user::User::Login}, [&](const auto field) {
      const bool isTaken = before && (*before).*field != account.*field;
      return SpellingOf(other.*field, account.*field) <= (isTaken ? Spelling::OtherCase : Spelling::OtherCaseOfAscii);
    });
  });
  if (alike.size() > 1) {
    return errors::Of(user::ErrCaseInsensitiveLoginConflict{std::move(alike)});
  }
  return {};
}

struct IdentityColumn {
  std::string_view Name;
  std::string user::User::* Field;
};

constexpr IdentityColumn Email{"email", &user::User::Email};
constexpr IdentityColumn Login{"login", &user::User::Login};

/// The user who has the value in the first of the columns in which anybody has it. SQLite once told addresses apart
/// that differ in the case of letters beyond ASCII, so there such an address gives way to a login that is written like
/// the value. On other databases, that would let the login's owner take the place of the address's.
Result<user::User> FindUser(DBSession& session, const setting::Cfg& cfg, std::string_view value,
                            std::initializer_list<IdentityColumn> columns) {
  const bool toldCaseApart = session.GetDialect().DriverName() == migrator::SQLite;
  std::optional<user::User> account;
  for (const IdentityColumn& column : columns) {
    const auto equal = TRY(UserIdentifiedBy(column.Name, value, cfg.CaseInsensitiveLogin));
    session.Where(NotServiceAccountFilter(session)).And(equal.Text, equal.Args);
    std::vector<user::User> candidates = TRY(session.Find<user::User>());
    const auto found = FindIdentity(candidates, value, column.Field);
    if (found == candidates.end()) {
      continue;
    }
    const bool isCertain = !toldCaseApart || SpellingOf((*found).*column.Field, value) < Spelling::OtherCase;
    if (isCertain || !account) {
      account = std::move(*found);
    }
    if (isCertain) {
      break;
    }
  }
  if (!account) {
    return user::ErrUserNotFound;
  }
  TRY(CheckLoginConflict(session, cfg, *account));
  return std::move(*account);
}

brelko::Session& OrdinaryUser(DBSession& session, int64_t userID) {
  return session.ID(userID).Where(NotServiceAccountFilter(session));
}

/// What `IsSelfNamed` becomes with the changes. `before` must be locked, as it is while an external identity is linked
/// to the account: who could still rename an account that has just become somebody else's would get it by an identity
/// of his own.
Result<bool> IsSelfNamedAfter(DBSession& session, const setting::Cfg& cfg, const user::User& before,
                              const user::User& changes, bool isOwnChange) {
  const auto keeps = [&](std::string_view stored, std::string_view given) {
    return given.empty() || IsSameLogin(cfg, stored, given);
  };
  if (keeps(before.Login, changes.Login) && keeps(before.Email, changes.Email)) {
    return before.IsSelfNamed;
  }
  if (isOwnChange && TRY(session.Table("user_auth").Where("user_id=?", before.ID).Exist())) {
    return user::ErrHasExternalLogin;
  }
  return isOwnChange && !before.IsAdmin;
}

}  // namespace

Result<user::User> SQLStore::GetUserById(const Context& ctx, const models::GetUserByIdQuery& query) {
  return FromSession(ctx, [&](DBSession& session) -> Result<user::User> {
    user::User account = TRY(GetOrdinaryUser(session, query.Id));
    TRY(CheckLoginConflict(session, cfg, account));
    return account;
  });
}

Result<user::User> SQLStore::GetUserByLogin(const Context& ctx, const models::GetUserByLoginQuery& query) {
  return FromSession(ctx, [&](DBSession& session) {
    return query.LoginOrEmail.contains('@') ? FindUser(session, cfg, query.LoginOrEmail, {Email, Login})
                                            : FindUser(session, cfg, query.LoginOrEmail, {Login});
  });
}

Result<user::User> SQLStore::GetUserByEmail(const Context& ctx, const models::GetUserByEmailQuery& query) {
  return FromSession(ctx, [&](DBSession& session) { return FindUser(session, cfg, query.Email, {Email}); });
}

Result<models::UserProfileDTO> SQLStore::GetUserProfile(const Context& ctx, const models::GetUserProfileQuery& query) {
  const user::User account =
      TRY(FromSession(ctx, [&](DBSession& session) { return GetOrdinaryUser(session, query.UserId); }));
  return models::UserProfileDTO{
      .Id = account.ID,
      .Email = account.Email,
      .Name = account.Name,
      .Login = account.Login,
      .Theme = account.Theme,
      .OrgId = account.OrgID,
      .IsZephrinAdmin = account.IsAdmin,
      .IsDisabled = account.IsDisabled,
      .UpdatedAt = account.Updated,
      .CreatedAt = account.Created,
  };
}

Result<std::vector<models::UserOrgDTO>> SQLStore::GetUserOrgList(const Context& ctx,
                                                                 const models::GetUserOrgListQuery& query) {
  auto orgs = TRY(FromSession(ctx, [&](DBSession& session) {
    const std::string users = UserTable(session);
    return session.Table("org_user")
        .Join("INNER", "org", "org_user.org_id=org.id")
        .Join("INNER", users, text::Format("org_user.user_id=%s.id", users))
        .Where("org_user.user_id=?", query.UserId)
        .And(NotServiceAccountFilter(session))
        .Cols("org.name", "org_user.role", "org_user.org_id")
        .Find<models::UserOrgDTO>();
  }));
  // Sorted here, because the servers' collations differ.
  std::ranges::sort(orgs, {},
                    [](const models::UserOrgDTO& org) { return std::pair(text::ToLower(org.Name), org.Name); });
  return orgs;
}

Result<> SQLStore::UpdateUser(const Context& ctx, const models::UpdateUserCommand& command) {
  user::User changes{
      .Email = cfg.CaseInsensitiveLogin ? LowerIdentity(command.Email) : command.Email,
      .Name = command.Name,
      .Login = cfg.CaseInsensitiveLogin ? LowerIdentity(command.Login) : command.Login,
      .Theme = command.Theme,
      .Updated = clock.Now(),
  };
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    session.ForUpdate();
    const auto before = TRY(OrdinaryUser(session, command.UserId).Get<user::User>());
    if (before) {
      changes.IsSelfNamed = TRY(IsSelfNamedAfter(session, cfg, *before, changes, command.IsOwnChange));
    }
    if (before && command.IsOwnChange && !changes.Email.empty() && !IsSameLogin(cfg, before->Email, changes.Email)) {
      TRY(CheckIsNobodysLogin(session, changes.Email, before->ID));
    }
    TRY(OrdinaryUser(session, command.UserId).MustCols("is_self_named").Update(changes));
    TRY(CheckLoginConflict(session, cfg, changes, before));
    session.PublishAfterCommit(events::UserUpdated{.Timestamp = changes.Updated,
                                                   .Id = command.UserId,
                                                   .Name = changes.Name,
                                                   .Login = changes.Login,
                                                   .Email = changes.Email});
    return {};
  });
}

Result<> SQLStore::CheckIsNobodysLogin(DBSession& session, std::string_view email, int64_t userID) const {
  Result<user::User> holder = FindUser(session, cfg, email, {Login});
  if (holder.Is(user::ErrUserNotFound) || (holder && holder->ID == userID)) {
    return {};
  }
  user::User other = TRY(std::move(holder));
  return errors::Of(user::ErrCaseInsensitiveLoginConflict{{std::move(other)}});
}

Result<> SQLStore::ChangeUserPassword(const Context& ctx, const models::ChangeUserPasswordCommand& command) {
  const user::User changes{.Password = command.NewPassword, .Updated = clock.Now()};
  return WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
    session.ForUpdate();
    const auto before = TRY(OrdinaryUser(session, command.UserId).Get<user::User>());
    if (!before) {
      return {};
    }
    if (command.ReplacedHash && before->Password != *command.ReplacedHash) {
      return user::ErrPasswordReplaced;
    }
    TRY(OrdinaryUser(session, command.UserId).Cols("password", "updated").Update(changes));
    return ForgetFailedLogins(session, cfg, *before);
  });
}

Result<> SQLStore::UpdateUserLastSeenAt(const Context& ctx, const models::UpdateUserLastSeenAtCommand& command) {
  TRY(WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return session.ID(command.UserId).Cols("last_seen_at").Update(user::User{.LastSeenAt = clock.Now()}).Status();
  }));
  if (cache != nullptr) {
    cache->Delete(SignedInUserCacheKey(command.UserId, command.OrgId));
  }
  return {};
}

Result<> SQLStore::SetUserHelpFlag(const Context& ctx, const models::SetUserHelpFlagCommand& command) {
  return WithTransactionalDbSession(ctx, [&](DBSession& session) {
    return session.ID(command.UserId).Cols("help_flags1").Update(user::User{.HelpFlags1 = command.HelpFlags1}).Status();
  });
}

Result<> SQLStore::SetUsingOrg(const Context& ctx, const models::SetUsingOrgCommand& command) {
  const auto orgs = TRY(GetUserOrgList(ctx, {.UserId = command.UserId}));
  if (std::ranges::find(orgs, command.OrgId, &models::UserOrgDTO::OrgId) == orgs.end()) {
    return errors::New("user does not belong to org");
  }
  return WithTransactionalDbSession(
      ctx, [&](DBSession& session) { return SetUsingOrgInTransaction(session, command.UserId, command.OrgId); });
}

Result<> SQLStore::UpdateUserPermissions(int64_t userID, bool isAdmin) {
  return WithTransactionalDbSession(Context::Background(), [&](DBSession& session) -> Result<> {
    TRY(LockServerAdmins(session));
    TRY(OrdinaryUser(session, userID).Cols("is_admin").Update(user::User{.IsAdmin = isAdmin}));
    return ValidateOneAdminLeft(session);
  });
}

}  // namespace lumeris::sqlstore
