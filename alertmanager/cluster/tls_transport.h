#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/gossip/transport.h"
#include "base/net/tls_config.h"

namespace lumeris::logging {
class Logger;
}
namespace lumeris::prom {
class Registry;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::alertmanager::cluster {

struct TLSTransportConfig {
  struct Server {
    std::string CertFile;
    std::string KeyFile;
    net::TLSClientAuth ClientAuth = net::TLSClientAuth::None;
    std::string ClientCAFile;
    std::vector<std::string> CipherSuites;
    std::vector<net::TLSCurve> CurvePreferences;
    net::TLSVersion MinVersion = net::TLSVersion::V12;
    net::TLSVersion MaxVersion = net::TLSVersion::V13;
    bool PreferServerCipherSuites = true;
  };
  struct Client {
    std::string CAFile;
    std::string CertFile;
    std::string KeyFile;
    std::string ServerName;
    bool InsecureSkipVerify = false;
    net::TLSVersion MinVersion = net::TLSVersion::V12;
  };

  Server ServerConfig;
  Client ClientConfig;
};

/// Carries packets and streams over TLS connections to one TCP port. Each node keeps a connection for its packets to
/// each other one. `bindAddr` is an IP address; port 0 is any that is free.
Result<std::unique_ptr<gossip::Transport>> NewTLSTransport(const Context& ctx, const logging::Logger& logger,
                                                           tasks::Clock& clock, prom::Registry& registry,
                                                           const std::string& bindAddr, uint16_t bindPort,
                                                           const TLSTransportConfig& config);

}  // namespace lumeris::alertmanager::cluster
