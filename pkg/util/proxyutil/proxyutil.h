#pragma once

#include <string>
#include <vector>

#include "base/http/request.h"

/// The safety rules for passing a browser's request on to a data source or plug-in, and the response back.
namespace lumeris::proxyutil {

/// Removes "X-Forwarded-Host", "-Port" and "-Proto", and appends the caller's address to the first "X-Forwarded-For",
/// which becomes the only one.
void PrepareProxyRequest(http::Request& request);

/// Leaves the request the cookies named in `keep` but not in `skip`, sorted by name, and never that of the image
/// renderer. Of equal names the last counts.
void ClearCookieHeader(http::Request& request, const std::vector<std::string>& keep,
                       const std::vector<std::string>& skip);

/// Keeps a browser from running what an upstream sent as if it came from this server.
void SetProxyResponseHeaders(http::Header& header);

}  // namespace lumeris::proxyutil
