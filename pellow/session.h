#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "base/net/conn.h"
#include "pellow/buffer.h"
#include "pellow/logger.h"

namespace lumeris::pellow {

/// The bits of `ConnectParams::LogFlags`.
enum LogFlag : uint64_t {
  LogErrors = 1,
  LogMessages = 2,
  LogRows = 4,
  LogSQL = 8,
  LogParams = 16,
  LogTransaction = 32,
  LogDebug = 64,
};

struct LoginAck {
  uint8_t Interface = 0;
  uint32_t TDSVersion = 0;
  std::string ProgName;
  uint32_t ProgVer = 0;
};

/// One connection to a server, as the answers of that server have left it.
struct Session {
  Session(std::unique_ptr<net::Conn> stream, size_t packetSize)
      : Stream(std::move(stream)), Buffer(*Stream, packetSize) {}

  /// For when nobody knows where the next answer begins, or a request went out in part: nothing more is sent, and the
  /// server ends what it was doing for this connection.
  void GiveUp() {
    Broken = true;
    Stream->Close();
  }

  bool Logs(LogFlag kind) const { return (LogFlags & kind) != 0; }

  /// The socket, or TLS over it. What the buffer's transports need stays alive here.
  std::unique_ptr<net::Conn> Stream;
  TdsBuffer Buffer;
  bool Broken = false;

  std::optional<LoginAck> Login;
  std::string Database;
  std::string Partner;       ///< The failover partner that the server announced.
  uint64_t Transaction = 0;  ///< The descriptor of the open transaction; 0 outside one.

  uint64_t LogFlags = 0;
  OptionalLogger Log;

  // Where the login was sent on to; empty when it wasn't.
  std::string RoutedServer;
  uint16_t RoutedPort = 0;
};

}  // namespace lumeris::pellow
