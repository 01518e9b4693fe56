#pragma once

#include <memory>

#include "pkg/infra/httpclient/provider.h"

namespace lumeris::models {
class PluginRequestValidator;
}

namespace lumeris::prom {
class Registry;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::httpclientprovider {

/// The provider of all clients that speak for data sources. Their requests pass, from the outside in: "tracing",
/// "metrics", "user-agent", "BasicAuth", "CustomHeaders", "contextual-middleware", "response-limit",
/// "host-redirect-validation" and, where the settings ask for them, "sigv4" and "http-logger".
///
/// Made once, during start-up: it registers its metrics and sets the plug-in SDK's `DefaultTimeoutOptions` from the
/// data proxy settings. The validator, the tracer and the registry must outlive the clients.
std::unique_ptr<httpclient::Provider> New(const setting::Cfg& cfg, const models::PluginRequestValidator& validator,
                                          tracing::Tracer& tracer, prom::Registry& registry);

}  // namespace lumeris::httpclientprovider
