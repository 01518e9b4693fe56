/*
 * Binds a UDP socket and moves single datagrams through it without waiting. The object holds
 * nothing but the descriptor; its family and its own address are asked of the kernel when needed.
 * A lack of room or data shows as EAGAIN, which receiving reports as ErrWouldBlock and sending
 * passes over.
 */
#include "base/net/datagram_socket.h"

#include <netinet/in.h>

#include <algorithm>
#include <cerrno>

#include "base/net/errors.h"
#include "base/net/system.h"
#include "base/os/error.h"
#include "base/tasks/activity.h"

namespace lumeris::net {
namespace {

Error Failure(std::string_view operation, const Address& address) {
  return NewOpError(operation, NetworkName(Network::UDP), address.String(), os::LastError(operation));
}

/// A socket for IPv6 reaches IPv4 by the mapped form.
Result<system::SocketAddress> AddressFor(int family, const Address& to) {
  if (family != AF_INET6 || !to.Host) {
    return system::SocketAddress::From(to);
  }
  sockaddr_in6 form{};
  form.sin6_family = AF_INET6;
  form.sin6_port = htons(to.Port);
  std::ranges::copy(to.Host->AsBytes(), form.sin6_addr.s6_addr);
  return system::SocketAddress::From(reinterpret_cast<const sockaddr&>(form), sizeof(form));
}

int FamilyOf(int socket) {
  system::SocketAddress own;
  getsockname(socket, own.Raw(), &own.Size);
  return own.Storage.ss_family;
}

}  // namespace

Result<DatagramSocket::Received> DatagramSocket::ReceiveNow(std::span<char> buffer) {
  system::SocketAddress from;
  const ssize_t count = tasks::SystemCall(
      "recvfrom", [&] { return recvfrom(descriptor.Get(), buffer.data(), buffer.size(), 0, from.Raw(), &from.Size); });
  // A count of 0 is an empty datagram and not an end, so it is returned like any other.
  if (count < 0) {
    return errno == EAGAIN ? Error(ErrWouldBlock) : Failure("read", LocalAddr());
  }
  return Received{static_cast<size_t>(count), from.ToAddress()};
}

Result<> DatagramSocket::Send(std::string_view datagram, const Address& to) {
  auto target = TRY_OR(AddressFor(FamilyOf(descriptor.Get()), to), NewOpError("write", "udp", to.String(), error));
  const ssize_t count = tasks::SystemCall("sendto", [&] {
    return sendto(descriptor.Get(), datagram.data(), datagram.size(), MSG_NOSIGNAL, target.Raw(), target.Size);
  });
  // With EAGAIN the datagram is dropped and the caller still gets success.
  if (count < 0 && errno != EAGAIN) {
    return Failure("write", to);
  }
  return {};
}

Address DatagramSocket::LocalAddr() const {
  return system::LocalAddress(descriptor.Get());
}

Result<std::unique_ptr<DatagramSocket>> ListenDatagrams(const Address& address) {
  auto local = TRY(system::SocketAddress::From(address));
  os::Descriptor socket = TRY(system::OpenSocket(Network::UDP, local));
  if (address.Host == IP()) {
    system::SetOption(socket.Get(), IPPROTO_IPV6, IPV6_V6ONLY, 0);
  }
  if (bind(socket.Get(), local.Raw(), local.Size) != 0) {
    return Failure("bind", address);
  }
  return std::make_unique<DatagramSocket>(std::move(socket));
}

}  // namespace lumeris::net
