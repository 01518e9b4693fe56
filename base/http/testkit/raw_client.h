#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/net/buffered_reader.h"

namespace lumeris::http::testkit {

/// A connection over which a test speaks to a server byte for byte. It throws when it can't connect or send, and
/// when it waits for a minute.
class RawClient {
 public:
  /// Dials "host:port".
  explicit RawClient(std::string_view address);
  explicit RawClient(std::unique_ptr<net::Conn> connected);

  void Send(std::string_view bytes);

  /// Everything up to and including `ending`; throws when the connection ends first.
  std::string ReadThrough(std::string_view ending);
  /// The next `count` bytes, or fewer when the connection ends first.
  std::string Read(size_t count);
  /// Everything until the server closes.
  Result<std::string> ReadToEnd();

  net::Conn& Conn() { return *conn; }

 private:
  std::string Take(size_t count);

  std::unique_ptr<net::Conn> conn;
  net::BufferedReader input;
};

}  // namespace lumeris::http::testkit
