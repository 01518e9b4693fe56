#pragma once

#include "base/net/conn.h"

namespace lumeris::net::testkit {

/// A connection without a socket. A test says what `Read` returns, and overrides what else it cares about.
class FakeConn : public Conn {
 public:
  Result<size_t> ReadNow(std::span<char> buffer) override { return Read({}, buffer); }
  Result<> Write(const Context& /*ctx*/, std::string_view /*bytes*/) override { return {}; }
  void CloseWrite() override {}
  void Close() override {}
  void SetReadDeadline(Instant /*deadline*/) override {}
  void SetWriteDeadline(Instant /*deadline*/) override {}
  Address LocalAddr() const override { return {}; }
  Address RemoteAddr() const override { return {}; }
  int Descriptor() const override { return -1; }
};

}  // namespace lumeris::net::testkit
