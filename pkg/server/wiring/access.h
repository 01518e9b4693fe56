#pragma once

#include "pkg/server/wiring/graph.h"
#include "pkg/services/accesscontrol/resourcepermissions/service.h"

namespace lumeris::wiring {

/// For the block that builds the permission service of a kind of resource. After the accounts' block.
resourcepermissions::Services ResourcePermissionServices(const Graph& graph);

}  // namespace lumeris::wiring
