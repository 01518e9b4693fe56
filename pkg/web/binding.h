#pragma once

#include "base/http/request.h"
#include "base/json/json.h"

namespace lumeris::web {

/// Reads the first JSON value of a request's body into `target`, and validates that. The content type must be
/// "application/json"; an empty body leaves the target as it is. Afterwards the request has no body any more.
///
///   CreateTeamCommand command;
///   TRY_OR(web::Bind(c.Req(), command), response::Error(400, "bad request data", error));
Result<> Bind(http::Request& request, json::Target target);

/// A value with a method `Result<> Validate()` is judged by that alone. Otherwise every field tagged
/// `.binding = "Required"` must hold something, also in nested records, lists and optionals.
Result<> Validate(json::Target value);

}  // namespace lumeris::web
