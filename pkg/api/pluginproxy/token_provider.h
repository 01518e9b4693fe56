#pragma once

#include <functional>
#include <string>

#include "base/context/context.h"
#include "pkg/api/pluginproxy/route.h"

namespace lumeris::azsettings {
struct AzureSettings;
}

namespace lumeris::pluginproxy {

/// Gets the access token with which a route's requests go out, from a cache while it is good.
using AccessTokenProvider = std::function<Result<std::string>(const Context& ctx)>;

/// Goes by the "authenticationType" of the data source's settings, else by the route's: "gce", "jwt", "azure", or for
/// none by what the route has settings for. Null when the route needs no token. `tokens` keeps the tokens of endpoints
/// that take a plain form, and must outlive the provider.
Result<AccessTokenProvider> GetTokenProvider(const azsettings::AzureSettings& azure, tokenprovider::TokenCache& tokens,
                                             const plugins::Route& route, const DSInfo& dataSource);

}  // namespace lumeris::pluginproxy
