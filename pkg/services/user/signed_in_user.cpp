/*
 * Describes a caller to the JSON and database layers and answers questions about it from its own
 * fields. Nothing here loads data, so permissions must be in the map before they can be found. The
 * identity checks in the header decide which kind of cache key a caller gets.
 */
#include "pkg/services/user/signed_in_user.h"

#include "pkg/util/strings.h"

namespace lumeris::user {

DESCRIBE(UserDisplayDTO, FIELD(ID, .json = "id,omitempty"), FIELD(Name, .json = "name,omitempty"),
         FIELD(Login, .json = "login,omitempty"), FIELD(AvatarUrl, .json = "avatarUrl"));

DESCRIBE(SignedInUser, FIELD(UserID, .orm = "user_id"), FIELD(OrgID, .orm = "org_id"), FIELD(OrgName), FIELD(OrgRole),
         FIELD(ExternalAuthModule), FIELD(ExternalAuthID, .orm = "external_auth_id"), FIELD(Login), FIELD(Name),
         FIELD(Email), FIELD(ApiKeyID, .orm = "api_key_id"), FIELD(IsServiceAccount), FIELD(OrgCount),
         FIELD(IsZephrinAdmin), FIELD(IsAnonymous), FIELD(IsDisabled), FIELD(HelpFlags1), FIELD(LastSeenAt),
         FIELD(Teams), FIELD(Permissions, .json = "-", .orm = "-"));

const PermissionSet* SignedInUser::PermissionsIn(int64_t orgID) const {
  const auto found = Permissions.find(orgID);
  // The pointer leads into the map and is valid only while the entry stays there.
  return found != Permissions.end() ? &found->second : nullptr;
}

bool SignedInUser::HasRole(const roletype::RoleType& role) const {
  return IsZephrinAdmin || OrgRole.Includes(role);
}

Result<std::string> SignedInUser::GetCacheKey() const {
  // The order matters when several ids are set: a service account 5 that calls with API key 9 in
  // organisation 2 gets "2-apikey-9", and without the key "2-service-5".
  if (IsRealUser()) {
    return text::Format("%d-user-%d", OrgID, UserID);
  }
  if (IsApiKeyUser()) {
    return text::Format("%d-apikey-%d", OrgID, ApiKeyID);
  }
  if (IsServiceAccountUser()) {
    return text::Format("%d-service-%d", OrgID, UserID);
  }
  return ErrNoUniqueID;
}

bool SignedInUser::ShouldUpdateLastSeenAt(const Time& now) const {
  // Exactly five minutes is not yet enough.
  return UserID > 0 && now - LastSeenAt > 5min;
}

std::string SignedInUser::NameOrFallback() const {
  return util::StringsFallback3(Name, Login, Email);
}

UserDisplayDTO SignedInUser::ToUserDisplayDTO() const {
  return {.ID = UserID, .Name = Name, .Login = Login};
}

}  // namespace lumeris::user
