#pragma once

#include "base/context/context.h"

namespace lumeris::http {

struct Request;

/// Stands in the context of a request that a redirect has led away from the server that was asked. `Client` has then
/// dropped the request's own credentials; whoever adds some to each exchange must not do so any more.
inline constexpr ContextKey<bool> LeftServerKey;

/// Sends user info in the URL as basic credentials, unless there is an "Authorization".
void AuthorizeFromURL(Request& request);

}  // namespace lumeris::http
