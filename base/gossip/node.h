#pragma once

#include <string>

#include "base/net/address.h"

namespace lumeris::gossip {

/// A member of a cluster.
struct Node {
  std::string Name;  ///< Its own among all members, also after a restart.
  net::Address Addr;
  std::string Meta;  ///< What it tells about itself.

  /// "192.0.2.1:9094".
  std::string Address() const { return Addr.String(); }
};

}  // namespace lumeris::gossip
