#include "base/http/server/connection.h"

#include "base/net/errors.h"
#include "base/net/forwarding_conn.h"
#include "base/net/socket.h"
#include "base/net/tls.h"

namespace lumeris::http::server {
namespace {

/// Closing a socket with unread input resets it, and a reset may destroy an answer that the client has not read yet.
constexpr Duration LingerTime = 500ms;

}  // namespace

Connection::Connection(Site& site, std::unique_ptr<net::Conn> conn, net::TLSConn* tls)
    : membership{site, *this},
      conn(std::move(conn)),
      tls(tls),
      remoteAddr(this->conn->RemoteAddr().String()),
      input(*this->conn),
      alarm(tasks::Clock::System(), [this] { Wake(); }) {
  RestartReadTimeout();
}

void Connection::Describe(Request& request) const {
  request.RemoteAddr = remoteAddr;
  request.TLS = tls != nullptr;
}

void Connection::Sever() {
  conn->Close();
  presence.Cancel();
  Wake();
}

void Connection::OnPeerClosed() {
  presence.Cancel();
}

void Connection::Advance() {
  drained = false;
  Next next = Step();
  if (next == Next::Linger) {
    lingering = true;
    conn->CloseWrite();
    presence.Cancel();
    SetReadDeadline(tasks::DeadlineAfter(LingerTime));
    next = Linger();
  }
  if (next == Next::Wait) {
    AwaitInput();
    return;
  }
  StopWatching();
  if (next == Next::Reset) {
    net::Reset(*conn);
  } else if (next == Next::Close) {
    conn->Close();
  }
  presence.Cancel();
}

Next Connection::Step() {
  if (lingering) {
    return Linger();
  }
  return protocol ? protocol->Advance() : Negotiate();
}

Next Connection::Negotiate() {
  const Result<> handshake = tls != nullptr ? tls->HandshakeNow() : Result<>();
  if (handshake.Is(net::ErrWouldBlock)) {
    return GetSite().IsStopping() ? Next::Close : Next::Wait;
  }
  if (!handshake) {
    GetSite().Log().Debug("TLS handshake failed", "remote_addr", remoteAddr, "error", handshake.Err());
    return Next::Linger;
  }
  protocol = tls != nullptr && tls->NegotiatedProtocol() == "h2" ? NewHTTP2(*this) : NewHTTP1(*this);
  return protocol->Advance();
}

Next Connection::Linger() {
  Arrival arrival = Arrival::Bytes;
  while (arrival == Arrival::Bytes) {
    input.Consume(input.Buffered().size());
    arrival = Receive();
  }
  return arrival == Arrival::End ? Next::Close : Next::Wait;
}

Connection::Arrival Connection::Receive() {
  if (drained) {
    return Arrival::Nothing;
  }
  const Result<size_t> count = input.FillNow();
  if (!count) {
    return count.Is(net::ErrWouldBlock) ? Arrival::Nothing : Arrival::End;
  }
  // A short read has emptied the socket, and later input will be announced: that saves a system call on every request.
  // It says nothing about what TLS holds back, nor about an end that was announced together with the bytes.
  drained = tls == nullptr && input.LastFillWasShort() && !presence.IsDone();
  return *count > 0 ? Arrival::Bytes : Arrival::End;
}

void Connection::RestartReadTimeout() {
  if (const Duration timeout = GetSite().Options().ReadTimeout; timeout > 0s) {
    SetReadDeadline(tasks::DeadlineAfter(timeout));
  }
}

void Connection::SetReadDeadline(Instant deadline) {
  readDeadline = deadline;
  conn->SetReadDeadline(deadline);
}

// An alarm that rings too early is simply set again, so a busy connection rarely touches the clock's schedule.
void Connection::AwaitInput() {
  input.Shrink();
  if (readDeadline != Never && (readDeadline < alarmTime || alarmTime <= tasks::Clock::System().Monotonic())) {
    alarmTime = readDeadline;
    alarm.SetAt(alarmTime);
  }
}

std::unique_ptr<net::Conn> Connection::Surrender() {
  StopWatching();
  SuspendReadTimeout();
  GetSite().Excuse(*this);
  return net::WithReadAhead(conn, input.Buffered());
}

}  // namespace lumeris::http::server
