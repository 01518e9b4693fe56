/*
 * Declares record types without defining them, so a header can name them in pointers, references
 * and function signatures without pulling in their definitions. Code that creates a record, reads
 * its fields or needs its size must include the defining header. The names are in alphabetical
 * order. When a record is renamed, its line here must follow, since a stale declaration still
 * compiles and merely names a type that nobody defines.
 */
#pragma once

/// The names of the records that the SQL store takes and returns, for headers that only pass them on.
namespace lumeris::models {

struct AddOrgUserCommand;
struct AdminStats;
struct BatchDisableUsersCommand;
struct ChangeUserPasswordCommand;
struct CreateOrgCommand;
struct DataSourceAccessStats;
struct DataSourceStats;
struct DeleteOrgCommand;
struct DeleteUserCommand;
struct DisableUserCommand;
struct GetGlobalQuotaByTargetQuery;
struct GetOrgByIdQuery;
struct GetOrgByNameQuery;
struct GetOrgQuotaByTargetQuery;
struct GetOrgQuotasQuery;
struct GetOrgUsersQuery;
struct GetSignedInUserQuery;
struct GetTeamsByUserQuery;
struct GetUserByEmailQuery;
struct GetUserByIdQuery;
struct GetUserByLoginQuery;
struct GetUserOrgListQuery;
struct GetUserProfileQuery;
struct GetUserQuotaByTargetQuery;
struct GetUserQuotasQuery;
struct GlobalQuotaDTO;
struct NotifierUsageStats;
struct Org;
struct OrgDTO;
struct OrgQuotaDTO;
struct OrgUserDTO;
struct RemoveOrgUserCommand;
struct RemoveOrgUserResult;
struct SearchOrgUsersQuery;
struct SearchOrgUsersQueryResult;
struct SearchOrgsQuery;
struct SearchUserQueryResult;
struct SearchUsersQuery;
struct SetUserHelpFlagCommand;
struct SetUsingOrgCommand;
struct SystemStats;
struct SystemUserCountStats;
struct TeamDTO;
struct UpdateOrgAddressCommand;
// The quota updates end in `Cmd`, unlike the other commands; spelling it out would declare a
// different type.
struct UpdateOrgQuotaCmd;
struct UpdateOrgUserCommand;
struct UpdateUserCommand;
struct UpdateUserLastSeenAtCommand;
struct UpdateUserQuotaCmd;
struct UserOrgDTO;
struct UserProfileDTO;
struct UserQuotaDTO;

}  // namespace lumeris::models
