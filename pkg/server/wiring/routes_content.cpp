#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireContentRoutes(Graph&) {}

}  // namespace lumeris::wiring
