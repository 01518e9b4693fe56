#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/net/testkit/certificates.h"
#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::redis::testkit {

/// A real redis-server that saves nothing. It runs from the start.
class Server {
 public:
  struct Options {
    std::string Password;
    std::optional<net::testkit::Credentials> TLS;  ///< With these it speaks only TLS.
  };

  explicit Server(const Options& options = {});

  /// "127.0.0.1:PORT", also after a restart.
  std::string Address() const { return "127.0.0.1:" + port; }

  void Stop() { process.reset(); }
  void Start();

 private:
  const lumeris::testkit::TempFolder folder;
  const std::string port = std::to_string(lumeris::testkit::FreePort());
  std::vector<std::string> arguments;
  std::optional<lumeris::testkit::Process> process;
};

}  // namespace lumeris::redis::testkit
