/*
 * Defines fixed errors as inline constexpr objects, so each is a single object with one text in
 * the whole program, however many sources include the header. Code returns an error by its name,
 * and callers tell it from others without parsing the text. No text has a place for an id or a
 * name, so such details must be reported in another way. Rewording a text changes what clients
 * read, while renaming an object touches only code.
 */
#pragma once

#include "base/errors/error.h"

/// The errors that stores and services of several packages return and their callers recognise. Clients see the texts.
namespace lumeris::models {

// Legacy alerts and their notification channels.
inline constexpr errors::Named ErrCannotChangeStateOnPausedAlert{"cannot change state on pause alert"};
inline constexpr errors::Named ErrRequiresNewState{"update alert state requires a new state"};
inline constexpr errors::Named ErrChannelFrequencyMissing{"notification frequency not specified"};
// Tells of a version that no longer matches, so a caller can tell a concurrent change from other
// failures of the update.
inline constexpr errors::Named ErrChannelStateVersionConflict{"alert notification state update version conflict"};
// About creating a uid, not about looking one up; playlists have their own counterpart below.
inline constexpr errors::Named ErrChannelUIDGeneration{"failed to generate unique alert notification uid"};

// Permissions of dashboards and folders.
inline constexpr errors::Named ErrDashboardPermissionWithoutSubject{
    "user id and team id cannot both be empty for a dashboard permission"};
// Zero counts as missing here, as does a negative id.
inline constexpr errors::Named ErrDashboardPermissionWithoutDashboard{
    "dashboard id must be greater than zero for a dashboard permission"};
inline constexpr errors::Named ErrFolderPermissionWithoutSubject{
    "user id and team id cannot both be empty for a folder permission"};
inline constexpr errors::Named ErrFolderPermissionWithoutFolder{
    "folder id must be greater than zero for a folder permission"};
// Names neither dashboards nor folders, so it fits the entries of both. Together with the next
// error it makes user, team and role exclude each other within one entry.
inline constexpr errors::Named ErrPermissionWithUserAndTeam{"permissions cannot have both a user and team"};
inline constexpr errors::Named ErrPermissionWithRole{"team and user permissions cannot have an associated role"};

// Invitations and e-mail.
inline constexpr errors::Named ErrEmailCodeInvalid{"invalid or expired email code"};
inline constexpr errors::Named ErrSmtpNotConfigured{
    "SMTP not configured, check your user.conf config file's ZQ_SMTP_XXX properties."};

// Organisations.
inline constexpr errors::Named ErrOrganizationNotFound{"organization not found"};
inline constexpr errors::Named ErrOrganizationNameTaken{"organization name is taken"};
inline constexpr errors::Named ErrLastOrganizationAdmin{"cannot remove last organization admin"};
// Concerns the account's last membership, whereas the error before it concerns the organisation's
// last administrator. RemoveOrgUserCommand avoids it with MayDeleteServerAdmin.
inline constexpr errors::Named ErrServerAdminOrphaned{"cannot remove a server admin from the last organization"};
// The membership is missing, which says nothing about the account; that case is ErrUserNotFound.
inline constexpr errors::Named ErrOrganizationUserNotFound{"cannot find the organization user"};
inline constexpr errors::Named ErrUserAlreadyInOrganization{"user is already added to organization"};

// Playlists.
inline constexpr errors::Named ErrPlaylistNotFound{"Playlist not found"};
inline constexpr errors::Named ErrPlaylistUIDGeneration{"failed to generate unique playlist UID"};

// Plug-in settings and quotas.
inline constexpr errors::Named ErrPluginSettingNotFound{"plugin setting not found"};
inline constexpr errors::Named ErrInvalidQuotaTarget{"invalid quota target"};

// Teams.
inline constexpr errors::Named ErrCommandMissingFields{"command missing required fields"};
inline constexpr errors::Named ErrTeamNotFound{"team not found"};
inline constexpr errors::Named ErrTeamNameTaken{"team name is taken"};
inline constexpr errors::Named ErrTeamMemberNotFound{"team member not found"};
// The team's counterpart of ErrLastOrganizationAdmin. Its text doesn't mention the team, so a
// client has to know it from the request.
inline constexpr errors::Named ErrLastTeamAdmin{"not allowed to remove last admin"};
inline constexpr errors::Named ErrTeamUpdateNotAllowed{"user not allowed to update team"};
// Kept apart from the error above: here the team's organisation is the reason, not the user's
// rights within it.
inline constexpr errors::Named ErrTeamInOtherOrganization{"user not allowed to update team in another org"};
inline constexpr errors::Named ErrUserAlreadyInTeam{"user is already added to this team"};

// Users and their sessions. The user package has an ErrUserNotFound of its own, which is a different error.
inline constexpr errors::Named ErrUserNotFound{"user not found"};
inline constexpr errors::Named ErrUserTokenNotFound{"user token not found"};
// Separate from ErrUserTokenNotFound, so that callers can tell a token that is invalid from one
// that isn't there.
inline constexpr errors::Named ErrInvalidSessionToken{"invalid session token"};

}  // namespace lumeris::models
