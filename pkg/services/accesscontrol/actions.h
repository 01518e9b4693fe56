/*
 * Gives each action one constant, so that a misspelt name fails to compile where a misspelt string
 * would merely match nothing. The texts are more than labels: the permission table stores them,
 * and permissions are grouped by them. Changing a text therefore cuts off the rows already stored
 * under the old one, whereas renaming a constant affects the code alone.
 */
#pragma once

#include <string_view>

/// What a permission can allow: "resource:verb". Dashboards and folders, data sources, plug-ins and service accounts
/// have their actions in an accesscontrol.h of their own.
namespace lumeris::accesscontrol {

// The dots only lengthen the name of the resource: "alert.instances.external" is a resource of its
// own, and its text is distinct from "alert.instances". A permission for one is thus not grouped
// with the other.
inline constexpr std::string_view ActionAlertingInstanceCreate = "alert.instances:create";
inline constexpr std::string_view ActionAlertingInstanceRead = "alert.instances:read";
inline constexpr std::string_view ActionAlertingInstanceWrite = "alert.instances:write";
inline constexpr std::string_view ActionAlertingInstancesExternalRead = "alert.instances.external:read";
inline constexpr std::string_view ActionAlertingInstancesExternalWrite = "alert.instances.external:write";
// Notifications have no action for creating or deleting, neither here nor in the external pair.
inline constexpr std::string_view ActionAlertingNotificationsRead = "alert.notifications:read";
inline constexpr std::string_view ActionAlertingNotificationsWrite = "alert.notifications:write";
inline constexpr std::string_view ActionAlertingNotificationsExternalRead = "alert.notifications.external:read";
inline constexpr std::string_view ActionAlertingNotificationsExternalWrite = "alert.notifications.external:write";
inline constexpr std::string_view ActionAlertingProvisioningRead = "alert.provisioning:read";
inline constexpr std::string_view ActionAlertingProvisioningWrite = "alert.provisioning:write";
// Creating, deleting and changing a rule are separate permissions, so a role can hold one without
// the others. External rules know just reading and writing.
inline constexpr std::string_view ActionAlertingRuleCreate = "alert.rules:create";
inline constexpr std::string_view ActionAlertingRuleDelete = "alert.rules:delete";
inline constexpr std::string_view ActionAlertingRuleRead = "alert.rules:read";
inline constexpr std::string_view ActionAlertingRuleWrite = "alert.rules:write";
inline constexpr std::string_view ActionAlertingRuleExternalRead = "alert.rules.external:read";
inline constexpr std::string_view ActionAlertingRuleExternalWrite = "alert.rules.external:write";

// Writing does not include creating or deleting, which have actions of their own.
inline constexpr std::string_view ActionAnnotationsCreate = "annotations:create";
inline constexpr std::string_view ActionAnnotationsDelete = "annotations:delete";
inline constexpr std::string_view ActionAnnotationsRead = "annotations:read";
inline constexpr std::string_view ActionAnnotationsWrite = "annotations:write";

// There is no action for changing a key: it can be created, read and deleted.
inline constexpr std::string_view ActionAPIKeyCreate = "apikeys:create";
inline constexpr std::string_view ActionAPIKeyDelete = "apikeys:delete";
inline constexpr std::string_view ActionAPIKeyRead = "apikeys:read";

// Files have no action for creating, unlike annotations or teams.
inline constexpr std::string_view ActionFilesDelete = "files:delete";
inline constexpr std::string_view ActionFilesRead = "files:read";
inline constexpr std::string_view ActionFilesWrite = "files:write";

inline constexpr std::string_view ActionLDAPConfigReload = "ldap.config:reload";
inline constexpr std::string_view ActionLDAPStatusRead = "ldap.status:read";
// The text has the singular "ldap.user", although the constants say Users. Whoever writes the
// string by hand must follow the text.
inline constexpr std::string_view ActionLDAPUsersRead = "ldap.user:read";
inline constexpr std::string_view ActionLDAPUsersSync = "ldap.user:sync";

// Users in an organisation are added and removed, while the accounts themselves are created and
// deleted under "users". The prefix is "org" here, but "orgs" in the next group.
inline constexpr std::string_view ActionOrgUsersAdd = "org.users:add";
inline constexpr std::string_view ActionOrgUsersRead = "org.users:read";
inline constexpr std::string_view ActionOrgUsersRemove = "org.users:remove";
inline constexpr std::string_view ActionOrgUsersWrite = "org.users:write";

inline constexpr std::string_view ActionOrgsCreate = "orgs:create";
inline constexpr std::string_view ActionOrgsDelete = "orgs:delete";
inline constexpr std::string_view ActionOrgsRead = "orgs:read";
inline constexpr std::string_view ActionOrgsWrite = "orgs:write";
// Preferences and quotas are resources beside "orgs": a role that holds "orgs:write" needs
// "orgs.quotas:write" as well to have both entries in its set.
inline constexpr std::string_view ActionOrgsPreferencesRead = "orgs.preferences:read";
inline constexpr std::string_view ActionOrgsPreferencesWrite = "orgs.preferences:write";
inline constexpr std::string_view ActionOrgsQuotasRead = "orgs.quotas:read";
inline constexpr std::string_view ActionOrgsQuotasWrite = "orgs.quotas:write";

// Single actions, each on a resource that has no second verb here.
inline constexpr std::string_view ActionProvisioningReload = "provisioning:reload";
inline constexpr std::string_view ActionServerStatsRead = "server.stats:read";
inline constexpr std::string_view ActionSettingsRead = "settings:read";

inline constexpr std::string_view ActionTeamsCreate = "teams:create";
inline constexpr std::string_view ActionTeamsDelete = "teams:delete";
inline constexpr std::string_view ActionTeamsRead = "teams:read";
inline constexpr std::string_view ActionTeamsWrite = "teams:write";
// Kept apart from "teams:write", so that changing a team and changing its permissions can be
// granted separately.
inline constexpr std::string_view ActionTeamsPermissionsRead = "teams.permissions:read";
inline constexpr std::string_view ActionTeamsPermissionsWrite = "teams.permissions:write";

inline constexpr std::string_view ActionUsersCreate = "users:create";
inline constexpr std::string_view ActionUsersDelete = "users:delete";
// Disabling and enabling are two actions, so the right to lock an account does not bring the right
// to unlock it.
inline constexpr std::string_view ActionUsersDisable = "users:disable";
inline constexpr std::string_view ActionUsersEnable = "users:enable";
inline constexpr std::string_view ActionUsersLogout = "users:logout";
inline constexpr std::string_view ActionUsersRead = "users:read";
inline constexpr std::string_view ActionUsersWrite = "users:write";
inline constexpr std::string_view ActionUsersAuthTokenRead = "users.authtoken:read";
inline constexpr std::string_view ActionUsersAuthTokenWrite = "users.authtoken:write";
// Passwords and permissions can be written, but have no matching action for reading, unlike the
// tokens above and the quotas below.
inline constexpr std::string_view ActionUsersPasswordWrite = "users.password:write";
inline constexpr std::string_view ActionUsersPermissionsWrite = "users.permissions:write";
inline constexpr std::string_view ActionUsersQuotasRead = "users.quotas:read";
inline constexpr std::string_view ActionUsersQuotasWrite = "users.quotas:write";

}  // namespace lumeris::accesscontrol
