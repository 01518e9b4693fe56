#pragma once

#include <string>

#include "base/net/openssl.h"
#include "base/net/tls_config.h"

namespace lumeris::net {

/// The inside of a TLSContext. Only for the .cpp files of base/net.
struct TLSContext::State {
  openssl::Owned<SSL_CTX> library;
  std::string serverName;
  /// The application protocols as on the wire: each behind its length.
  std::string protocols;
};

}  // namespace lumeris::net
