#pragma once

#include <memory>

#include "pkg/infra/tracing/tracing.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::tracing {

/// The tracer that the settings and the environment ask for: the legacy one while [tracing.jaeger] names an agent, else
/// the OpenTelemetry one, which without an address records nothing. From now on log records carry "traceID".
/// It keeps no reference to `cfg`, and waits for no peer.
Result<std::unique_ptr<Tracer>> ProvideService(const setting::Cfg& cfg);

}  // namespace lumeris::tracing
