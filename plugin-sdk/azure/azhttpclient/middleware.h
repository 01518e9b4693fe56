#pragma once

#include "plugin-sdk/azure/aztokenprovider/token_provider.h"
#include "plugin-sdk/backend/httpclient/options.h"

namespace lumeris::azhttpclient {

/// "AzureAuthentication": `ApplyAzureAuth` with the process's cache of tokens. Where the settings and credentials give
/// no provider, the client is built all the same, and each of its requests fails unsent.
backend::httpclient::Middleware AzureMiddleware(azsettings::AzureSettings settings,
                                                azcredentials::AzureCredentials credentials,
                                                aztokenprovider::Scopes scopes);

/// Puts a bearer token for the scopes on each request, in place of any "Authorization" that it had.
http::Sender ApplyAzureAuth(aztokenprovider::AzureTokenProvider provider, aztokenprovider::Scopes scopes,
                            http::Sender next);

}  // namespace lumeris::azhttpclient
