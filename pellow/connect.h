#pragma once

#include <memory>
#include <string_view>

#include "base/context/context.h"
#include "base/net/conn.h"
#include "pellow/connect_params.h"
#include "pellow/session.h"

namespace lumeris::pellow {

/// Opens the connections to servers in place of the driver.
class Dialer {
 public:
  virtual ~Dialer() = default;

  /// `network` is "tcp" or "udp", `address` an IP address or a name with its port.
  virtual Result<std::unique_ptr<net::Conn>> DialContext(const Context& ctx, std::string_view network,
                                                         std::string_view address) const = 0;
};

/// Finds the server, dials it, agrees on encryption and logs in; on the failover partner when that fails. `dialer` may
/// be null.
Result<std::unique_ptr<Session>> Connect(const Context& ctx, const ConnectParams& params, const Dialer* dialer,
                                         const OptionalLogger& log);

}  // namespace lumeris::pellow
