#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/http/client.h"
#include "base/json/value.h"
#include "base/time/time.h"

namespace lumeris::oidc {

/// What an OpenID provider says of itself.
struct Provider {
  std::string Issuer;
  std::string KeysURL;
  std::vector<std::string> Algorithms;  ///< With which it may sign identity tokens.
};

/// Reads the discovery document of the provider, which must name exactly this issuer.
Result<Provider> Discover(const Context& ctx, const http::Client& via, std::string_view issuer);

/// The claims of an identity token that the provider has signed for `audience`, and that has not expired. Fetches the
/// provider's keys.
Result<json::Value> VerifyIdentityToken(const Context& ctx, const http::Client& via, const Provider& provider,
                                        std::string_view audience, Time now, std::string_view token);

}  // namespace lumeris::oidc
