/*
 * Turns an identity that another system has vouched for into a local account. UpsertUser runs
 * TryUpsert, which asks the auth info service for the user, signs up whoever isn't found and
 * refreshes whoever is. After either branch it brings memberships and the administrator's flag
 * into line, in that order, and calls the team hook last. A new account and its link are written
 * in one transaction, while the steps after it are separate calls that the next login goes through
 * again.
 */
#include "pkg/services/login/loginservice/service.h"

#include <set>

#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/org_user.h"
#include "pkg/models/req_context.h"
#include "pkg/models/user.h"
#include "pkg/services/login/authinfo.h"
#include "pkg/services/org/org.h"
#include "pkg/services/quota/quota.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/user/user.h"

namespace lumeris::loginservice {
namespace {

using models::ExternalUserInfo;

/// Takes over what the source says, if that is something new, and returns it; else "".
std::string Adopt(std::string& stored, const std::string& external) {
  // An empty value means that the source says nothing, so it can't clear what is stored. With
  // "Ann" stored, "" changes nothing and returns "", while "Anna" replaces it and is returned. The
  // comparison is by byte, so another letter case counts as new.
  if (external.empty() || external == stored) {
    return {};
  }
  stored = external;
  return external;
}

class Implementation final : public Service {
 public:
  explicit Implementation(const Dependencies& dependencies) : services(dependencies) {}

  Result<user::User> CreateUser(const Context& ctx, const user::CreateUserCommand& command) override {
    return services.SQLStore.CreateUser(ctx, command);
  }

  Result<> DisableExternalUser(const Context& ctx, std::string_view loginOrEmail) override {
    const ExternalUserInfo external =
        TRY(services.AuthInfo.GetExternalUserInfoByLogin(ctx, {.LoginOrEmail = std::string(loginOrEmail)}));
    // Disabling somebody twice succeeds, and the second call writes nothing.
    if (external.IsDisabled) {
      return {};
    }
    logger.Debug("Disabling external user", "user", external.Login);
    Result<> disabled = services.Users.Disable(ctx, {.UserId = external.UserId, .IsDisabled = true});
    if (!disabled) {
      logger.Debug("Error disabling external user", "user", external.Login, "message", disabled.Err());
    }
    return disabled;
  }

  void SetTeamSyncFunc(TeamSyncFunc hook) override { teamSync = std::move(hook); }

  // Makes a second attempt at most, and only if the account in the way is this same user's: its
  // lookup can then find what the first one missed, and goes on through Refresh. A conflict with
  // somebody else's account is returned from the first attempt.
  Result<user::User> UpsertUser(const Context& ctx, const models::UpsertUserCommand& command) override {
    Result<user::User> upserted = TryUpsert(ctx, command);
    // A browser sends its first requests all at once, and only one of them can sign the user up.
    return upserted.Is(user::ErrUserAlreadyExists) && HasAppeared(ctx, command) ? TryUpsert(ctx, command) : upserted;
  }

 private:
  /// Whether the account that there is now is the external user's own.
  bool HasAppeared(const Context& ctx, const models::UpsertUserCommand& command) {
    const ExternalUserInfo& external = command.ExternalUser;
    // A link of this identity is enough by itself. An empty AuthId names nobody, so it isn't
    // looked up.
    if (!external.AuthId.empty() &&
        services.AuthInfo.GetAuthInfo(ctx, {.AuthModule = external.AuthModule, .AuthId = external.AuthId})) {
      return true;
    }
    const auto& [id, email, login] = command.UserLookupParams;
    const auto holder = services.Users.GetByEmail(ctx, {.Email = email.value_or("")});
    return holder && login && sqlstore::IsSameLogin(services.Cfg, holder->Login, *login);
  }

  Result<user::User> TryUpsert(const Context& ctx, const models::UpsertUserCommand& command) {
    const ExternalUserInfo& external = command.ExternalUser;
    Result<user::User> found = services.AuthInfo.LookupAndUpdate(
        ctx,
        {.AuthModule = external.AuthModule, .AuthId = external.AuthId, .UserLookupParams = command.UserLookupParams});
    user::User user;
    // Only "not found" leads to a sign-up. Any other error leaves through the TRY in the other
    // branch, so a failed lookup can't make a second account for a known user.
    if (found.Is(user::ErrUserNotFound)) {
      user = TRY(SignUp(ctx, command));
    } else {
      user = TRY(std::move(found));
      TRY(Refresh(ctx, user, external));
    }

    // Must follow a sign-up whose identity has roles, because that skipped the store's own
    // organisation setup and the account gets its memberships here.
    TRY(SyncOrgRoles(ctx, user, external));
    // Unset means that the source has no say, and the flag stays. A set value is written only
    // where it differs. `user.IsAdmin` is left alone, so the team hook sees the old flag too.
    if (external.IsZephrinAdmin && *external.IsZephrinAdmin != user.IsAdmin) {
      TRY(services.SQLStore.UpdateUserPermissions(user.ID, *external.IsZephrinAdmin));
    }
    if (teamSync) {
      TRY(teamSync(user, external));
    }
    user.Password.clear();
    return user;
  }

  // Serves both the insert at sign-up and the update at later logins. The user must have its ID by
  // then, since that ties the link to the account.
  static models::SetAuthInfoCommand LinkOf(const user::User& user, const ExternalUserInfo& external) {
    return {.AuthModule = external.AuthModule,
            .AuthId = external.AuthId,
            .UserId = user.ID,
            .OAuthToken = external.OAuthToken};
  }

  // Runs for unknown users only, so neither the signup setting nor a full quota keeps out somebody
  // who has an account.
  Result<> CheckSignUpAllowed(const Context& ctx, const models::UpsertUserCommand& command) {
    const log::Logger& requestLogger = command.ReqContext != nullptr ? command.ReqContext->Logger : logger;
    if (!command.SignupAllowed) {
      requestLogger.Warn("Not allowing login, user not found in internal user database and allow signup = false",
                         "authmode", command.ExternalUser.AuthModule);
      return ErrSignupNotAllowed;
    }
    // The quota is checked only on behalf of a request. Without one, the signup setting alone
    // decides.
    if (command.ReqContext == nullptr) {
      return {};
    }
    // Not under the request's own context: the account may be made for others who wait, too.
    std::optional<quota::ScopeParameters> caller;
    if (command.ReqContext->IsSignedIn) {
      caller = {.OrgID = command.ReqContext->OrgID, .UserID = command.ReqContext->UserID};
    }
    const Result<bool> reached = services.Quotas.CheckQuotaReached(ctx, "user", caller);
    // A cancelled call is passed on as it is, so that it is neither logged nor reported as a
    // failure of the quota.
    if (reached.Is(ErrCanceled)) {
      return reached.Err();
    }
    if (!reached.Ok()) {
      requestLogger.Warn("Error getting user quota.", "error", reached.Err());
      return ErrGettingUserQuota;
    }
    if (*reached) {
      return ErrUsersQuotaReached;
    }
    return {};
  }

  Result<user::User> SignUp(const Context& ctx, const models::UpsertUserCommand& command) {
    TRY(CheckSignUpAllowed(ctx, command));
    const ExternalUserInfo& external = command.ExternalUser;
    const user::CreateUserCommand account{.Email = external.Email,
                                          .Login = external.Login.empty() ? external.Email : external.Login,
                                          .Name = external.Name,
                                          .SkipOrgSetup = !external.OrgRoles.empty()};
    // Without an address, only the link leads to the account at the next login.
    return services.SQLStore.FromSharedTransaction(ctx, [&](const Context& inside) -> Result<user::User> {
      // Both writes use `inside`, which carries the transaction, so a link that can't be written
      // takes the account back with it. An account left behind could block the next attempt with
      // ErrUserAlreadyExists.
      user::User user = TRY(CreateUser(inside, account));
      if (!external.AuthModule.empty()) {
        TRY(services.AuthInfo.SetAuthInfo(inside, LinkOf(user, external)));
      }
      return user;
    });
  }

  Result<> Refresh(const Context& ctx, user::User& user, const ExternalUserInfo& external) {
    TRY(UpdateUser(ctx, user, external));
    // The link is rewritten only when the source brings a token; otherwise the stored one stays as
    // it is.
    if (!external.AuthModule.empty() && external.OAuthToken) {
      logger.Debug("Updating user_auth info", "user_id", user.ID);
      TRY(services.AuthInfo.UpdateAuthInfo(ctx, LinkOf(user, external)));
    }
    // Who was disabled for having left the directory is back.
    if (external.AuthModule == models::AuthModuleLDAP && user.IsDisabled && !external.IsDisabled) {
      TRY(services.Users.Disable(ctx, {.UserId = user.ID, .IsDisabled = false}));
      user.IsDisabled = false;
    }
    return {};
  }

  // Changes `user` in memory before the store is asked. A failed update ends the login through the
  // TRY in Refresh, so the changed copy goes no further.
  Result<> UpdateUser(const Context& ctx, user::User& user, const ExternalUserInfo& external) {
    const models::UpdateUserCommand update{.Name = Adopt(user.Name, external.Name),
                                           .Email = Adopt(user.Email, external.Email),
                                           .Login = Adopt(user.Login, external.Login),
                                           .UserId = user.ID};
    if (update.Name.empty() && update.Email.empty() && update.Login.empty()) {
      return {};
    }
    logger.Debug("Syncing user info", "id", user.ID, "update", update);
    return services.Users.Update(ctx, update);
  }

  // Grants first and removes afterwards: somebody who moves from organisation 2 to 1 is in 1
  // before 2 is taken away, and a failed grant removes nothing.
  Result<> SyncOrgRoles(const Context& ctx, user::User& user, const ExternalUserInfo& external) {
    logger.Debug("Syncing organization roles", "id", user.ID, "extOrgRoles", external.OrgRoles);
    // An empty list must end here. The loop below would otherwise take it as a wish to remove
    // every membership.
    if (external.OrgRoles.empty()) {
      logger.Debug("Not syncing organization roles since external user doesn't have any");
      return {};
    }
    const std::vector<models::UserOrgDTO> memberships = TRY(services.SQLStore.GetUserOrgList(ctx, {.UserId = user.ID}));
    const std::set<int64_t> granted = TRY(GrantRoles(ctx, user.ID, memberships, external));
    for (const models::UserOrgDTO& membership : memberships) {
      if (!external.OrgRoles.contains(membership.OrgId)) {
        TRY(RemoveMembership(ctx, user.ID, membership.OrgId));
      }
    }
    // The current organisation is kept while the source lists it. Otherwise the lowest granted id
    // takes its place: {2, 3} gives 2.
    if (external.OrgRoles.contains(user.OrgID)) {
      return {};
    }
    // When none of the source's organisations exists, the store's refusal fails the login.
    user.OrgID = granted.empty() ? external.OrgRoles.begin()->first : *granted.begin();
    return services.SQLStore.SetUsingOrg(ctx, {.UserId = user.ID, .OrgId = user.OrgID});
  }

  /// Returns those of the source's organisations that exist.
  Result<std::set<int64_t>> GrantRoles(const Context& ctx, int64_t userID,
                                       const std::vector<models::UserOrgDTO>& memberships,
                                       const ExternalUserInfo& external) {
    // With memberships {1: Viewer, 3: Admin} and the source's {1: Editor, 2: Viewer}, the first
    // loop changes the role in 1, the second adds 2, and the result is {1, 2}. Organisation 3 is
    // left for the caller to remove.
    std::set<int64_t> granted;
    for (const models::UserOrgDTO& membership : memberships) {
      const auto wanted = external.OrgRoles.find(membership.OrgId);
      if (wanted == external.OrgRoles.end()) {
        continue;
      }
      if (wanted->second != membership.Role) {
        TRY(services.Orgs.UpdateOrgUser(ctx, {.Role = wanted->second, .OrgId = membership.OrgId, .UserId = userID}));
      }
      granted.insert(membership.OrgId);
    }
    for (const auto& [orgID, role] : external.OrgRoles) {
      if (granted.contains(orgID)) {
        continue;
      }
      const Result<> added = services.Orgs.AddOrgUser(ctx, {.Role = role, .OrgId = orgID, .UserId = userID});
      // An organisation that doesn't exist here is skipped and stays out of the result, so it
      // doesn't hold up the others.
      if (added.Is(models::ErrOrganizationNotFound)) {
        continue;
      }
      // Another request of the same user may have been faster.
      if (!added.Is(models::ErrUserAlreadyInOrganization)) {
        TRY(added);
      }
      // Also reached when the membership was already there. Its role is then whatever the other
      // request wrote, and a later login corrects a difference in the loop above.
      granted.insert(orgID);
    }
    return granted;
  }

  Result<> RemoveMembership(const Context& ctx, int64_t userID, int64_t orgID) {
    logger.Debug("Removing user's organization membership as part of syncing with OAuth login", "userId", userID,
                 "orgId", orgID);
    Result<> removed =
        services.SQLStore.RemoveOrgUser(ctx, {.UserId = userID, .OrgId = orgID, .MayDeleteServerAdmin = true}).Status();
    // The last Admin stays a member although the source no longer lists the organisation, and the
    // login goes on. Any other error is returned and ends it.
    if (removed.Is(models::ErrLastOrganizationAdmin)) {
      logger.Error(removed.Err().Text(), "userId", userID, "orgId", orgID);
      return {};
    }
    return removed;
  }

  const Dependencies services;
  // Read by each TryUpsert without a lock, which is why it has to be set before requests arrive.
  // While it is empty, the team step is left out.
  TeamSyncFunc teamSync;
  const log::Logger logger = log::New("login.ext_user");
};

}  // namespace

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  return std::make_unique<Implementation>(dependencies);
}

}  // namespace lumeris::loginservice
