#pragma once

// What the clients of data sources report, under the sanitised form of their label "datasource_name". Clients without
// a usable one report nothing. Both functions register their metrics, so each is called once for a registry, which must
// outlive the clients.

#include "pkg/infra/httpclient/provider.h"

namespace lumeris::prom {
class Registry;
}

namespace lumeris::httpclientprovider {

/// "metrics": requests in flight, the number and duration of those that got a response, and how much of it was read.
httpclient::Middleware DataSourceMetricsMiddleware(prom::Registry& registry);

/// A hook that has a transport count its attempted, established, failed and closed connections.
backend::httpclient::ConfigureTransportFunc ConnectionTracking(prom::Registry& registry);

}  // namespace lumeris::httpclientprovider
