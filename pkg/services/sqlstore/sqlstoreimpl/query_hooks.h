#pragma once

#include <string>
#include <string_view>

#include "base/prom/registry.h"

namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::sqlstore {

/// The histogram of statement durations. It is exposed, at zero, also when nothing is instrumented.
prom::HistogramVec& AddQueryDurationHistogram(prom::Registry& registry);

/// Registers a driver that times, counts, traces and logs every statement of the driver `dbType`, and returns its
/// name; for an unknown type, that type. The name can be registered only once in a process: a second call throws.
std::string WrapDatabaseDriverWithHooks(std::string_view dbType, tracing::Tracer& tracer, prom::HistogramVec& durations,
                                        tasks::Clock& clock);

}  // namespace lumeris::sqlstore
