#include "base/tasks/clock.h"
#include "pkg/events/events.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/failed_logins.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::sqlstore {
namespace {

constexpr size_t SaltLength = 10;

user::User NewUser(const user::CreateUserCommand& command, int64_t orgID, const Time& now) {
  user::User account;
  account.Email = command.Email;
  account.Name = command.Name;
  account.Login = command.Login;
  account.Company = command.Company;
  account.IsAdmin = command.IsAdmin;
  account.IsDisabled = command.IsDisabled;
  account.EmailVerified = command.EmailVerified;
  account.IsServiceAccount = command.IsServiceAccount;
  account.IsSelfNamed = command.IsSelfNamed;
  account.OrgID = orgID;
  account.Created = now;
  account.Updated = now;
  account.LastSeenAt = now.AddDate(-10, 0, 0);
  account.Salt = util::GetRandomString(SaltLength);
  account.Rands = util::GetRandomString(SaltLength);
  if (!command.Password.empty()) {
    account.Password = util::EncodePassword(command.Password, account.Salt);
  }
  return account;
}

roletype::RoleType RoleOfNewUser(const setting::Cfg& cfg, const user::CreateUserCommand& command) {
  if (!cfg.AutoAssignOrg || command.IsAdmin) {
    return roletype::RoleAdmin;
  }
  return roletype::RoleType(command.DefaultOrgRole.empty() ? cfg.AutoAssignOrgRole : command.DefaultOrgRole);
}

}  // namespace

Result<user::User> SQLStore::CreateUser(const Context& ctx, const user::CreateUserCommand& command) {
  return FromTransaction(ctx, [&](DBSession& session) { return InsertUser(session, command); });
}

Result<user::User> SQLStore::InsertUser(DBSession& session, const user::CreateUserCommand& given) {
  user::CreateUserCommand command = given;
  if (command.Email.empty()) {
    command.Email = command.Login;
  }
  std::string_view sameAccount = "email=? OR login=?";
  if (cfg.CaseInsensitiveLogin) {
    sameAccount = "LOWER(email)=LOWER(?) OR LOWER(login)=LOWER(?)";
    command.Email = LowerIdentity(command.Email);
    command.Login = LowerIdentity(command.Login);
  }
  if (TRY(session.Get<user::User>(sameAccount, command.Email, command.Login))) {
    return user::ErrUserAlreadyExists;
  }
  if (command.IsSelfNamed) {
    TRY_OR(CheckIsNobodysLogin(session, command.Email, 0),
           error.Is(user::ErrCaseInsensitive) ? Error(user::ErrUserAlreadyExists) : error);
  }
  // A new organisation is named after the address as it was typed.
  const int64_t orgID = TRY(OrgChoice(session, cfg, logger).ForNewUser(given));

  const Time now = clock.Now();
  user::User account = NewUser(command, orgID, now);
  TRY(session.Insert(account));
  session.PublishAfterCommit(events::UserCreated{
      .Timestamp = now, .Id = account.ID, .Name = account.Name, .Login = account.Login, .Email = account.Email});

  if (!command.SkipOrgSetup) {
    models::OrgUser membership{
        .OrgId = orgID, .UserId = account.ID, .Role = RoleOfNewUser(cfg, command), .Created = now, .Updated = now};
    TRY(session.Insert(membership));
  }
  // An account without a password has no login to unblock, and directories and providers may bring thousands of them.
  if (!command.Password.empty()) {
    TRY(ForgetFailedLogins(session, cfg, account));
  }
  return account;
}

}  // namespace lumeris::sqlstore
