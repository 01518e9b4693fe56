#pragma once

#include <string_view>

#include "base/http/request.h"

namespace lumeris::api {

/// Whether the request carries exactly these basic credentials. For endpoints with a password of their own, which are
/// answered before any user is looked up.
bool BasicAuthenticatedRequest(const http::Request& request, std::string_view user, std::string_view password);

}  // namespace lumeris::api
