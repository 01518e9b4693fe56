#pragma once

#include "pkg/plugins/plugin.h"

namespace lumeris::coreplugin {
class Registry;
}
namespace lumeris::tracing {
class Tracer;
}

namespace lumeris::provider {

/// Built-in back ends for the plug-ins of the server that have one there, and for all others the executable in the
/// plug-in's folder. The services must outlive the plug-ins.
plugins::BackendFactoryProvider ProvideService(const coreplugin::Registry& coreRegistry, tracing::Tracer& tracer);

}  // namespace lumeris::provider
