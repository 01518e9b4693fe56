/*
 * Builds the front end's HTML page with its boot data, and answers page routes and unknown
 * addresses with it. The delivery URL and the script's name are worked out once, when the object
 * is made, and requests then share them unchanged. For a request, `SetIndexViewData` gathers
 * settings, preferences, user and menu; `Answer` hands the result to `Render`, or turns a failure
 * into status 500. Other handlers can call those two steps themselves and change the data in
 * between.
 */
#include "pkg/api/index/index_page.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/os/file.h"
#include "base/text/path.h"
#include "base/text/strings.h"
#include "base/tmpl/value.h"
#include "pkg/api/dtos/gravatar.h"
#include "pkg/api/frontendsettings/frontend_settings.h"
#include "pkg/middleware/guards.h"
#include "pkg/models/req_context.h"
#include "pkg/services/accesscontrol/checks.h"
#include "pkg/services/dashboards/accesscontrol.h"
#include "pkg/services/dashboards/dashboard_service.h"
#include "pkg/services/featuremgmt/toggles.h"
#include "pkg/services/hooks/hooks.h"
#include "pkg/services/preference/preference.h"
#include "pkg/services/updatechecker/zephrin.h"
#include "pkg/setting/cfg.h"

namespace lumeris::api {
namespace {

using dtos::IndexViewData;
using models::ReqContext;

constexpr std::string_view ContentDeliveryPrefix = "tessaly";
// Has no leading slash, because a delivery URL goes right before it and has to bring its own.
constexpr std::string_view AppScript = "public/build/app.js";

/// Browsers keep the script for a year, so each build needs a name of its own. On a delivery network the path has the
/// version; here a checksum follows.
std::string FindAppScript(const setting::Cfg& cfg, const std::string& contentDeliveryURL) {
  if (!contentDeliveryURL.empty()) {
    return text::Concat(contentDeliveryURL, AppScript);
  }
  // The first 16 hex digits of the hash are enough to tell builds apart, as in
  // "public/build/app.js?0123456789abcdef". A file that can't be read gives an empty name and
  // doesn't stop the server from starting.
  const Result<std::string> script = os::ReadFile(path::Join(cfg.StaticRootPath, "build/app.js"));
  return script ? text::Concat(AppScript, "?", crypto::Sha256Hex(*script).substr(0, 16)) : "";
}

// A stored preference wins over the browser's header. Of the header only the first entry counts,
// so "de-DE,de;q=0.9" gives "de-DE"; the weights are not compared. With neither, the answer is
// "en-US".
std::string LocaleOf(const ReqContext& c, std::string_view preferred) {
  if (!preferred.empty()) {
    return std::string(preferred);
  }
  const std::string_view accepted = c.Req().Header.Get("Accept-Language");
  return accepted.empty() ? "en-US" : std::string(text::Cut(accepted, ",").Before);
}

/// This server, for the renderer's browser, which runs beside it.
std::string LoopbackURL(const setting::Cfg& cfg) {
  // HTTP2 names a protocol and not a URL scheme, and browsers speak it only over TLS, hence
  // "https".
  const std::string_view scheme = cfg.Protocol == setting::Scheme::HTTP2 ? "https" : setting::String(cfg.Protocol);
  return text::Concat(scheme, "://localhost:", cfg.HTTPPort);
}

}  // namespace

// `appScript` is computed from `contentDeliveryURL`, so the header must go on declaring them in
// this order: members are initialised in order of declaration. A script replaced on disk later
// keeps its old name here until a new object is made.
IndexPage::IndexPage(const Services& services)
    : services(services),
      contentDeliveryURL(services.Cfg.GetContentDeliveryURL(ContentDeliveryPrefix)),
      appScript(FindAppScript(services.Cfg, contentDeliveryURL)) {}

void IndexPage::Render(const ReqContext& c, int status, const IndexViewData& data) {
  c.HTML(status, "index", tmpl::Value::Of(data));
}

// The status asked for is sent only if the boot data is complete. An unknown address therefore
// gets 500 instead of 404 when, say, the preferences can't be read.
void IndexPage::Answer(ReqContext& c, int status) const {
  Render(c, status,
         TRY_OR(SetIndexViewData(c),
                c.Handle(services.Cfg, http::StatusInternalServerError, "Failed to get settings", error)));
}

void IndexPage::Index(ReqContext& c) const {
  if (c.IsAnonymous && appScript.empty()) {
    middleware::WriteRedirectCookie(c);  // The page offers to sign in, which is to lead back to it.
  }
  Answer(c, http::StatusOK);
}

void IndexPage::NotFoundHandler(ReqContext& c) const {
  if (c.IsApiRequest()) {
    c.JsonApiErr(http::StatusNotFound, "Not found");
  } else {
    Answer(c, http::StatusNotFound);
  }
}

// A failed lookup counts as no permission, so it hides editing from the user but doesn't cost them
// the page.
bool IndexPage::EditorInAnyFolder(const ReqContext& c) const {
  return services.Dashboards.HasEditPermissionInFolders(c.Ctx(), c.User()).Or(false);
}

Result<dtos::CurrentUser> IndexPage::MakeCurrentUser(const ReqContext& c) const {
  dtos::CurrentUser user{.IsSignedIn = c.IsSignedIn,
                         .Id = c.UserID,
                         .ExternalUserId = c.ExternalAuthID,
                         .Login = c.Login,
                         .Email = c.Email,
                         .Name = c.Name.empty() ? c.Login : c.Name,
                         .OrgCount = c.OrgCount,
                         .OrgId = c.OrgID,
                         .OrgName = c.OrgName,
                         .OrgRole = c.OrgRole,
                         .IsZephrinAdmin = c.IsZephrinAdmin,
                         .GravatarUrl = dtos::GetGravatarUrl(services.Cfg, c.Email),
                         .HelpFlags1 = c.HelpFlags1.Bits};
  // With access control off the map stays empty, and the front end has to go by the role.
  if (!services.AccessControl.IsDisabled()) {
    // Scopes are dropped: an entry says that the user may do this somewhere, not everywhere. A
    // failure here, unlike in `EditorInAnyFolder`, fails the whole page.
    for (const auto& [action, scopes] : TRY(services.AccessService.GetUserPermissions(c.Ctx(), c.User()))) {
      user.Permissions.emplace(action, true);
    }
  }
  return user;
}

Result<IndexViewData> IndexPage::SetIndexViewData(ReqContext& c) const {
  const setting::Cfg& cfg = services.Cfg;
  // Asked once and used twice, for the user's flag and for the menu, so that the two can't
  // disagree. The folder lookup is the fallback for when access control is off.
  const bool hasEditPermission = accesscontrol::HasAccess(services.AccessControl, c)(
      [this](const ReqContext& request) { return EditorInAnyFolder(request); },
      accesscontrol::EvalAny(dashboards::ActionDashboardsCreate, dashboards::ActionFoldersCreate));

  dtos::FrontendSettings settings = TRY(services.FrontendSettings.GetFrontendSettingsMap(c));
  IndexViewData data{.Settings = std::move(settings),
                     .AppUrl = cfg.AppURL,
                     .AppSubUrl = cfg.AppSubURL,
                     .GoogleAnalyticsId = cfg.GoogleAnalyticsId,
                     .GoogleAnalytics4Id = cfg.GoogleAnalytics4Id,
                     .GoogleTagManagerId = cfg.GoogleTagManagerId,
                     .BuildVersion = cfg.BuildVersion,
                     .BuildCommit = cfg.BuildCommit,
                     .NewZephrinVersionExists = services.UpdateChecker.UpdateAvailable(),
                     .NewZephrinVersion = services.UpdateChecker.LatestVersion(),
                     .AppName = std::string(setting::ApplicationName),
                     .AppNameBodyClass = "app-zephrin",
                     .FavIcon = "public/img/fav32.png",
                     .AppleTouchIcon = "public/img/apple-touch-icon.png",
                     .AppTitle = "Ardentix lumeris",
                     .Sentry = cfg.Sentry,
                     .ContentDeliveryURL = contentDeliveryURL,
                     .LoadingLogo = "public/img/zephrin_icon.svg",
                     .Nonce = c.RequestNonce,
                     .AppScript = appScript};
  data.Settings.DateFormats = cfg.DateFormats;
  data.Settings.IsPublicDashboardView = c.IsPublicDashboardView;
  if (c.IsRenderCall && !cfg.ServeFromSubPath) {
    data.AppUrl = LoopbackURL(cfg);
    data.AppSubUrl = "";
    data.Settings.AppSubUrl = "";
  }

  const preference::Preference preferences =
      TRY(services.Preferences.GetWithDefaults(c.Ctx(), {.Teams = c.Teams, .OrgID = c.OrgID, .UserID = c.UserID}));
  const bool knowsLocales = services.Features.IsEnabled(featuremgmt::FlagInternationalization);
  data.Theme = preferences.Theme;
  data.User = TRY(MakeCurrentUser(c));
  data.User.HasEditPermissionInFolders = hasEditPermission;
  data.User.Timezone = preferences.Timezone;
  data.User.WeekStart = preferences.WeekStart;
  // The stored locale is used only while the internationalization feature is on; otherwise the
  // browser's header decides, even for users who have saved one.
  data.User.Locale = LocaleOf(c, knowsLocales && preferences.JSONData ? preferences.JSONData->Locale : "");
  // Other values are ignored, so "?theme=pink" leaves the stored theme in place.
  if (const std::string theme = c.Query("theme"); theme == "light" || theme == "dark") {
    data.Theme = theme;
  }
  // Must follow the query's override. It comes before the hooks, so a hook that changes `Theme`
  // has to set this flag as well.
  data.User.LightTheme = data.Theme == "light";

  data.NavTree = TRY(services.Navigation.GetNavTree(c, hasEditPermission));
  services.Hooks.RunIndexDataHooks(data, c);
  // Sorted after the hooks, so that links they add find their place by weight. The sort is stable:
  // links of equal weight stay in the order in which they were added.
  std::ranges::stable_sort(data.NavTree, {}, &navtree::NavLink::SortWeight);
  return data;
}

}  // namespace lumeris::api
