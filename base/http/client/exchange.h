#pragma once

#include "base/http/client/pool.h"
#include "base/http/client/request_head.h"

namespace lumeris::http::client {

/// Sends a request on the lease's connection and waits for the head of the final response, whose body then takes the
/// lease over. After a failure the lease is still the caller's, with a connection that is good for nothing.
Result<Response> Exchange(Lease& lease, const Request& request, const RequestHead& head,
                          const TransportOptions& options);

/// Whether this is the body of a response from `Exchange`, and is known to have arrived whole.
bool HasArrived(const io::Reader& body);

}  // namespace lumeris::http::client
