#pragma once

#include <optional>

#include "launch-service/restapi/document.h"

namespace lumeris::restapi {

/// The values of the operation's parameters, none of which is empty. Where the request or its media types are wrong, it
/// is answered here, and the result is nothing.
std::optional<url::Values> BindRequest(const Operation& operation, http::ResponseWriter& writer,
                                       const http::Request& request);

}  // namespace lumeris::restapi
