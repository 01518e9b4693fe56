/*
 * Adds Azure authentication to a data source's HTTP options. ConfigureAzureAuthentication reads
 * the credentials from the JSON settings and the decrypted secrets, then settles the token's
 * scopes: OverriddenScopes has the first say, and CloudScopes is asked only if that gives none.
 * The middleware is appended as the last step, so an error leaves the options as they were.
 */
#include "pkg/tsdb/prometheus/buffered/azureauth/azureauth.h"

#include "base/url/url.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/prometheus/utils/utils.h"
#include "plugin-sdk/azure/azhttpclient/middleware.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::azureauth {
namespace {

using aztokenprovider::Scopes;

/// Empty when the data source does not name its own audience.
Result<Scopes> OverriddenScopes(const json::Value& data) {
  const json::Value* audience = data.Find("azureEndpointResourceId");
  if (audience == nullptr) {
    return Scopes();
  }
  if (!audience->IsString()) {
    return errors::New("overridden resource ID (audience) invalid");
  }
  const std::string address(*audience->AsString());
  // An empty text counts as no override, unlike a value of another type, which is an error.
  if (address.empty()) {
    return Scopes();
  }
  const Result<url::URL> resource = url::Parse(address);
  // Parsing alone would let a relative reference such as "monitor" through, which has neither
  // scheme nor host.
  if (!resource || resource->Scheme.empty() || resource->Host.empty()) {
    return errors::Format("overridden endpoint resource ID (audience) '%s' invalid", address);
  }
  const url::URL scope = TRY(resource->JoinPath(".default"));
  return Scopes{scope.String()};
}

Result<Scopes> CloudScopes(const setting::Cfg& cfg, const azcredentials::AzureCredentials& credentials) {
  const auto* app = std::get_if<azcredentials::AzureClientSecretCredentials>(&credentials);
  const std::string& ownCloud = cfg.Azure.Cloud;
  // Client secret credentials name their cloud themselves. Others take the server's, or the public
  // cloud if none is set.
  const std::string_view cloud = app != nullptr     ? app->AzureCloud
                                 : ownCloud.empty() ? azsettings::AzurePublic
                                                    : ownCloud;
  const auto scope = cfg.AzurePrometheusScopes.find(cloud);
  if (scope == cfg.AzurePrometheusScopes.end()) {
    return errors::Format("the Azure cloud '%s' not supported by Prometheus datasource", cloud);
  }
  return Scopes{scope->second};
}

}  // namespace

Result<> ConfigureAzureAuthentication(const setting::Cfg& cfg, backend::httpclient::Options& options,
                                      const backend::DataSourceInstanceSettings& settings) {
  const json::Value data =
      TRY_OR(prometheus::utils::GetJsonData(settings), errors::Format("failed to get jsonData: %w", error));
  const auto credentials = TRY_OR(azcredentials::FromDatasourceData(data, settings.DecryptedSecureJSONData),
                                  errors::Format("invalid Azure credentials: %w", error));
  // Without Azure credentials, requests go on without this middleware; that is no error.
  if (!credentials) {
    return {};
  }
  Scopes scopes = TRY(OverriddenScopes(data));
  if (scopes.empty()) {
    scopes = TRY(CloudScopes(cfg, *credentials));
  }
  options.Middlewares->push_back(azhttpclient::AzureMiddleware(cfg.Azure, *credentials, std::move(scopes)));
  return {};
}

}  // namespace lumeris::azureauth
