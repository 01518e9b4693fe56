#pragma once

#include <set>
#include <string>

#include "pkg/web/handler.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::csrf {

/// Guards requests that carry the login cookie against cross-site request forgery: their "Origin", if they have one,
/// must name the server's own host or a trusted one. Host names compare exactly; ports don't count.
///
/// Additions are for start-up, before requests are served.
class Service {
 public:
  explicit Service(const setting::Cfg& cfg);

  void TrustOrigin(std::string hostName) { trustedOrigins.insert(std::move(hostName)); }
  /// A request header in which a proxy names the public host.
  void AddAdditionalHeaders(std::string headerName) { hostHeaders.insert(std::move(headerName)); }
  /// A path whose requests always pass.
  void AddSafeEndpoint(std::string path) { safeEndpoints.insert(std::move(path)); }

  /// Refuses with 403, or with 400 where a host does not parse. This object must outlive it.
  web::Middleware Middleware() const;

 private:
  using Names = std::set<std::string, std::less<>>;

  bool IsExempt(const http::Request& request) const;
  Result<bool> IsOriginAllowed(const http::Request& request) const;

  std::string loginCookieName;
  Names trustedOrigins;
  Names hostHeaders;
  Names safeEndpoints;
};

inline Service ProvideCSRFFilter(const setting::Cfg& cfg) {
  return Service(cfg);
}

}  // namespace lumeris::csrf
