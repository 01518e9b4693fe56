#include "pkg/server/wiring/routes.h"

namespace lumeris::wiring {

void WireDataRoutes(Graph&) {}

}  // namespace lumeris::wiring
