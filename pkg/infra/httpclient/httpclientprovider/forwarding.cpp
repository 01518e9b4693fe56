/*
 * Builds two middlewares that add cookies or identity headers to a request before handing it to
 * the next sender. What they add is captured when the middleware is made, so the clients built
 * with it send the same values.
 */
#include "pkg/infra/httpclient/httpclientprovider/forwarding.h"

#include "base/text/strings.h"
#include "pkg/util/proxyutil/proxyutil.h"

namespace lumeris::httpclientprovider {

httpclient::Middleware ForwardedCookiesMiddleware(std::vector<http::Cookie> forwarded, std::vector<std::string> allowed,
                                                  std::vector<std::string> disallowed) {
  const auto forward = [forwarded = std::move(forwarded), allowed = std::move(allowed),
                        disallowed = std::move(disallowed)](http::Request& request) {
    // A header field for each cookie, as there may be very many. The few that stay are joined afterwards.
    for (const http::Cookie& cookie : forwarded) {
      request.Header.Add("Cookie", text::Concat(cookie.Name, "=", cookie.Value));
    }
    // Has to come after the loop, so that the name lists apply to the forwarded cookies as well as
    // to those already on the request.
    proxyutil::ClearCookieHeader(request, allowed, disallowed);
  };
  const auto create = [forward](const httpclient::Options&, http::Sender next) {
    return http::RoundTripperFunc([forward, next](http::Request request) {
      forward(request);
      return next->RoundTrip(std::move(request));
    });
  };
  return {"forwarded-cookies", create};
}

httpclient::Middleware ForwardedOAuthIdentityMiddleware(const std::optional<oauth2::Token>& token) {
  http::Header identity;
  if (token) {
    identity.Set("Authorization", token->Authorization());
    // A token without an ID token still sends "Authorization".
    if (!token->IDToken().empty()) {
      identity.Set("X-ID-Token", token->IDToken());
    }
  }
  const auto create = [identity](const httpclient::Options&, http::Sender next) {
    // Without a token the chain gets `next` itself, which spares its requests an idle step.
    if (identity.empty()) {
      return next;
    }
    return http::RoundTripperFunc([identity, next](http::Request request) {
      request.Header.SetAll(identity);
      return next->RoundTrip(std::move(request));
    });
  };
  return {"forwarded-oauth-identity", create};
}

}  // namespace lumeris::httpclientprovider
