#pragma once

#include <mysql.h>

#include <memory>
#include <string>
#include <string_view>

#include "base/context/context.h"
#include "base/net/tls_config.h"
#include "base/os/descriptor.h"

namespace lumeris::sql::mysql {

/// Puts the TLS handshake that the client library is about to make on this thread under our own settings. Only for
/// the driver.
///
/// The library takes certificates only from files, compares the server's only with the address that it dials, and
/// sends the account's credentials before it returns, so a check afterwards would come too late. But OpenSSL tells
/// when a handshake starts, and at that moment this class takes the library's connection over. Should that moment
/// never come, the library's own check stays switched on.
class HandshakeTakeover {
 public:
  /// `host` is the name to find in the certificate unless the settings have their own.
  HandshakeTakeover(const Context& ctx, MYSQL* handle, const net::TLSContext& settings, std::string host);
  HandshakeTakeover(const HandshakeTakeover&) = delete;
  HandshakeTakeover& operator=(const HandshakeTakeover&) = delete;
  ~HandshakeTakeover();

  /// Empty unless the server's certificate has ended the handshake.
  std::string_view WhyCertificateIsRefused() const;

  /// Called by OpenSSL, from within the library.
  void TakeOver(ssl_st* started);

 private:
  const Context& ctx;
  MYSQL* const handle;
  const net::TLSContext& settings;
  const std::string host;
  std::unique_ptr<ssl_st, void (*)(ssl_st*)> connection;
  os::Descriptor socket;
  Subscription onDone;
};

}  // namespace lumeris::sql::mysql
