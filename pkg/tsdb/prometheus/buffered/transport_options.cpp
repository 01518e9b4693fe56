/*
 * Turns the stored settings of a data source into the options for its HTTP client. The options
 * that the settings yield by themselves come first, then the middlewares are set, and signing and
 * Azure authentication are adjusted last. The first step that fails ends the whole with its error.
 */
#include "pkg/tsdb/prometheus/buffered/transport_options.h"

#include "base/text/strings.h"
#include "pkg/setting/cfg.h"
#include "pkg/tsdb/prometheus/buffered/azureauth/azureauth.h"
#include "pkg/tsdb/prometheus/middleware/middleware.h"
#include "pkg/tsdb/prometheus/utils/utils.h"
#include "plugin-sdk/backend/httpclient/middleware.h"
#include "plugin-sdk/backend/plugin_context.h"

namespace lumeris::buffered {
namespace {

using backend::httpclient::Middleware;

std::vector<Middleware> Middlewares(const log::Logger& logger, std::string_view httpMethod) {
  std::vector<Middleware> middlewares = {prometheus::middleware::CustomQueryParameters(logger),
                                         backend::httpclient::CustomHeadersMiddleware(),
                                         prometheus::middleware::IdentityNearby()};
  // A missing method, or one that isn't a string, arrives here as empty text and forces nothing.
  if (text::AsciiEqualFold(httpMethod, "get")) {
    middlewares.push_back(prometheus::middleware::ForceHttpGet());
  }
  return middlewares;
}

}  // namespace

Result<backend::httpclient::Options> CreateTransportOptions(const setting::Cfg& cfg, const log::Logger& logger,
                                                            const backend::DataSourceInstanceSettings& settings) {
  backend::httpclient::Options options = TRY(settings.HTTPClientOptions());
  const json::Value data =
      TRY_OR(prometheus::utils::GetJsonData(settings), errors::Format("error reading settings: %w", error));
  // This replaces the whole list, so whatever is to add to it must run later.
  options.Middlewares = Middlewares(logger, data["httpMethod"].AsString().value_or(""));
  if (options.SigV4) {
    options.SigV4->Service = "aps";
  }
  // Credentials in the settings are looked at only with this switch on; without it, even malformed
  // ones cause no error.
  if (cfg.AzureAuthEnabled) {
    TRY_OR(azureauth::ConfigureAzureAuthentication(cfg, options, settings),
           errors::Format("error configuring Azure auth: %v", error));
  }
  return options;
}

}  // namespace lumeris::buffered
