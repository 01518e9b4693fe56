#include "pkg/infra/httpclient/httpclientprovider/provider.h"

#include "pkg/infra/httpclient/httpclientprovider/metrics.h"
#include "pkg/infra/httpclient/httpclientprovider/middleware.h"
#include "pkg/setting/cfg.h"
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::httpclientprovider {
namespace {

namespace sdk = backend::httpclient;

sdk::TimeoutOptions DataProxyTimeouts(const setting::Cfg& cfg) {
  return {.Timeout = cfg.DataProxyTimeout * 1s,
          .DialTimeout = cfg.DataProxyDialTimeout * 1s,
          .KeepAlive = cfg.DataProxyKeepAlive * 1s,
          .TLSHandshakeTimeout = cfg.DataProxyTLSHandshakeTimeout * 1s,
          .ExpectContinueTimeout = cfg.DataProxyExpectContinueTimeout * 1s,
          .MaxConnsPerHost = cfg.DataProxyMaxConnsPerHost,
          .MaxIdleConns = cfg.DataProxyMaxIdleConns,
          .MaxIdleConnsPerHost = cfg.DataProxyMaxIdleConns,
          .IdleConnTimeout = cfg.DataProxyIdleConnTimeout * 1s};
}

}  // namespace

std::unique_ptr<httpclient::Provider> New(const setting::Cfg& cfg, const models::PluginRequestValidator& validator,
                                          tracing::Tracer& tracer, prom::Registry& registry) {
  std::vector<httpclient::Middleware> middlewares{
      TracingMiddleware(tracer),
      DataSourceMetricsMiddleware(registry),
      SetUserAgentMiddleware(text::Format("Zephrin/%s", cfg.BuildVersion)),
      sdk::BasicAuthenticationMiddleware(),
      sdk::CustomHeadersMiddleware(),
      sdk::ContextualMiddleware(),
      ResponseLimitMiddleware(cfg.ResponseLimit),
      RedirectLimitMiddleware(validator),
  };
  if (cfg.SigV4AuthEnabled) {
    middlewares.push_back(SigV4Middleware(cfg.SigV4VerboseLogging));
  }
  if (HTTPLoggingEnabled(cfg.PluginSettings)) {
    middlewares.push_back(HTTPLoggerMiddleware(cfg.PluginSettings));
  }
  sdk::DefaultTimeoutOptions = DataProxyTimeouts(cfg);
  return httpclient::NewProvider(
      {.Middlewares = std::move(middlewares), .ConfigureTransport = ConnectionTracking(registry)});
}

}  // namespace lumeris::httpclientprovider
