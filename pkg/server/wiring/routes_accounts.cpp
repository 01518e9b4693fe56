#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireAccountRoutes(Graph&) {}

}  // namespace lumeris::wiring
