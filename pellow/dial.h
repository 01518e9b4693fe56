#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "pellow/connect.h"
#include "pellow/connect_params.h"

namespace lumeris::pellow {

/// Dials as the parameters say, when the connector has no dialer of its own.
class NetDialer final : public Dialer {
 public:
  explicit NetDialer(Duration keepAlive) : keepAlive(keepAlive) {}

  Result<std::unique_ptr<net::Conn>> DialContext(const Context& ctx, std::string_view network,
                                                 std::string_view address) const override;

 private:
  const Duration keepAlive;  ///< 0 is the system's own.
};

/// The instances of a server: what it says of each, under its name in upper case.
using Instances = std::map<std::string, std::map<std::string, std::string, std::less<>>, std::less<>>;

/// Empty for a datagram that holds no list of instances.
Instances ParseInstances(std::string_view datagram);

/// Asks the server's Browser where the instance listens. `instance` is in upper case.
Result<uint16_t> FindInstancePort(const Context& ctx, const Dialer& dialer, std::string_view host,
                                  std::string_view instance);

/// Dials all the addresses at once; the first to answer wins. Fails with the last failure.
Result<std::unique_ptr<net::Conn>> DialFirst(const Context& ctx, const Dialer& dialer,
                                             const std::vector<std::string>& addresses);

/// Dials the host of the parameters, whose time limit holds for each read and write of the connection.
Result<std::unique_ptr<net::Conn>> DialConnection(const Context& ctx, const Dialer& dialer,
                                                  const ConnectParams& params);

}  // namespace lumeris::pellow
