#include "base/http/client/route.h"

#include "base/http/request.h"
#include "base/http/wire/head.h"
#include "base/net/address.h"
#include "base/text/strings.h"

namespace lumeris::http::client {
namespace {

std::string KeyOf(const Endpoint& endpoint) {
  return text::Concat(endpoint.Secure ? "https://" : "http://", endpoint.Address);
}

}  // namespace

std::string_view PortOf(const url::URL& url) {
  if (!url.Port().empty()) {
    return url.Port();
  }
  return url.Scheme == "https" ? "443" : "80";
}

Result<Endpoint> Endpoint::Of(const url::URL& url) {
  if (url.Scheme != "http" && url.Scheme != "https") {
    return errors::Format("unsupported protocol scheme %q", url.Scheme);
  }
  if (url.Hostname().empty()) {
    return errors::New("http: no host in the URL");
  }
  if (!wire::IsValidHost(url.Host)) {
    return errors::Format("http: invalid host %q", url.Host);
  }
  return Endpoint{.Host = std::string(url.Hostname()),
                  .Address = net::JoinHostPort(url.Hostname(), PortOf(url)),
                  .Secure = url.Scheme == "https"};
}

Result<Route> Route::To(const Request& request, const ProxyFunc& findProxy) {
  Route route;
  route.Target = TRY(Endpoint::Of(request.URL));
  route.Upgrades = request.Header.HasToken("Connection", "upgrade");
  if (!findProxy) {
    return route;
  }
  if (const std::optional<url::URL> proxy = TRY(findProxy(request.URL))) {
    route.Proxy = TRY_OR(Endpoint::Of(*proxy), errors::Format("proxy: %w", error));
    if (proxy->User) {
      route.ProxyAuthorization = BasicAuthorization(proxy->User->Username, proxy->User->Password.value_or(""));
    }
  }
  return route;
}

std::string Route::Key() const {
  if (!Proxy) {
    return KeyOf(Target);
  }
  return text::Join({KeyOf(Target), KeyOf(*Proxy), ProxyAuthorization, SpeaksToProxy() ? "" : "tunnel"}, " ");
}

}  // namespace lumeris::http::client
