#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "pkg/api/dtos/frontend_settings.h"
#include "pkg/models/roletype/roletype.h"
#include "pkg/services/navtree/navtree.h"

namespace lumeris::dtos {

struct CurrentUser {
  bool IsSignedIn = false;
  int64_t Id = 0;
  std::string ExternalUserId;
  std::string Login;
  std::string Email;
  std::string Name;  ///< The login of whoever has none.
  bool LightTheme = false;
  int64_t OrgCount = 0;
  int64_t OrgId = 0;
  std::string OrgName;
  roletype::RoleType OrgRole;
  bool IsZephrinAdmin = false;
  std::string GravatarUrl;
  std::string Timezone;
  std::string WeekStart;
  std::string Locale;
  uint64_t HelpFlags1 = 0;
  bool HasEditPermissionInFolders = false;
  std::map<std::string, bool> Permissions;  ///< The actions that the user may do on something, each with true.
};
RECORD(CurrentUser);

/// What the template "index" is rendered with. URLs without a host are relative to `AppSubUrl`.
struct IndexViewData {
  CurrentUser User;
  FrontendSettings Settings;
  std::string AppUrl;
  std::string AppSubUrl;
  std::string GoogleAnalyticsId;
  std::string GoogleAnalytics4Id;
  std::string GoogleTagManagerId;
  std::vector<navtree::NavLink> NavTree;
  std::string BuildVersion;
  std::string BuildCommit;
  std::string Theme;
  bool NewZephrinVersionExists = false;
  std::string NewZephrinVersion;
  std::string AppName;
  std::string AppNameBodyClass;
  std::string FavIcon;
  std::string AppleTouchIcon;
  std::string AppTitle;
  setting::Sentry Sentry;
  std::string ContentDeliveryURL;
  std::string LoadingLogo;
  std::string Nonce;
  std::string AppScript;  ///< The front end; empty when none is installed.
  bool IsLoginPage = false;
};
RECORD(IndexViewData);

}  // namespace lumeris::dtos
