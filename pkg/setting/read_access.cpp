// Who may use the server, and how they sign in.

#include <algorithm>

#include "base/text/strings.h"
#include "base/time/duration_text.h"
#include "pkg/setting/readers.h"
#include "pkg/util/strings.h"

namespace lumeris::setting {
namespace {

// The fallback need not be one of the three roles: anonymous access passes "", so an unset role
// stays empty there.
std::string ReadRole(const ini::Key& key, std::string_view fallback) {
  return key.In(fallback, {"Viewer", "Editor", "Admin"});
}

// The fallback is text and goes through the same parser as a written value, so a default can use
// units such as the `d` of `7d`. A value that cannot be parsed becomes an error that the key has
// wrapped, and the callers stop reading at it.
Result<Duration> ReadLifetime(const ini::Key& key, std::string_view fallback) {
  return TRY_OR(ParseExtendedDuration(key.MustWord(fallback)), key.WrapError(error));
}

// Turns one setting into two fields. `disabled` raises the flag and leaves the mode as it was,
// while the other values set the mode and leave the flag alone, so whoever uses the mode has to
// look at the flag too.
void ReadCookieSettings(Cfg& cfg, const ini::Section& section) {
  cfg.CookieSecure = section.Key("cookie_secure").MustBool(false);
  const std::string sameSite = section.Key("cookie_samesite").In("lax", {"lax", "strict", "none", "disabled"});
  if (sameSite == "disabled") {
    cfg.CookieSameSiteDisabled = true;
  } else if (sameSite == "strict") {
    cfg.CookieSameSiteMode = http::SameSite::Strict;
  } else if (sameSite == "none") {
    cfg.CookieSameSiteMode = http::SameSite::None;
  } else {
    // Takes in `lax`, which is also the fallback for an unset key.
    cfg.CookieSameSiteMode = http::SameSite::Lax;
  }
}

// Reads every header option, even where its main switch is off: the maximum age is filled in
// although `strict_transport_security` is false. Whoever writes the headers has to look at the
// switch first.
void ReadSecurityHeaders(Cfg& cfg, const ini::Section& section) {
  cfg.AllowEmbedding = section.Key("allow_embedding").MustBool(false);
  cfg.ContentTypeProtectionHeader = section.Key("x_content_type_options").MustBool(true);
  cfg.XSSProtectionHeader = section.Key("x_xss_protection").MustBool(true);
  cfg.StrictTransportSecurity = section.Key("strict_transport_security").MustBool(false);
  // In seconds, so the default is one day.
  cfg.StrictTransportSecurityMaxAge = section.Key("strict_transport_security_max_age_seconds").MustInt(86400);
  cfg.StrictTransportSecurityPreload = section.Key("strict_transport_security_preload").MustBool(false);
  cfg.StrictTransportSecuritySubDomains = section.Key("strict_transport_security_subdomains").MustBool(false);
  cfg.CSPEnabled = section.Key("content_security_policy").MustBool(false);
  cfg.CSPTemplate = section.Key("content_security_policy_template").String();
}

// The two lifetimes can fail, and they stop the reading at once: a bad inactive lifetime leaves
// the later fields at their earlier values, though the cookie name is already set.
Result<> ReadSessionSettings(Cfg& cfg, const ini::Section& section) {
  constexpr int64_t ShortestRotationMinutes = 2;
  cfg.LoginCookieName = section.Key("login_cookie_name").MustString("zephrin_session");
  cfg.LoginMaxInactiveLifetime = TRY(ReadLifetime(section.Key("login_maximum_inactive_lifetime_duration"), "7d"));
  cfg.LoginMaxLifetime = TRY(ReadLifetime(section.Key("login_maximum_lifetime_duration"), "30d"));
  // Raised to at least two minutes: a written 1, 0 or -5 gives 2, an unset key gives 10, and 30
  // stays 30.
  cfg.TokenRotationIntervalMinutes =
      std::max(section.Key("token_rotation_interval_minutes").MustInt(10), ShortestRotationMinutes);
  return {};
}

void ReadAnonymousSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("auth.anonymous");
  cfg.AnonymousEnabled = section.Key("enabled").MustBool(false);
  cfg.AnonymousOrgName = section.Key("org_name").String();
  cfg.AnonymousOrgRole = ReadRole(section.Key("org_role"), "");
  cfg.AnonymousHideVersion = section.Key("hide_version").MustBool(false);
}

void ReadJWTSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("auth.jwt");
  cfg.JWTAuthEnabled = section.Key("enabled").MustBool(false);
  cfg.JWTAuthHeaderName = section.Key("header_name").String();
  cfg.JWTAuthURLLogin = section.Key("url_login").MustBool(false);
  cfg.JWTAuthEmailClaim = section.Key("email_claim").String();
  cfg.JWTAuthUsernameClaim = section.Key("username_claim").String();
  // An unset key gives an empty JSON object instead of empty text.
  cfg.JWTAuthExpectClaims = section.Key("expect_claims").MustString("{}");
  cfg.JWTAuthJWKSetURL = section.Key("jwk_set_url").String();
  // Read with `MustDuration`, which has no way to report an error, so unlike the session lifetimes
  // this one cannot stop the start.
  cfg.JWTAuthCacheTTL = section.Key("cache_ttl").MustDuration(1h);
  cfg.JWTAuthKeyFile = section.Key("key_file").String();
  cfg.JWTAuthJWKSetFile = section.Key("jwk_set_file").String();
  cfg.JWTAuthAutoSignUp = section.Key("auto_sign_up").MustBool(false);
  cfg.JWTAuthRoleAttributePath = section.Key("role_attribute_path").String();
  cfg.JWTAuthRoleAttributeStrict = section.Key("role_attribute_strict").MustBool(false);
  cfg.JWTAuthAllowAssignZephrinAdmin = section.Key("allow_assign_zephrin_admin").MustBool(false);
}

void ReadAuthProxySettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("auth.proxy");
  cfg.AuthProxyEnabled = section.Key("enabled").MustBool(false);
  cfg.AuthProxyHeaderName = section.Key("header_name").String();
  cfg.AuthProxyHeaderProperty = section.Key("header_property").MustWord();
  cfg.AuthProxyAutoSignUp = section.Key("auto_sign_up").MustBool(true);
  cfg.AuthProxyEnableLoginToken = section.Key("enable_login_token").MustBool(false);
  cfg.AuthProxySyncTTL = section.Key("sync_ttl").MustInt();
  cfg.AuthProxyWhitelist = section.Key("whitelist").String();
  cfg.AuthProxyHeadersEncoded = section.Key("headers_encoded").MustBool(false);
  // Each item pairs an attribute with the header that carries it, as in `Name:X-Name`. An item
  // without a colon is skipped without a message, and if an attribute comes twice, the later
  // header wins.
  for (const std::string& item : util::SplitString(section.Key("headers").String())) {
    if (const auto [attribute, header, found] = text::Cut(item, ":"); found) {
      cfg.AuthProxyHeaders[std::string(attribute)] = header;
    }
  }
}

}  // namespace

// Cookies and response headers are set in the same section, so both helpers get it passed in,
// while the helpers of `ReadAuthSettings` for anonymous, JWT and proxy access open their own.
// Nothing here can fail.
void ReadSecuritySettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("security");
  cfg.SecretKey = section.Key("secret_key").String();
  cfg.DisableGravatar = section.Key("disable_gravatar").MustBool(true);
  cfg.DisableBruteForceLoginProtection = section.Key("disable_brute_force_login_protection").MustBool(false);
  cfg.AngularSupportEnabled = section.Key("angular_support_enabled").MustBool(true);
  ReadCookieSettings(cfg, section);
  ReadSecurityHeaders(cfg, section);

  const std::vector<std::string> hosts = util::SplitString(section.Key("data_source_proxy_whitelist").String());
  // Adds to the hosts that are already there, so reading into the same `Cfg` again would not
  // remove any.
  cfg.DataProxyWhiteList.insert(hosts.begin(), hosts.end());

  cfg.DisableInitAdminCreation = section.Key("disable_initial_admin_creation").MustBool(false);
  cfg.AdminUser = section.Key("admin_user").String();
  cfg.AdminPassword = section.Key("admin_password").String();
  // The fallback is built from the user name, so `admin_user` must be read first: `admin` gives
  // `admin@localhost`.
  cfg.AdminEmail = section.Key("admin_email").MustString(cfg.AdminUser + "@localhost");
}

// Fails only over the lifetime of invitations, which is read last, so the other user settings are
// filled in by then.
Result<> ReadUserSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("users");
  cfg.AllowUserSignUp = section.Key("allow_sign_up").MustBool(true);
  cfg.AllowUserOrgCreate = section.Key("allow_org_create").MustBool(true);
  cfg.AutoAssignOrg = section.Key("auto_assign_org").MustBool(true);
  cfg.AutoAssignOrgId = section.Key("auto_assign_org_id").MustInt(1);
  cfg.AutoAssignOrgRole = ReadRole(section.Key("auto_assign_org_role"), "Editor");
  cfg.VerifyEmailEnabled = section.Key("verify_email_enabled").MustBool(false);
  cfg.CaseInsensitiveLogin = section.Key("case_insensitive_login").MustBool(false);
  cfg.LoginHint = section.Key("login_hint").String();
  cfg.PasswordHint = section.Key("password_hint").String();
  cfg.DefaultTheme = section.Key("default_theme").MustWord();
  cfg.DefaultLocale = section.Key("default_locale").String();
  cfg.HomePage = section.Key("home_page").String();
  cfg.ExternalUserManageLinkUrl = section.Key("external_manage_link_url").String();
  cfg.ExternalUserManageLinkName = section.Key("external_manage_link_name").String();
  cfg.ExternalUserManageInfo = section.Key("external_manage_info").String();
  cfg.ViewersCanEdit = section.Key("viewers_can_edit").MustBool(false);
  cfg.EditorsCanAdmin = section.Key("editors_can_admin").MustBool(false);

  // Empty items are dropped, so `a,,b` hides two users and an unset key hides nobody.
  const std::vector<std::string> hidden = SplitAtCommasDroppingEmpty(section.Key("hidden_users").String());
  cfg.HiddenUsers.insert(hidden.begin(), hidden.end());

  cfg.UserInviteMaxLifetime = TRY(ReadLifetime(section.Key("user_invite_max_lifetime_duration"), "24h"));
  // 15m itself passes and 10m fails. The check follows the assignment, so on failure `cfg` already
  // holds the refused value and must not be used.
  if (cfg.UserInviteMaxLifetime < 15min) {
    return errors::New(
        "the minimum supported value for the `user_invite_max_lifetime_duration` configuration is 15m (15 minutes)");
  }
  return {};
}

// The session settings come first and are the one part that can fail. After such an error neither
// the rest of [auth] nor the sections of the single sign-in methods are read, so the caller must
// give up on this `Cfg`.
Result<> ReadAuthSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("auth");
  TRY(ReadSessionSettings(cfg, section));
  cfg.ApiKeyMaxSecondsToLive = section.Key("api_key_max_seconds_to_live").MustInt(-1);
  cfg.DisableSyncLock = section.Key("disable_sync_lock").MustBool(false);
  cfg.DisableLoginForm = section.Key("disable_login_form").MustBool(false);
  cfg.DisableSignoutMenu = section.Key("disable_signout_menu").MustBool(false);
  cfg.SignoutRedirectUrl = section.Key("signout_redirect_url").String();
  cfg.OAuthAutoLogin = section.Key("oauth_auto_login").MustBool(false);
  // In seconds, so the default gives a user ten minutes.
  cfg.OAuthCookieMaxAge = section.Key("oauth_state_cookie_max_age").MustInt(600);
  cfg.OAuthAllowInsecureEmailLookup = section.Key("oauth_allow_insecure_email_lookup").MustBool(false);
  cfg.OAuthSkipOrgRoleUpdateSync = section.Key("oauth_skip_org_role_update_sync").MustBool(false);
  cfg.SigV4AuthEnabled = section.Key("sigv4_auth_enabled").MustBool(false);
  cfg.SigV4VerboseLogging = section.Key("sigv4_verbose_logging").MustBool(false);
  cfg.AzureAuthEnabled = section.Key("azure_auth_enabled").MustBool(false);

  // Basic sign-in has its own section and is on unless it is turned off there. The anonymous, JWT
  // and proxy methods read below are off by default.
  cfg.BasicAuthEnabled = cfg.Raw.Section("auth.basic").Key("enabled").MustBool(true);
  ReadAnonymousSettings(cfg);
  ReadJWTSettings(cfg);
  ReadAuthProxySettings(cfg);
  return {};
}

// With an empty section, access control and its cache are on and the validation of permissions is
// off.
void ReadAccessControlSettings(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("rbac");
  cfg.RBACEnabled = section.Key("enabled").MustBool(true);
  cfg.RBACPermissionCache = section.Key("permission_cache").MustBool(true);
  cfg.RBACPermissionValidationEnabled = section.Key("permission_validation_enabled").MustBool(false);
}

void ReadLDAPConfig(Cfg& cfg) {
  const ini::Section section = cfg.Raw.Section("auth.ldap");
  cfg.LDAPEnabled = section.Key("enabled").MustBool(false);
  // Taken as written: a reference to another key inside the path stays unresolved. The same holds
  // for `sync_cron` below.
  cfg.LDAPConfigFile = section.Key("config_file").Value();
  cfg.LDAPSkipOrgRoleSync = section.Key("skip_org_role_sync").MustBool(false);
  cfg.LDAPAllowSignup = section.Key("allow_sign_up").MustBool(true);
  cfg.LDAPActiveSyncEnabled = section.Key("active_sync_enabled").MustBool(false);
  cfg.LDAPSyncCron = section.Key("sync_cron").Value();
}

}  // namespace lumeris::setting
