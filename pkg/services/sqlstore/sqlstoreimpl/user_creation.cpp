#include "base/tasks/clock.h"
#include "base/text/unicode.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"
#include "pkg/services/user/model.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/encoding.h"

namespace lumeris::sqlstore {
namespace {

constexpr int64_t MainOrgID = 1;
constexpr int64_t NoOrgID = -1;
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

Result<user::User> SQLStore::InsertUser(DBSession& session, user::CreateUserCommand command) {
  const int64_t orgID = command.SkipOrgSetup ? NoOrgID : TRY(GetOrgIDForNewUser(session, command));
  if (command.Email.empty()) {
    command.Email = command.Login;
  }
  std::string_view sameAccount = "email=? OR login=?";
  if (cfg.CaseInsensitiveLogin) {
    sameAccount = "LOWER(email)=LOWER(?) OR LOWER(login)=LOWER(?)";
    command.Email = text::ToLower(command.Email);
    command.Login = text::ToLower(command.Login);
  }
  if (TRY(session.Get<user::User>(sameAccount, command.Email, command.Login))) {
    return user::ErrUserAlreadyExists;
  }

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
  return account;
}

Result<int64_t> SQLStore::GetOrgIDForNewUser(DBSession& session, const user::CreateUserCommand& command) {
  if (cfg.AutoAssignOrg && command.OrgID != 0) {
    if (!TRY(OrgExists(session, command.OrgID))) {
      return models::ErrOrganizationNotFound;
    }
    return command.OrgID;
  }
  const std::string& ownName = command.Email.empty() ? command.Login : command.Email;
  return GetOrCreateOrg(session, command.OrgName.empty() ? ownName : command.OrgName);
}

Result<int64_t> SQLStore::GetOrCreateOrg(DBSession& session, std::string_view name) {
  const Time now = clock.Now();
  models::Org org{.Name = std::string(name), .Created = now, .Updated = now};
  if (!cfg.AutoAssignOrg) {
    TRY(session.InsertOne(org));
  } else if (TRY(OrgExists(session, cfg.AutoAssignOrgId))) {
    return cfg.AutoAssignOrgId;
  } else if (cfg.AutoAssignOrgId != MainOrgID) {
    logger.Error("Could not create user: organization ID does not exist", "orgID", cfg.AutoAssignOrgId);
    return errors::Format("could not create user: organization ID %d does not exist", cfg.AutoAssignOrgId);
  } else {
    org.Id = MainOrgID;
    org.Name = MainOrgName;
    TRY(session.InsertId(org));
  }
  session.PublishAfterCommit(events::OrgCreated{.Timestamp = now, .Id = org.Id, .Name = org.Name});
  return org.Id;
}

}  // namespace lumeris::sqlstore
