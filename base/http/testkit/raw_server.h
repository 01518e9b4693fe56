#pragma once

#include <memory>
#include <string>

#include "base/http/testkit/raw_client.h"
#include "base/net/listener.h"

namespace lumeris::http::testkit {

/// A port of the loopback host at which the test itself plays the server, byte for byte.
class RawServer {
 public:
  RawServer();

  /// "127.0.0.1:PORT".
  std::string Address() const { return listener->Addr().String(); }
  std::string URL() const { return "http://" + Address(); }

  /// The server's end of the next connection. Throws when none comes for a minute.
  std::unique_ptr<RawClient> Accept();

 private:
  std::unique_ptr<net::Listener> listener;
};

}  // namespace lumeris::http::testkit
