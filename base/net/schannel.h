#pragma once

#include <poll.h>  // It brings windows.h, which the other headers need.
#include <schannel.h>
#include <security.h>
#include <wincrypt.h>

#include <memory>
#include <string>

#include "base/net/tls_config.h"

namespace lumeris::net {

/// The inside of a TLSContext on Windows. Only for the .cpp files of base/net.
struct TLSContext::State {
  State() = default;
  State(const State&) = delete;
  State& operator=(const State&) = delete;
  ~State();

  std::string serverName;
  bool verifies = true;
  CredHandle credentials{};
  bool hasCredentials = false;
  HCERTSTORE roots = nullptr;         ///< Null: those of the system.
  HCERTCHAINENGINE engine = nullptr;  ///< Null: the system's.
};

}  // namespace lumeris::net
