#pragma once

#include "base/context/context.h"
#include "pkg/models/user.h"
#include "pkg/services/user/model.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::user {

/// The accounts of people. Safe to use from any thread.
///
/// Service accounts are found and changed only where that is said. A look-up that finds nobody fails with
/// `ErrUserNotFound`, while an update of nobody succeeds. Where logins ignore case, `GetByID`, `GetByLogin`,
/// `GetByEmail` and `Update` fail with `ErrCaseInsensitiveLoginConflict` when accounts share the login or address. But
/// those that differ in the case of letters beyond ASCII are each found by their own spelling.
class Service {
 public:
  virtual ~Service() = default;

  /// Also finds or creates the organisation and adds the membership, all or nothing. Creates service accounts too.
  /// `ErrUserAlreadyExists` when the login or the address is taken.
  virtual Result<User> Create(const Context& ctx, const CreateUserCommand& command) = 0;

  /// Deletes the account with all that is kept for the user, in one transaction. If anything fails, all of it stays.
  /// `ErrUserNotFound` for a service account, as for an unknown id. The only server administrator stays, with
  /// `ErrLastServerAdmin`.
  virtual Result<> Delete(const Context& ctx, const models::DeleteUserCommand& command) = 0;

  virtual Result<User> GetByID(const Context& ctx, const models::GetUserByIdQuery& query) = 0;

  /// A text with "@" is tried as an address first.
  virtual Result<User> GetByLogin(const Context& ctx, const models::GetUserByLoginQuery& query) = 0;

  virtual Result<User> GetByEmail(const Context& ctx, const models::GetUserByEmailQuery& query) = 0;
  virtual Result<models::UserProfileDTO> GetUserProfile(const Context& ctx,
                                                        const models::GetUserProfileQuery& query) = 0;

  /// Sorted by login. Fills `TotalCount` and `Users`.
  virtual Result<models::SearchUserQueryResult> Search(const Context& ctx, const models::SearchUsersQuery& query) = 0;

  virtual Result<> Update(const Context& ctx, const models::UpdateUserCommand& command) = 0;
  virtual Result<> ChangePassword(const Context& ctx, const models::ChangeUserPasswordCommand& command) = 0;

  /// Also for service accounts.
  virtual Result<> UpdateLastSeenAt(const Context& ctx, const models::UpdateUserLastSeenAtCommand& command) = 0;

  /// Also for service accounts.
  virtual Result<> SetUserHelpFlag(const Context& ctx, const models::SetUserHelpFlagCommand& command) = 0;

  /// Makes one of the user's organisations the current one.
  virtual Result<> SetUsingOrg(const Context& ctx, const models::SetUsingOrgCommand& command) = 0;

  /// `ErrUserNotFound` for an unknown id. Ending the user's sessions is up to the caller.
  virtual Result<> Disable(const Context& ctx, const models::DisableUserCommand& command) = 0;

  virtual Result<> BatchDisableUsers(const Context& ctx, const models::BatchDisableUsersCommand& command) = 0;

  /// In a transaction of its own. `ErrLastServerAdmin` when no server administrator would be left.
  virtual Result<> UpdatePermissions(int64_t userID, bool isAdmin) = 0;

  /// The caller of a request, who may be a service account; without `Permissions`.
  virtual Result<SignedInUser> GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) = 0;

  /// As `GetSignedInUser`, but a query by user id and organisation id may be answered from this server's cache or from
  /// the one that all servers share. Each keeps an answer for five seconds.
  virtual Result<SignedInUser> GetSignedInUserWithCacheCtx(const Context& ctx,
                                                           const models::GetSignedInUserQuery& query) = 0;
};

/// As `Service::GetSignedInUserWithCacheCtx`, but never calls a user disabled who is enabled again, for instance by
/// signing in through a directory. The caches may not know that yet.
inline Result<SignedInUser> GetCaller(Service& users, const Context& ctx, const models::GetSignedInUserQuery& query) {
  Result<SignedInUser> caller = users.GetSignedInUserWithCacheCtx(ctx, query);
  if (caller && caller->IsDisabled) {
    return users.GetSignedInUser(ctx, query);
  }
  return caller;
}

}  // namespace lumeris::user
