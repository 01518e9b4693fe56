/*
 * Lets a request through to the next handler or refuses it by comparing host names. `Middleware`
 * asks `IsExempt` first and `IsOriginAllowed` only for the rest, answering 400 when that fails and
 * 403 when it says no. The sets of names are filled beforehand and read without a lock while
 * requests are served.
 */
#include "pkg/middleware/csrf/csrf.h"

#include "base/http/cookie.h"
#include "base/http/reply.h"
#include "base/text/strings.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/address.h"

namespace lumeris::csrf {
namespace {

// The port "0" only fills in for an absent one and is dropped with it.
Result<std::string> HostOf(std::string_view hostAndPort) {
  return TRY(util::SplitHostPortDefault(hostAndPort, "", "0")).Host;
}

}  // namespace

Service::Service(const setting::Cfg& cfg) : loginCookieName(cfg.LoginCookieName) {
  const setting::DynamicSection security = cfg.SectionWithEnvOverrides("security");
  for (std::string& name : text::Fields(security.Key("csrf_additional_headers").String())) {
    AddAdditionalHeaders(std::move(name));
  }
  for (std::string& hostName : text::Fields(security.Key("csrf_trusted_origins").String())) {
    TrustOrigin(std::move(hostName));
  }
}

web::Middleware Service::Middleware() const {
  return [this](http::Handler next) -> http::Handler {
    return [this, next = std::move(next)](http::ResponseWriter& writer, http::Request& request) {
      // An exempt request has none of its hosts parsed, so a malformed one can't cause a 400
      // there.
      const Result<bool> allowed = IsExempt(request) ? true : IsOriginAllowed(request);
      if (!allowed.Ok()) {
        http::ReplyError(writer, allowed.Err().Text(), http::StatusBadRequest);
      } else if (!*allowed) {
        http::ReplyError(writer, "origin not allowed", http::StatusForbidden);
      } else {
        next(writer, request);
      }
    };
  };
}

// Without the login cookie there is no session that another site could misuse. GET is not exempt,
// and safe paths must match exactly.
bool Service::IsExempt(const http::Request& request) const {
  return !http::FindCookie(request.Header, loginCookieName) || request.Method == "HEAD" ||
         request.Method == "OPTIONS" || request.Method == "TRACE" || safeEndpoints.contains(request.URL.Path);
}

Result<bool> Service::IsOriginAllowed(const http::Request& request) const {
  // The host is parsed before the origin is looked at, so a malformed one is refused even when no
  // origin was sent.
  const std::string serverHost = TRY(HostOf(request.Host));
  const std::string_view originHeader = request.Header.Get("Origin");
  if (originHeader.empty()) {
    return true;
  }
  const url::URL origin = TRY(url::Parse(originHeader));
  const std::string_view originHost = origin.Hostname();

  bool isOwn = originHost == serverHost || trustedOrigins.contains(originHost);
  // The headers are read even if the origin already matched, so a malformed one still gives 400,
  // unless an earlier header in the set's order matched and ended the loop.
  for (const std::string& name : hostHeaders) {
    if (TRY(HostOf(request.Header.Get(name))) == originHost) {
      isOwn = true;
      break;
    }
  }
  // The origin "null" has no host, and must not pass as equal to an absent header.
  return isOwn && !serverHost.empty() && !originHost.empty();
}

}  // namespace lumeris::csrf
