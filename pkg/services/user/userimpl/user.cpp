/*
 * Implements the user service by passing calls on to the SQL store, and adds a cache shared
 * between servers for signed-in users. With the toggle on, a cached look-up first asks the remote
 * cache, then the store, and writes the store's answer back. The remote cache is only an aid: its
 * failures are logged or ignored, and the store's result decides. An update of the time last seen
 * removes the matching entry.
 */
#include "pkg/services/user/userimpl/user.h"

#include "pkg/infra/log/log.h"
#include "pkg/infra/remotecache/remotecache.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::user {
namespace {

class UserService final : public Service {
 public:
  explicit UserService(const Dependencies& dependencies) : services(dependencies) {}

  Result<SignedInUser> GetSignedInUserWithCacheCtx(const Context& ctx,
                                                   const models::GetSignedInUserQuery& query) override {
    // With the toggle off the remote cache is neither read nor written; the store's own cached
    // look-up does all the work.
    if (!usesRemoteCache) {
      return store.GetSignedInUserWithCacheCtx(ctx, query);
    }
    const std::string key = sqlstore::SignedInUserCacheKey(query.UserId, query.OrgId);
    // Only a query with both ids may be answered from the remote cache. Queries by login all have
    // the user id 0, so two different people would share one key within an organisation.
    if (query.UserId > 0 && query.OrgId > 0) {
      if (std::optional<SignedInUser> cached = FromRemoteCache(ctx, key)) {
        return std::move(*cached);
      }
    }
    // A failure returns here, before the write, so an unknown user leaves no entry behind.
    SignedInUser caller = TRY(store.GetSignedInUserWithCacheCtx(ctx, query));
    // A failed write does not fail the request, since the caller is already known. It is logged
    // only while the context still holds, because a cancelled request would fail here without the
    // cache being at fault.
    if (const Result<> kept = services.RemoteCache.Set(ctx, key, caller, sqlstore::SignedInUserLifetime);
        !kept && ctx.Check()) {
      logger.Warn("could not cache user in remote cache", "cacheKey", key, "error", kept.Err());
    }
    return caller;
  }

  // The rest are the store's own queries.

  Result<User> Create(const Context& ctx, const CreateUserCommand& command) override {
    return store.CreateUser(ctx, command);
  }

  Result<User> GetByID(const Context& ctx, const models::GetUserByIdQuery& query) override {
    return store.GetUserById(ctx, query);
  }

  Result<User> GetByLogin(const Context& ctx, const models::GetUserByLoginQuery& query) override {
    return store.GetUserByLogin(ctx, query);
  }

  Result<User> GetByEmail(const Context& ctx, const models::GetUserByEmailQuery& query) override {
    return store.GetUserByEmail(ctx, query);
  }

  Result<models::UserProfileDTO> GetUserProfile(const Context& ctx, const models::GetUserProfileQuery& query) override {
    return store.GetUserProfile(ctx, query);
  }

  Result<models::SearchUserQueryResult> Search(const Context& ctx, const models::SearchUsersQuery& query) override {
    return store.SearchUsers(ctx, query);
  }

  Result<> Update(const Context& ctx, const models::UpdateUserCommand& command) override {
    return store.UpdateUser(ctx, command);
  }

  Result<> ChangePassword(const Context& ctx, const models::ChangeUserPasswordCommand& command) override {
    return store.ChangeUserPassword(ctx, command);
  }

  Result<> UpdateLastSeenAt(const Context& ctx, const models::UpdateUserLastSeenAtCommand& command) override {
    // The store comes first, so that a failed update leaves the entry alone. Dropping the entry
    // before the update would let another request put the old time back. With the old time,
    // ShouldUpdateLastSeenAt would go on asking for updates.
    TRY(store.UpdateUserLastSeenAt(ctx, command));
    if (usesRemoteCache) {
      // An entry that stays expires within seconds. Some caches also fail for one that is not there.
      services.RemoteCache.Delete(ctx, sqlstore::SignedInUserCacheKey(command.UserId, command.OrgId)).Ignore();
    }
    return {};
  }

  Result<> SetUserHelpFlag(const Context& ctx, const models::SetUserHelpFlagCommand& command) override {
    return store.SetUserHelpFlag(ctx, command);
  }

  Result<> SetUsingOrg(const Context& ctx, const models::SetUsingOrgCommand& command) override {
    return store.SetUsingOrg(ctx, command);
  }

  Result<> Disable(const Context& ctx, const models::DisableUserCommand& command) override {
    return store.DisableUser(ctx, command);
  }

  Result<> BatchDisableUsers(const Context& ctx, const models::BatchDisableUsersCommand& command) override {
    return store.BatchDisableUsers(ctx, command);
  }

  Result<> Delete(const Context& ctx, const models::DeleteUserCommand& command) override {
    return store.DeleteUser(ctx, command);
  }

  Result<> UpdatePermissions(int64_t userID, bool isAdmin) override {
    return store.UpdateUserPermissions(userID, isAdmin);
  }

  Result<SignedInUser> GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) override {
    return store.GetSignedInUser(ctx, query);
  }

 private:
  // Folds a miss and a failure into an empty result, so that the caller goes on to the store in
  // both cases.
  std::optional<SignedInUser> FromRemoteCache(const Context& ctx, const std::string& key) {
    Result<SignedInUser> cached = services.RemoteCache.Get<SignedInUser>(ctx, key);
    if (cached) {
      return std::move(*cached);
    }
    // A miss is ordinary, for instance on the first request for a user, and is logged for
    // debugging only.
    if (cached.Err().Is(remotecache::ErrCacheItemNotFound)) {
      logger.Debug("user not found in cache", "cacheKey", key);
    } else if (ctx.Check()) {
      logger.Warn("failed to get user from cache", "cacheKey", key, "error", cached.Err());
    }
    return std::nullopt;
  }

  // Must stay the first field: the store reference and the toggle below are initialised from it,
  // in the order of declaration.
  const Dependencies services;
  sqlstore::Store& store = services.Store;
  // Read once on construction, so a toggle that changes later has no effect on this service.
  const bool usesRemoteCache = services.Features.IsEnabled(featuremgmt::FlagUserRemoteCache);
  const log::Logger logger = log::New("user.service");
};

}  // namespace

std::unique_ptr<Service> ProvideService(const Dependencies& dependencies) {
  return std::make_unique<UserService>(dependencies);
}

}  // namespace lumeris::user
