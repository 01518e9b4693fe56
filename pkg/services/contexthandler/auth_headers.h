#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context/context.h"

namespace lumeris::contexthandler {

/// The names of the request's header fields that carried the caller's credentials. Whoever passes the request on to a
/// data source or plug-in removes them first.
struct AuthHTTPHeaderList {
  std::vector<std::string> Items;
};

/// Adds a name to the context's list, and returns a context that holds the list. There is one list for a request, so
/// contexts derived earlier learn the name too. Only while the request is being authenticated: the list has no lock.
[[nodiscard]] Context WithAuthHTTPHeader(const Context& ctx, std::string_view name);

/// Null when the context has none.
const AuthHTTPHeaderList* AuthHTTPHeaderListFromContext(const Context& ctx);

}  // namespace lumeris::contexthandler
