#pragma once

#include <memory>
#include <string_view>

#include "base/net/conn.h"

namespace lumeris::net {

/// Passes every call on to another connection, and closes that when it goes. A base for those that add something.
class ForwardingConn : public Conn {
 public:
  explicit ForwardingConn(std::shared_ptr<Conn> inner) : inner(std::move(inner)) {}
  ~ForwardingConn() override { inner->Close(); }

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override { return inner->Read(ctx, buffer); }
  Result<size_t> ReadNow(std::span<char> buffer) override { return inner->ReadNow(buffer); }
  Result<> Write(const Context& ctx, std::string_view bytes) override { return inner->Write(ctx, bytes); }
  void CloseWrite() override { inner->CloseWrite(); }
  void Close() override { inner->Close(); }
  void SetReadDeadline(Instant deadline) override { inner->SetReadDeadline(deadline); }
  void SetWriteDeadline(Instant deadline) override { inner->SetWriteDeadline(deadline); }
  Address LocalAddr() const override { return inner->LocalAddr(); }
  Address RemoteAddr() const override { return inner->RemoteAddr(); }
  int Descriptor() const override { return inner->Descriptor(); }

 private:
  const std::shared_ptr<Conn> inner;
};

/// A connection for its next owner, who first gets the bytes that the last one had read ahead.
std::unique_ptr<Conn> WithReadAhead(std::shared_ptr<Conn> conn, std::string_view readAhead);

}  // namespace lumeris::net
