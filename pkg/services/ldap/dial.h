#pragma once

#include <functional>

#include "base/ldapclient/connection.h"

namespace lumeris::ldap {

struct ServerConfig;

/// Binds on a new connection. `connecting` ends when the entry's time for connecting is over.
using FirstBind = std::function<Result<>(const Context& connecting, ldapclient::Connection&)>;

/// Connects to the first of the entry's hosts that answers, with TLS where the entry asks for it. When none does, the
/// error is `Unreachable`.
///
/// A host that hangs takes connections all the same, and so does a load balancer without living servers. Only the
/// answer to the first bind tells. It may be a refusal: then no other host is asked, and that is the error.
Result<ldapclient::Connection> DialHosts(const Context& ctx, const ServerConfig& config, const FirstBind& bind);

}  // namespace lumeris::ldap
