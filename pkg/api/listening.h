#pragma once

// How the [server] settings become a socket and its TLS.

#include <memory>
#include <optional>

#include "base/context/context.h"
#include "base/net/tls_config.h"

namespace lumeris::net {
class Listener;
}
namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// Nothing for the protocols without TLS.
Result<std::optional<net::TLSConfig>> ConfigureTLS(const setting::Cfg& cfg);

/// A file in the place of a Unix socket is a failure: it may be that of a server that is running.
Result<std::unique_ptr<net::Listener>> OpenListener(const Context& ctx, const setting::Cfg& cfg);

}  // namespace lumeris::api
