#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "base/context/context.h"
#include "base/net/address.h"
#include "base/os/descriptor.h"

namespace lumeris::net {

/// A UDP socket that sends to anybody and receives from anybody. Nothing here waits: an event loop says when there is
/// something to receive. Safe to use from any thread.
class DatagramSocket {
 public:
  explicit DatagramSocket(os::Descriptor descriptor) : descriptor(std::move(descriptor)) {}

  struct Received {
    size_t Size = 0;
    Address From;
  };

  /// Takes one datagram, cut to the buffer. Fails with `ErrWouldBlock` when there is none.
  Result<Received> ReceiveNow(std::span<char> buffer);

  /// Like any datagram it may get lost, also in the full buffer of this machine.
  Result<> Send(std::string_view datagram, const Address& to);

  Address LocalAddr() const;
  /// Stays the socket's own.
  int Descriptor() const { return descriptor.Get(); }

 private:
  const os::Descriptor descriptor;
};

/// Binds a UDP socket. "::" takes both IP versions, "0.0.0.0" only IPv4.
Result<std::unique_ptr<DatagramSocket>> ListenDatagrams(const Address& address);

}  // namespace lumeris::net
