/*
 * Builds the server's cookies from the process-wide settings. Deleting a cookie and writing the
 * login cookie both end in `WriteCookie`, which sets the attributes.
 */
#include "pkg/middleware/cookies/cookies.h"

#include "base/http/cookie.h"
#include "pkg/models/req_context.h"
#include "pkg/setting/cfg.h"
#include "pkg/setting/process.h"

namespace lumeris::cookies {
namespace {

// It must be negative, because 0 means a cookie without a set age.
constexpr int64_t DeleteAtOnce = -1;

}  // namespace

CookieOptions NewCookieOptions() {
  const setting::ProcessSettings& settings = setting::Process();
  return {.Path = settings.AppSubUrl.empty() ? "/" : settings.AppSubUrl,
          .Secure = settings.CookieSecure,
          .SameSiteDisabled = settings.CookieSameSiteDisabled,
          .SameSiteMode = settings.CookieSameSiteMode};
}

void WriteCookie(http::ResponseWriter& writer, std::string_view name, std::string_view value, int64_t maxAge,
                 const CookieOptions& options) {
  http::SetCookie(writer.Header(),
                  {.Name = std::string(name),
                   .Value = std::string(value),
                   .Path = options.Path,
                   .MaxAge = maxAge,
                   .HttpOnly = true,
                   .Secure = options.Secure,
                   .SameSite = options.SameSiteDisabled ? http::SameSite::Unset : options.SameSiteMode});
}

// Browsers match a cookie by name and path, so `options` needs the path with which the cookie was
// written, or the old one stays.
void DeleteCookie(http::ResponseWriter& writer, std::string_view name, const CookieOptions& options) {
  WriteCookie(writer, name, "", DeleteAtOnce, options);
}

void WriteSessionCookie(const models::ReqContext& context, const setting::Cfg& cfg, std::string_view token,
                        Duration maxLifetime) {
  // The division drops fractions: 1900ms gives 1, and 500ms gives 0, which makes a cookie for the
  // browser's session. Only a lifetime of zero or less deletes.
  const int64_t maxAge = maxLifetime > 0s ? maxLifetime / 1s : DeleteAtOnce;
  WriteCookie(context.Resp(), cfg.LoginCookieName, url::QueryEscape(token), maxAge);
}

}  // namespace lumeris::cookies
