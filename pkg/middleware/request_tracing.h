#pragma once

#include "pkg/web/handler.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::middleware {

/// Runs each request, except those for static files, in a span that continues the caller's trace and is named after
/// the route. The span of a request without a route name is dropped. `tracer` must outlive it.
web::Middleware RequestTracing(tracing::Tracer& tracer);

}  // namespace lumeris::middleware
