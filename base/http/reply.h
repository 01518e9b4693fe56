#pragma once

#include <string_view>

#include "base/http/handler.h"

/// Complete answers that every server gives alike.
namespace lumeris::http {

/// The message and a line feed, as plain text that no browser will take for anything else.
void ReplyError(ResponseWriter& writer, std::string_view message, int status);

/// 404 with "404 page not found". Fits `Handler`.
void ReplyNotFound(ResponseWriter& writer, Request& request);

/// Sends the client to `location` with a 3xx status. A location without scheme and host is resolved against the
/// request's path and cleaned, and never leads to another host. Control characters and bytes beyond ASCII are
/// percent-encoded. GET is given a small HTML body with the link, unless a content type is set already.
void Redirect(ResponseWriter& writer, const Request& request, std::string_view location, int status);

}  // namespace lumeris::http
