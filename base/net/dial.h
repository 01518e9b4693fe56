#pragma once

#include <memory>
#include <string_view>

#include "base/net/conn.h"
#include "base/net/network.h"

namespace lumeris::net {

struct DialOptions {
  /// The limit for finding the host and connecting together; none when zero.
  Duration Timeout{};
  /// For TCP; no probes when zero or less.
  Duration KeepAlive = DefaultKeepAlive;
};

/// Connects. The context bounds only this call, not the connection. Of a host with several addresses the next is
/// tried when one fails or is slow to answer, and the first to answer wins. Every failure is an `OpError`.
Result<std::unique_ptr<Conn>> Dial(const Context& ctx, Network network, std::string_view address,
                                   const DialOptions& options = {});

}  // namespace lumeris::net
