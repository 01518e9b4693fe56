/*
 * Assembles the provider from the server's settings: a list of middlewares, the default timeouts
 * and a hook that tracks connections. The order of the list is the order in which requests pass,
 * so moving an entry changes what the others see. The settings that choose the middlewares are
 * read once, here, so a later change to `cfg` adds or removes none.
 */
#include "pkg/infra/httpclient/httpclientprovider/provider.h"

#include <climits>

#include "base/time/duration_text.h"
#include "pkg/infra/httpclient/httpclientprovider/metrics.h"
#include "pkg/infra/httpclient/httpclientprovider/middleware.h"
#include "pkg/setting/cfg.h"
#include "plugin-sdk/backend/httpclient/middleware.h"

namespace lumeris::httpclientprovider {
namespace {

namespace sdk = backend::httpclient;

// A plain cast would wrap: 4294967297 would turn into 1, while here it becomes INT_MAX.
int AsCount(int64_t setting) {
  return static_cast<int>(std::clamp<int64_t>(setting, INT_MIN, INT_MAX));
}

// `DataProxyMaxIdleConns` fills two limits, the total and the one per host.
sdk::TimeoutOptions DataProxyTimeouts(const setting::Cfg& cfg) {
  return {.Timeout = SpanOf(cfg.DataProxyTimeout, 1s),
          .DialTimeout = SpanOf(cfg.DataProxyDialTimeout, 1s),
          .KeepAlive = SpanOf(cfg.DataProxyKeepAlive, 1s),
          .TLSHandshakeTimeout = SpanOf(cfg.DataProxyTLSHandshakeTimeout, 1s),
          .ExpectContinueTimeout = SpanOf(cfg.DataProxyExpectContinueTimeout, 1s),
          .MaxConnsPerHost = AsCount(cfg.DataProxyMaxConnsPerHost),
          .MaxIdleConns = AsCount(cfg.DataProxyMaxIdleConns),
          .MaxIdleConnsPerHost = AsCount(cfg.DataProxyMaxIdleConns),
          .IdleConnTimeout = SpanOf(cfg.DataProxyIdleConnTimeout, 1s)};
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
  // Signing follows the middlewares that set headers, so it sees what they add. The logger comes
  // last and so records the request as signed.
  if (cfg.SigV4AuthEnabled) {
    middlewares.push_back(SigV4Middleware(cfg.SigV4VerboseLogging));
  }
  if (HTTPLoggingEnabled(cfg.PluginSettings)) {
    middlewares.push_back(HTTPLoggerMiddleware(cfg.PluginSettings));
  }
  // This variable is shared by the whole process, so the latest call decides.
  sdk::DefaultTimeoutOptions = DataProxyTimeouts(cfg);
  return httpclient::NewProvider(
      {.Middlewares = std::move(middlewares), .ConfigureTransport = ConnectionTracking(registry)});
}

}  // namespace lumeris::httpclientprovider
