#pragma once

#include <string>

#include "base/http/request.h"
#include "base/http/response.h"

/// Looking into a message that is still to be passed on.
namespace lumeris::http {

/// Reads the whole body, and puts one from memory with the same bytes in its place. No body is an empty one.
/// After a failure the message is of no further use.
Result<std::string> PeekBody(Request& request);
Result<std::string> PeekBody(Response& response);

/// The request as HTTP/1.1 text, for a log: its own header fields, and `body` without any framing.
std::string DumpRequest(const Request& request, std::string_view body);

}  // namespace lumeris::http
