#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "pkg/models/fwd.h"
#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::user {
struct CreateUserCommand;
struct SignedInUser;
struct User;
}  // namespace lumeris::user

namespace lumeris::sqlstore {

/// The database with the store's own queries. Most services need only `db::DB`. Safe to use from any thread.
///
/// The records are in pkg/models: user.h, team.h, org.h, org_user.h, quotas.h and stats.h.
class Store : public db::DB {
 public:
  /// The name in the ORM's quotes, each dotted part for itself.
  virtual std::string Quote(std::string_view name) const = 0;

  /// Runs the migrations that the database lacks, unless the settings say to skip them.
  virtual Result<> Migrate(bool locking) = 0;

  /// Gives a database without users its first administrator and "Main Org.".
  virtual Result<> Reset() = 0;

  /// Has the ORM read the schema; changes nothing.
  virtual Result<> Sync() = 0;

  /// Whether the database answers. One that hangs counts as lost: the call returns within three seconds.
  virtual Result<> GetDBHealthQuery(const Context& ctx) = 0;

  // Accounts. Service accounts are found and changed only where that is said. A look-up that finds nobody fails with
  // `user::ErrUserNotFound`, while an update of nobody succeeds. Where logins ignore case, look-ups and `UpdateUser`
  // fail with `user::ErrCaseInsensitiveLoginConflict` when several accounts share the login or address. But those that
  // differ in the case of letters beyond ASCII are each found by their own spelling.

  /// Also finds or creates the organisation and adds the membership. Creates service accounts too.
  virtual Result<user::User> CreateUser(const Context& ctx, const user::CreateUserCommand& command) = 0;

  virtual Result<user::User> GetUserById(const Context& ctx, const models::GetUserByIdQuery& query) = 0;

  /// A text with "@" is tried as an address first.
  virtual Result<user::User> GetUserByLogin(const Context& ctx, const models::GetUserByLoginQuery& query) = 0;

  virtual Result<user::User> GetUserByEmail(const Context& ctx, const models::GetUserByEmailQuery& query) = 0;
  virtual Result<models::UserProfileDTO> GetUserProfile(const Context& ctx,
                                                        const models::GetUserProfileQuery& query) = 0;

  /// Sorted by name, whatever its case.
  virtual Result<std::vector<models::UserOrgDTO>> GetUserOrgList(const Context& ctx,
                                                                 const models::GetUserOrgListQuery& query) = 0;

  virtual Result<> UpdateUser(const Context& ctx, const models::UpdateUserCommand& command) = 0;
  virtual Result<> ChangeUserPassword(const Context& ctx, const models::ChangeUserPasswordCommand& command) = 0;

  /// Also for service accounts.
  virtual Result<> UpdateUserLastSeenAt(const Context& ctx, const models::UpdateUserLastSeenAtCommand& command) = 0;

  /// Also for service accounts.
  virtual Result<> SetUserHelpFlag(const Context& ctx, const models::SetUserHelpFlagCommand& command) = 0;

  /// Makes one of the user's organisations the current one.
  virtual Result<> SetUsingOrg(const Context& ctx, const models::SetUsingOrgCommand& command) = 0;

  /// In a transaction of its own. `user::ErrLastServerAdmin` when no server administrator would be left.
  virtual Result<> UpdateUserPermissions(int64_t userID, bool isAdmin) = 0;

  /// Sorted by login. Fills `TotalCount` and `Users`.
  virtual Result<models::SearchUserQueryResult> SearchUsers(const Context& ctx,
                                                            const models::SearchUsersQuery& query) = 0;

  /// `user::ErrUserNotFound` for an unknown id. Ending the user's sessions is up to the caller.
  virtual Result<> DisableUser(const Context& ctx, const models::DisableUserCommand& command) = 0;

  virtual Result<> BatchDisableUsers(const Context& ctx, const models::BatchDisableUsersCommand& command) = 0;

  /// With all that belongs to the account. `user::ErrUserNotFound` or `user::ErrLastServerAdmin` when it must stay.
  virtual Result<> DeleteUser(const Context& ctx, const models::DeleteUserCommand& command) = 0;

  // The caller of a request, who may be a service account.

  /// Without `Permissions`. `user::ErrUserNotFound` also when the query names nobody.
  virtual Result<user::SignedInUser> GetSignedInUser(const Context& ctx, const models::GetSignedInUserQuery& query) = 0;

  /// A query by user id and organisation id may get a result that is up to five seconds old.
  virtual Result<user::SignedInUser> GetSignedInUserWithCacheCtx(const Context& ctx,
                                                                 const models::GetSignedInUserQuery& query) = 0;

  virtual Result<std::vector<models::TeamDTO>> GetTeamsByUser(const Context& ctx,
                                                              const models::GetTeamsByUserQuery& query) = 0;

  // Organisations. Reading or deleting an unknown one fails with `models::ErrOrganizationNotFound`.

  virtual Result<std::vector<models::OrgDTO>> SearchOrgs(const Context& ctx, const models::SearchOrgsQuery& query) = 0;
  virtual Result<models::Org> GetOrgById(const Context& ctx, const models::GetOrgByIdQuery& query) = 0;
  virtual Result<models::Org> GetOrgByNameHandler(const Context& ctx, const models::GetOrgByNameQuery& query) = 0;

  /// Outside any transaction.
  virtual Result<models::Org> GetOrgByName(std::string_view name) = 0;

  /// `models::ErrOrganizationNameTaken` when the name is in use.
  virtual Result<models::Org> CreateOrg(const Context& ctx, const models::CreateOrgCommand& command) = 0;

  /// `CreateOrg` in a transaction of its own.
  virtual Result<models::Org> CreateOrgWithMember(std::string_view name, int64_t userID) = 0;

  /// Empty parts of the address stay as they are.
  virtual Result<> UpdateOrgAddress(const Context& ctx, const models::UpdateOrgAddressCommand& command) = 0;

  /// With its memberships, invitations, dashboards, data sources, API keys, alerts, annotations and stored values.
  virtual Result<> DeleteOrg(const Context& ctx, const models::DeleteOrgCommand& command) = 0;

  // Members. A change that would leave an organisation without an Admin fails with `models::ErrLastOrganizationAdmin`.
  // The user's current organisation stays one of the user's own, or 0. Grants there end with the membership.

  virtual Result<> AddOrgUser(const Context& ctx, const models::AddOrgUserCommand& command) = 0;
  virtual Result<> UpdateOrgUser(const Context& ctx, const models::UpdateOrgUserCommand& command) = 0;
  virtual Result<models::RemoveOrgUserResult> RemoveOrgUser(const Context& ctx,
                                                            const models::RemoveOrgUserCommand& command) = 0;

  /// Sorted by address, without service accounts.
  virtual Result<std::vector<models::OrgUserDTO>> GetOrgUsers(const Context& ctx,
                                                              const models::GetOrgUsersQuery& query) = 0;

  /// `GetOrgUsers` in pages. Fills `TotalCount`, and `OrgUsers` without `Created`, `Updated` and `IsDisabled`.
  virtual Result<models::SearchOrgUsersQueryResult> SearchOrgUsers(const Context& ctx,
                                                                   const models::SearchOrgUsersQuery& query) = 0;

  // Quotas. A target is the name of the table that is counted, and becomes part of the SQL text, a stored one too:
  // callers must have checked it against the quota settings.

  virtual Result<models::OrgQuotaDTO> GetOrgQuotaByTarget(const Context& ctx,
                                                          const models::GetOrgQuotaByTargetQuery& query) = 0;

  /// The stored limits, then the configured ones of the other targets. Here folders count as dashboards.
  virtual Result<std::vector<models::OrgQuotaDTO>> GetOrgQuotas(const Context& ctx,
                                                                const models::GetOrgQuotasQuery& query) = 0;

  virtual Result<> UpdateOrgQuota(const Context& ctx, const models::UpdateOrgQuotaCmd& command) = 0;
  virtual Result<models::UserQuotaDTO> GetUserQuotaByTarget(const Context& ctx,
                                                            const models::GetUserQuotaByTargetQuery& query) = 0;
  virtual Result<std::vector<models::UserQuotaDTO>> GetUserQuotas(const Context& ctx,
                                                                  const models::GetUserQuotasQuery& query) = 0;
  virtual Result<> UpdateUserQuota(const Context& ctx, const models::UpdateUserQuotaCmd& command) = 0;
  virtual Result<models::GlobalQuotaDTO> GetGlobalQuotaByTarget(const Context& ctx,
                                                                const models::GetGlobalQuotaByTargetQuery& query) = 0;

  // Statistics. The counts by role are up to five minutes old, and older while they cannot be read.

  virtual Result<models::SystemStats> GetSystemStats(const Context& ctx) = 0;
  virtual Result<models::AdminStats> GetAdminStats(const Context& ctx) = 0;
  virtual Result<std::vector<models::NotifierUsageStats>> GetAlertNotifiersUsageStats(const Context& ctx) = 0;
  virtual Result<std::vector<models::DataSourceStats>> GetDataSourceStats(const Context& ctx) = 0;
  virtual Result<std::vector<models::DataSourceAccessStats>> GetDataSourceAccessStats(const Context& ctx) = 0;

  /// With service accounts.
  virtual Result<models::SystemUserCountStats> GetSystemUserCountStats(const Context& ctx) = 0;
};

}  // namespace lumeris::sqlstore
