#pragma once

#include <memory>

namespace lumeris::http::server {

class Connection;

/// What is to become of a connection.
enum class Next {
  Wait,    ///< Keep it for more input, or until its backlog is delivered.
  Close,   ///< Close it when its backlog is delivered.
  Linger,  ///< Close it when the client has had time to read what was sent: it may still be sending.
  Reset,   ///< Break it off so that the client meets an error.
  Leave,   ///< A handler has taken it.
};

/// One version of HTTP on one connection, which owns it.
class Protocol {
 public:
  virtual ~Protocol() = default;

  /// Does all that the input at hand and the backlog allow. Never called twice at a time, nor after it has
  /// returned anything but `Wait`.
  virtual Next Advance() = 0;

  /// In place of `Advance`: the backlog cannot be delivered, and nobody may wait for the client any more.
  virtual void GiveUp() {}
};

std::unique_ptr<Protocol> NewHTTP1(Connection& connection);
std::unique_ptr<Protocol> NewHTTP2(Connection& connection);

}  // namespace lumeris::http::server
