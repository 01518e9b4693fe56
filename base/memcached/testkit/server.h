#pragma once

#include <string>

#include "base/testkit/process.h"
#include "base/testkit/sandbox.h"

namespace lumeris::memcached::testkit {

/// A real memcached.
class Server {
 public:
  Server();

  /// "127.0.0.1:PORT".
  std::string Address() const { return "127.0.0.1:" + port; }

  /// The seconds that an entry has left, as the server sees it; -1 for one that never expires.
  int64_t SecondsLeft(std::string_view key) const;

 private:
  const std::string port = std::to_string(lumeris::testkit::FreePort());
  const lumeris::testkit::Process process;
};

}  // namespace lumeris::memcached::testkit
