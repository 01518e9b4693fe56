#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "base/http/server/protocol.h"
#include "base/http/server/site.h"
#include "base/net/buffered_reader.h"
#include "base/net/event_loops.h"
#include "base/net/outbox.h"
#include "base/tasks/clock.h"

namespace lumeris::net {
class TLSConn;
}

namespace lumeris::http::server {

/// One client's connection from its handshake to its end; the protocol does what lies between. It is owned by its
/// event loop and by the tasks that work for it, and counts as gone when the last of them lets go.
class Connection final : public net::Watcher, public std::enable_shared_from_this<Connection> {
 public:
  enum class Arrival { Bytes, Nothing, End };

  /// `outbox` is the lowest layer of `conn`. `tls` is `conn` itself when that speaks TLS, else null.
  Connection(Site& site, std::unique_ptr<net::Conn> conn, net::Outbox& outbox, net::TLSConn* tls);

  // From any thread.

  Site& GetSite() const { return membership.site; }
  /// The parent of all requests' contexts. It ends when the client leaves.
  const Context& Presence() const { return presence; }
  /// Fills in what a request learns from its connection.
  void Describe(Request& request) const;
  /// Never waits: what the client has no room for becomes a backlog, which is delivered between the protocol's turns.
  /// Nothing more should be posted while there is one. One thread at a time.
  Result<> Post(std::string_view bytes);
  bool HasBacklog() const { return outbox.HasBacklog(); }
  /// Posts, and waits until the backlog is delivered. Breaks the connection off when the client stalls.
  Result<> Send(std::string_view bytes);
  /// Ends the connection and its requests.
  void Sever();

  // Only from within the protocol's `Advance`.

  net::BufferedReader& Input() { return input; }
  /// Adds to `Input` what has arrived, without waiting. A failure and a time-out count as the end.
  Arrival Receive();
  void RestartReadTimeout();
  void SuspendReadTimeout() { SetRequestDeadline(Never); }
  /// While a body is due: reading fails when nothing comes within the stall time-out, counted from now.
  void LimitSilence() { SetReadDeadline(std::min(requestDeadline, GetSite().StallDeadline())); }
  void AllowSilence() { SetReadDeadline(requestDeadline); }
  /// Asks for the next turn to come by then.
  void WakeBy(Instant time) { wakeTime = time; }
  /// Gives the connection away, with what is in `Input`.
  std::unique_ptr<net::Conn> Surrender();

 private:
  /// The first member, so that the site hears of the end only when everything else is destroyed.
  struct Membership {
    ~Membership() { site.Forget(member); }
    Site& site;
    const Connection& member;
  };

  void Advance() override;
  void OnPeerClosed() override;

  Next Step();
  Next Negotiate();
  Next NegotiateInTheClear();
  Next Part();
  Next Linger();
  void SetRequestDeadline(Instant deadline);
  void SetReadDeadline(Instant deadline);
  void Rest();

  const Membership membership;
  const std::shared_ptr<net::Conn> conn;
  net::Outbox& outbox;
  net::TLSConn* const tls;
  const std::string remoteAddr;
  const CancelScope presence = GetSite().Root().WithCancel();

  net::BufferedReader input;
  std::unique_ptr<Protocol> protocol;
  bool drained = false;
  std::optional<Next> parting;  // How it will end once the backlog is delivered.
  bool lingering = false;
  Instant requestDeadline = Never;
  Instant wakeTime = Never;
  Instant readDeadline = Never;
  Instant alarmTime = Never;
  tasks::Timer alarm;
};

}  // namespace lumeris::http::server
