#include "base/http/server/connection.h"

#include "base/http/server/surrendered_conn.h"
#include "base/net/errors.h"
#include "base/net/socket.h"
#include "base/net/tls.h"

namespace lumeris::http::server {
namespace {

/// Closing a socket with unread input resets it, and a reset may destroy an answer that the client has not read yet.
constexpr Duration LingerTime = 500ms;

/// How the preface of HTTP/2 begins.
constexpr std::string_view HTTP2Opening = "PRI * HTTP/2.0";

}  // namespace

Connection::Connection(Site& site, std::unique_ptr<net::Conn> conn, net::Outbox& outbox, net::TLSConn* tls)
    : membership{site, *this},
      conn(std::move(conn)),
      outbox(outbox),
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

Result<> Connection::Post(std::string_view bytes) {
  TRY(conn->Write(Context::Background(), bytes));
  if (HasBacklog()) {
    Wake();
  }
  return {};
}

Result<> Connection::Send(std::string_view bytes) {
  TRY(conn->Write(Context::Background(), bytes));
  Result<> delivered = outbox.Drain(Context::Background());
  if (!delivered) {
    net::Reset(*conn);
    Sever();
  }
  return delivered;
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
  const Next next = Step();
  if (next == Next::Wait) {
    Rest();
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
  if (!outbox.Deliver()) {
    if (protocol) {
      protocol->GiveUp();
    }
    return Next::Reset;
  }
  if (!parting) {
    const Next next = protocol ? protocol->Advance() : Negotiate();
    if (next != Next::Close && next != Next::Linger) {
      return next;
    }
    parting = next;
    presence.Cancel();
  }
  return Part();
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
  if (tls == nullptr && GetSite().Options().PlainHTTP2) {
    return NegotiateInTheClear();
  }
  protocol = tls != nullptr && tls->NegotiatedProtocol() == "h2" ? NewHTTP2(*this) : NewHTTP1(*this);
  return protocol->Advance();
}

Next Connection::NegotiateInTheClear() {
  while (HTTP2Opening.starts_with(input.Buffered())) {
    if (const Arrival arrival = Receive(); arrival != Arrival::Bytes) {
      return arrival == Arrival::End || GetSite().IsStopping() ? Next::Close : Next::Wait;
    }
  }
  protocol = input.Buffered().starts_with(HTTP2Opening) ? NewHTTP2(*this) : NewHTTP1(*this);
  return protocol->Advance();
}

Next Connection::Part() {
  if (HasBacklog()) {
    return Next::Wait;
  }
  if (parting == Next::Close) {
    return Next::Close;
  }
  if (!std::exchange(lingering, true)) {
    conn->CloseWrite();
    SetReadDeadline(tasks::DeadlineAfter(LingerTime));
  }
  return Linger();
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
  const Duration timeout = GetSite().Options().ReadTimeout;
  SetRequestDeadline(timeout > 0s ? tasks::DeadlineAfter(timeout) : Never);
}

void Connection::SetRequestDeadline(Instant deadline) {
  requestDeadline = deadline;
  SetReadDeadline(deadline);
}

void Connection::SetReadDeadline(Instant deadline) {
  if (std::exchange(readDeadline, deadline) != deadline) {
    conn->SetReadDeadline(deadline);
  }
}

// An alarm that rings too early is simply set again, so a busy connection rarely touches the clock's schedule.
void Connection::Rest() {
  input.Shrink();
  const bool hasBacklog = HasBacklog();
  WatchForWritable(hasBacklog);
  const Instant due = std::min(std::exchange(wakeTime, Never), hasBacklog ? outbox.NextLook() : readDeadline);
  if (due != Never && (due < alarmTime || alarmTime <= tasks::Clock::System().Monotonic())) {
    alarmTime = due;
    alarm.SetAt(alarmTime);
  }
}

std::unique_ptr<net::Conn> Connection::Surrender() {
  StopWatching();
  SuspendReadTimeout();
  outbox.SetKeeping(false);
  GetSite().ExcludeFromShutdown(*this);
  const std::string_view readAhead = input.Buffered();
  return std::make_unique<SurrenderedConn>(readAhead.empty() ? conn : net::WithReadAhead(conn, readAhead), outbox,
                                           GetSite().Loops());
}

}  // namespace lumeris::http::server
