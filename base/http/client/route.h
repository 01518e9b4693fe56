#pragma once

#include <optional>
#include <string>

#include "base/http/proxy/forward_proxy.h"

namespace lumeris::http {
struct Request;
}

/// The inner parts of the transport. Only for base/http.
namespace lumeris::http::client {

/// The URL's port, or else that of its scheme.
std::string_view PortOf(const url::URL& url);

/// A server as a connection sees it.
struct Endpoint {
  /// Fails unless the URL is an "http" or "https" one with a host.
  static Result<Endpoint> Of(const url::URL& url);

  std::string Host;     ///< Without port and brackets.
  std::string Address;  ///< "host:port"
  bool Secure = false;
};

/// The way to a request's server.
struct Route {
  static Result<Route> To(const Request& request, const ProxyFunc& findProxy);

  /// Whether the proxy reads the requests, rather than tunnelling them.
  bool SpeaksToProxy() const { return Proxy && !Target.Secure && !Upgrades; }

  /// The same for all routes that can share a connection.
  std::string Key() const;

  Endpoint Target;
  std::optional<Endpoint> Proxy;
  std::string ProxyAuthorization;  ///< May be empty.
  bool Upgrades = false;           ///< The request asks for another protocol, which a proxy can't read.
};

}  // namespace lumeris::http::client
