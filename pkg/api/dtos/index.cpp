#include "pkg/api/dtos/index.h"

namespace lumeris::dtos {

DESCRIBE(CurrentUser, FIELD(IsSignedIn, .json = "isSignedIn"), FIELD(Id, .json = "id"),
         FIELD(ExternalUserId, .json = "externalUserId"), FIELD(Login, .json = "login"), FIELD(Email, .json = "email"),
         FIELD(Name, .json = "name"), FIELD(LightTheme, .json = "lightTheme"), FIELD(OrgCount, .json = "orgCount"),
         FIELD(OrgId, .json = "orgId"), FIELD(OrgName, .json = "orgName"), FIELD(OrgRole, .json = "orgRole"),
         FIELD(IsZephrinAdmin, .json = "isZephrinAdmin"), FIELD(GravatarUrl, .json = "gravatarUrl"),
         FIELD(Timezone, .json = "timezone"), FIELD(WeekStart, .json = "weekStart"), FIELD(Locale, .json = "locale"),
         FIELD(HelpFlags1, .json = "helpFlags1"),
         FIELD(HasEditPermissionInFolders, .json = "hasEditPermissionInFolders"),
         FIELD(Permissions, .json = "permissions,omitempty"));

DESCRIBE(IndexViewData, FIELD(User), FIELD(Settings), FIELD(AppUrl), FIELD(AppSubUrl), FIELD(GoogleAnalyticsId),
         FIELD(GoogleAnalytics4Id), FIELD(GoogleTagManagerId), FIELD(NavTree), FIELD(BuildVersion), FIELD(BuildCommit),
         FIELD(Theme), FIELD(NewZephrinVersionExists), FIELD(NewZephrinVersion), FIELD(AppName),
         FIELD(AppNameBodyClass), FIELD(FavIcon), FIELD(AppleTouchIcon), FIELD(AppTitle), FIELD(Sentry),
         FIELD(ContentDeliveryURL), FIELD(LoadingLogo), FIELD(Nonce), FIELD(AppScript), FIELD(IsLoginPage));

}  // namespace lumeris::dtos
