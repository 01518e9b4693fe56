#pragma once

#include "base/ldapclient/connection.h"

namespace lumeris::ldap {

struct ServerConfig;

/// Connects to the first of the entry's hosts that answers in time, with TLS where the entry asks for it. When none
/// does, the error is the last one's.
Result<ldapclient::Connection> DialHosts(const Context& ctx, const ServerConfig& config);

}  // namespace lumeris::ldap
