#pragma once

#include <string_view>

#include "base/net/listener.h"
#include "base/tasks/group.h"

namespace lumeris::ldap::testkit {

/// A host that takes connections in vain. While it hangs it is a server that is stuck; else it ends each connection, as
/// a load balancer without living servers does.
class DeadHost {
 public:
  enum class Manner : uint8_t { Hangs, HangsUp };

  explicit DeadHost(Manner manner, std::string_view address = "127.0.0.1:0")
      : listener(MUST(net::Listen({}, net::Network::TCP, address))) {
    if (manner == Manner::HangsUp) {
      accepting.Start([this](const Context& ctx) -> Result<> {
        while (true) {
          TRY(listener->Accept(ctx));
        }
      });
    }
  }

  int Port() const { return listener->Addr().Port; }

 private:
  const std::unique_ptr<net::Listener> listener;
  tasks::Group accepting;
};

}  // namespace lumeris::ldap::testkit
