#include "pkg/util/proxyutil/proxyutil.h"

#include <algorithm>
#include <map>

#include "base/http/cookie.h"
#include "base/http/proxy/reverse_proxy.h"
#include "base/text/strings.h"

namespace lumeris::proxyutil {

void PrepareProxyRequest(http::Request& request) {
  for (const std::string_view name : {"X-Forwarded-Host", "X-Forwarded-Port", "X-Forwarded-Proto"}) {
    request.Header.Del(name);
  }
  if (!request.RemoteAddr.empty()) {
    const std::string_view earlier = request.Header.Get("X-Forwarded-For");
    const std::string caller = http::RemoteHost(request);
    request.Header.Set("X-Forwarded-For", earlier.empty() ? caller : text::Concat(earlier, ", ", caller));
  }
}

void ClearCookieHeader(http::Request& request, const std::vector<std::string>& keep,
                       const std::vector<std::string>& skip) {
  std::map<std::string, std::string> kept;
  for (const http::Cookie& cookie : http::ReadCookies(request.Header)) {
    // While a panel is drawn, "renderKey" signs in as the user, like the login cookie.
    if (std::ranges::count(keep, cookie.Name) > 0 && std::ranges::count(skip, cookie.Name) == 0 &&
        cookie.Name != "renderKey") {
      kept[cookie.Name] = cookie.Value;
    }
  }
  request.Header.Del("Cookie");
  for (const auto& [name, value] : kept) {
    const bool needsQuotes = value.find_first_of(" ,") != std::string::npos;
    http::AddCookie(request.Header, name, needsQuotes ? text::Concat("\"", value, "\"") : value);
  }
}

void SetProxyResponseHeaders(http::Header& header) {
  header.Set("Content-Security-Policy", "sandbox");
}

}  // namespace lumeris::proxyutil
