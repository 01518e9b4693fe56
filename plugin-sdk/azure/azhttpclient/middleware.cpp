#include "plugin-sdk/azure/azhttpclient/middleware.h"

namespace lumeris::azhttpclient {

backend::httpclient::Middleware AzureMiddleware(azsettings::AzureSettings settings,
                                                azcredentials::AzureCredentials credentials,
                                                aztokenprovider::Scopes scopes) {
  auto create = [settings = std::move(settings), credentials = std::move(credentials), scopes = std::move(scopes)](
                    const backend::httpclient::Options&, http::Sender next) {
    const auto provider = aztokenprovider::NewAzureAccessTokenProvider(settings, credentials);
    if (!provider) {
      const Error failure = errors::Format("invalid Azure configuration: %s", provider.Err());
      return http::RoundTripperFunc([failure](const http::Request&) { return failure; });
    }
    return ApplyAzureAuth(*provider, scopes, std::move(next));
  };
  return {"AzureAuthentication", std::move(create)};
}

http::Sender ApplyAzureAuth(aztokenprovider::AzureTokenProvider provider, aztokenprovider::Scopes scopes,
                            http::Sender next) {
  auto send = [provider = std::move(provider), scopes = std::optional(std::move(scopes)),
               next = std::move(next)](http::Request request) -> Result<http::Response> {
    const std::string token = TRY_OR(provider.GetAccessToken(request.Context, scopes),
                                     errors::Format("failed to retrieve Azure access token: %w", error));
    request.Header.Set("Authorization", "Bearer " + token);
    return next->RoundTrip(std::move(request));
  };
  return http::RoundTripperFunc(std::move(send));
}

}  // namespace lumeris::azhttpclient
