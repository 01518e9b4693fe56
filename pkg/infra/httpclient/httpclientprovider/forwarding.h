#pragma once

// The middlewares that pass something of one incoming request on to a data source.

#include <optional>
#include <string>
#include <vector>

#include "base/http/cookie.h"
#include "base/oauth2/token.h"
#include "pkg/infra/httpclient/provider.h"

namespace lumeris::httpclientprovider {

/// "forwarded-cookies": adds the cookies, and then leaves the request only those whose names are allowed and not
/// disallowed.
httpclient::Middleware ForwardedCookiesMiddleware(std::vector<http::Cookie> forwarded, std::vector<std::string> allowed,
                                                  std::vector<std::string> disallowed);

/// "forwarded-oauth-identity": sends the user's token as "Authorization", and its ID token as "X-ID-Token". Does
/// nothing without a token.
httpclient::Middleware ForwardedOAuthIdentityMiddleware(const std::optional<oauth2::Token>& token);

}  // namespace lumeris::httpclientprovider
