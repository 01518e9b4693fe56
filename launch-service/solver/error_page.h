#pragma once

#include <string_view>
#include <vector>

#include "launch-service/restapi/reply.h"
#include "suite/inventoryapi/client.h"

namespace lumeris::solver {

/// Tells people why they can't be led to a storage system's element manager. With code 404 or 409 the page also shows
/// the system, and the element managers if there are several.
restapi::Reply ErrorPage(const Error& error, std::string_view instance, std::string_view serial,
                         const std::vector<inventoryapi::ElementManager>& managers);

}  // namespace lumeris::solver
