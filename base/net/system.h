#pragma once

#include <span>
#include <string_view>

#include "base/net/network.h"
#include "base/net/socket_address.h"
#include "base/os/descriptor.h"

/// The operating system's side of sockets. Only for the .cpp files of base/net.
namespace lumeris::net::system {

/// A socket that never blocks and is not inherited by child processes.
Result<os::Descriptor> OpenSocket(Network network, const SocketAddress& address);

/// Begins to connect. The socket has room for output when that has ended, and `TakeFailure` tells how.
Result<> StartToConnect(int socket, SocketAddress& target);
/// Fails with what has gone wrong on the socket since the last call.
Result<> TakeFailure(int socket, std::string_view operation);

/// The next connection, set not to block. Fails with `ErrWouldBlock` when nobody waits.
Result<os::Descriptor> Accept(int listener, SocketAddress& peer);

// `Receive` and `Send` never wait, and fail with `ErrWouldBlock` where they would have to.
Result<size_t> Receive(int socket, std::span<char> buffer);
Result<size_t> Send(int socket, std::string_view bytes);

/// Breaks a TCP connection off: the peer meets an error.
void Reset(int socket);

Address LocalAddress(int socket);

/// For options that only tune: a refusal is ignored.
void SetOption(int socket, int level, int option, int value);

/// Lets a listener take the port of one that has just ended.
void ReuseAddress(int socket);

/// Sends small writes at once, and probes a silent peer every `keepAlive` when that is positive.
void TuneTCP(int socket, Duration keepAlive);

}  // namespace lumeris::net::system
