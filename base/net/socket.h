#pragma once

#include <atomic>

#include "base/net/conn.h"
#include "base/net/network.h"
#include "base/os/descriptor.h"

namespace lumeris::net {

/// A connection that is a socket of the operating system; `Dial` and `Listener` make them. On a datagram network
/// each write sends one datagram and each read takes one, cut to the buffer. All failures are `OpError`s.
class Socket final : public Conn {
 public:
  /// `descriptor` must be set not to block.
  Socket(os::Descriptor descriptor, Network network, Address remote)
      : descriptor(std::move(descriptor)), network(network), remote(std::move(remote)) {}

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override;
  Result<size_t> ReadNow(std::span<char> buffer) override;
  Result<> Write(const Context& ctx, std::string_view bytes) override;
  void CloseWrite() override;
  void Close() override;
  void SetReadDeadline(Instant deadline) override { readDeadline = deadline; }
  void SetWriteDeadline(Instant deadline) override { writeDeadline = deadline; }
  Address LocalAddr() const override;
  Address RemoteAddr() const override { return remote; }
  int Descriptor() const override { return descriptor.Get(); }

  /// Sends what there is room for, which may be nothing, and returns how much that was.
  Result<size_t> WriteNow(std::string_view bytes);

  /// An `OpError` of this socket.
  Error Failure(std::string_view operation, Error cause) const;

 private:
  Result<> Await(const Context& ctx, short event, const std::atomic<Instant>& deadline) const;

  const os::Descriptor descriptor;
  const Network network;
  const Address remote;
  std::atomic<Instant> readDeadline = Never;
  std::atomic<Instant> writeDeadline = Never;
  std::atomic<bool> closed = false;
};

/// Breaks a TCP connection off, so that the peer meets an error instead of an orderly end. What is not sent yet is
/// lost.
void Reset(Conn& conn);

}  // namespace lumeris::net
