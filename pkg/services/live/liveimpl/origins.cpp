/*
 * Decides by its Origin header whether a request may connect. New parses the configured URL and
 * compiles the patterns once, so that Allows only compares. Allows tries the server's own host
 * before the patterns, and logs a warning with each refusal.
 */
#include "pkg/services/live/liveimpl/origins.h"

#include <algorithm>

#include "base/http/request.h"
#include "base/text/strings.h"
#include "base/text/unicode.h"
#include "pkg/setting/origins.h"

namespace lumeris::live {

Result<Origins> Origins::New(std::string_view appURL, const std::vector<std::string>& allowed) {
  url::URL parsed = TRY_OR(url::Parse(appURL), errors::Format("error parsing AppURL %s: %w", appURL, error));
  return Origins(std::move(parsed), allowed, TRY(setting::GetAllowedOriginGlobs(allowed)));
}

bool Origins::Allows(const http::Request& request) const {
  const std::string origin(request.Header.Get("Origin"));
  // The star counts here only as the sole entry; in a longer list it is one pattern among the
  // others.
  if (origin.empty() || (allowed.size() == 1 && allowed.front() == "*")) {
    return true;
  }
  const Result<url::URL> parsed = url::Parse(text::ToLower(origin));
  if (!parsed) {
    logger.Warn("Failed to parse request origin", "error", parsed.Err(), "origin", origin);
    return false;
  }
  if (IsOwn(*parsed, request.Host) ||
      std::ranges::any_of(patterns, [&](const text::Glob& pattern) { return pattern.Matches(origin); })) {
    return true;
  }
  logger.Warn("Request Origin is not authorized", "origin", origin, "host", request.Host, "appUrl", appURL.String(),
              "allowedOrigins", text::Join(allowed, ","));
  return false;
}

// Proxies may change the host, so the configured URL counts too.
bool Origins::IsOwn(const url::URL& origin, std::string_view host) const {
  if (text::AsciiEqualFold(origin.Host, host)) {
    return true;
  }
  // When the origin names no port, ports are not compared: an app URL on port 3000 still matches
  // it by host name. The scheme must agree either way.
  const bool isSameHost = origin.Port().empty() ? text::AsciiEqualFold(origin.Hostname(), appURL.Hostname())
                                                : text::AsciiEqualFold(origin.Host, appURL.Host);
  return isSameHost && text::AsciiEqualFold(origin.Scheme, appURL.Scheme);
}

}  // namespace lumeris::live
