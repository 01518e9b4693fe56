#pragma once

#include <map>
#include <string>

#include "pkg/infra/log/log.h"
#include "plugin-sdk/backend/httpclient/options.h"

/// What is done to every request to a Prometheus server.
namespace lumeris::prometheus::middleware {

/// "prom-custom-query-parameters": adds the parameters that the data source's "customQueryParameters" names. Faulty
/// ones are logged, and none is added.
backend::httpclient::Middleware CustomQueryParameters(log::Logger logger);

/// "force-http-get": answers 405 to each POST, unsent. Clients then repeat their queries as GET.
backend::httpclient::Middleware ForceHttpGet();

/// "prom-identity-nearby": asks servers on this machine not to compress, which takes longer than sending. A request
/// that says itself what it accepts keeps that.
backend::httpclient::Middleware IdentityNearby();

/// "prometheus-req-headers-middleware": sets headers whose names keep their letter case.
backend::httpclient::Middleware ReqHeadersMiddleware(std::map<std::string, std::string> headers);

}  // namespace lumeris::prometheus::middleware
