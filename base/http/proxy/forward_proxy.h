#pragma once

#include <functional>
#include <optional>
#include <string>

#include "base/errors/result.h"
#include "base/url/url.h"

/// Which proxy, if any, an outgoing request goes through.
namespace lumeris::http {

/// The proxy for a request's URL, or nothing for a direct connection. A proxy's scheme is "http" or "https", and its
/// user info is sent to it as basic credentials. Called from many tasks at once.
using ProxyFunc = std::function<Result<std::optional<url::URL>>(const url::URL& target)>;

struct ProxyRules {
  /// The proxies for "http" and for "https" URLs, each a URL or "host:port"; none when empty.
  std::string HTTPProxy;
  std::string HTTPSProxy;

  /// The targets that are reached directly, between commas:
  ///
  ///     *                              all
  ///     example.org                    that name and the names below it
  ///     .example.org, *.example.org    only the names below it
  ///     192.0.2.1, 10.0.0.0/8          an address or a network, where the URL itself has an address
  ///
  /// A name or an address may be limited to one port. "localhost" and loopback addresses never go through a proxy.
  std::string NoProxy;
};

ProxyFunc ProxyByRules(const ProxyRules& rules);

/// The rules of HTTP_PROXY, HTTPS_PROXY and NO_PROXY as they are now. Where one is empty its lower-case form counts.
ProxyFunc ProxyFromEnvironment();

}  // namespace lumeris::http
