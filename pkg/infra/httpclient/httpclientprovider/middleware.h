#pragma once

// The middlewares of every data source client. What they take by reference must outlive the clients.

#include <string>

#include "pkg/infra/httpclient/provider.h"
#include "pkg/setting/services.h"

namespace lumeris::models {
class PluginRequestValidator;
}

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::httpclientprovider {

/// For requests whose query may hold secrets: their spans show the URL without it.
Context WithSecretQuery(const Context& ctx);

/// "tracing": a client span for each request, up to its response's head, with the client's labels as attributes. The
/// request's headers name the span to the data source.
httpclient::Middleware TracingMiddleware(tracing::Tracer& tracer);

/// "user-agent": for requests that have none of their own.
httpclient::Middleware SetUserAgentMiddleware(std::string userAgent);

/// "response-limit": reading a body beyond `limit` bytes fails. Zero or less is no limit.
httpclient::Middleware ResponseLimitMiddleware(int64_t limit);

/// "host-redirect-validation": fails a request whose response redirects to a URL that the validator refuses.
httpclient::Middleware RedirectLimitMiddleware(const models::PluginRequestValidator& validator);

/// "sigv4": signs the requests of clients that have SigV4 options. Where those are invalid, every request fails.
httpclient::Middleware SigV4Middleware(bool verboseLogging);

/// "http-logger": records the traffic of data sources whose plug-in has "har_log_enabled", in its "har_log_path".
httpclient::Middleware HTTPLoggerMiddleware(setting::PluginSettings plugins);

/// Whether any plug-in has "har_log_enabled".
bool HTTPLoggingEnabled(const setting::PluginSettings& plugins);

}  // namespace lumeris::httpclientprovider
