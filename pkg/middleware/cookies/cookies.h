#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/http/handler.h"
#include "base/http/same_site.h"
#include "base/time/duration.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::setting {
struct Cfg;
}

/// Every cookie of the server is written here, so that all have the same attributes.
namespace lumeris::cookies {

struct CookieOptions {
  std::string Path;
  bool Secure = false;
  bool SameSiteDisabled = false;
  http::SameSite SameSiteMode = http::SameSite::Lax;
};

/// The server's sub-path, and what the security settings say.
CookieOptions NewCookieOptions();

/// Adds a cookie that scripts can't read. The caller escapes the value. `maxAge` is in seconds: with 0 the cookie
/// lasts as long as the browser's session, with a negative one it is deleted.
void WriteCookie(http::ResponseWriter& writer, std::string_view name, std::string_view value, int64_t maxAge,
                 const CookieOptions& options = NewCookieOptions());

void DeleteCookie(http::ResponseWriter& writer, std::string_view name,
                  const CookieOptions& options = NewCookieOptions());

/// The login cookie. A lifetime that is not positive deletes it.
void WriteSessionCookie(const models::ReqContext& context, const setting::Cfg& cfg, std::string_view token,
                        Duration maxLifetime);

}  // namespace lumeris::cookies
