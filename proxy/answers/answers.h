#pragma once

#include "base/http/handler.h"
#include "suite/linelog/line_writer.h"

/// What the proxy answers by itself, and what it logs of its answers.
namespace lumeris::answers {

/// Where browsers come back to from the sign-on server. Their query holds secrets.
inline constexpr std::string_view CallbackPath = "/v1/oidc-callback";

/// The access log's line of an answered request: "404 Not Found: GET /v1/ardentix/7".
void LogHttp(const linelog::LineWriter& log, int status, const http::Request& request);

/// The error's text as the whole answer, and its line in the access log.
void ErrorResponse(const linelog::LineWriter& log, http::ResponseWriter& writer, const http::Request& request,
                   int status, const Error& error);

/// Comes before a failure of a request's work is told. When the browser has left, that says nothing about its session,
/// and often nothing about the other servers: the request ends without an answer, and the failure is logged at info
/// level. That is all that the log has of a server that hangs until the gateway gives up.
void AbortIfGone(const linelog::LineWriter& log, const Context& request, std::string_view failure);

}  // namespace lumeris::answers
