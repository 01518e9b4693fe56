/*
 * Puts TLS under a session, either for good or for one packet. During the handshake `Carrier`
 * wraps what TLS writes in pre-login packets of the session's `TdsBuffer`; afterwards it passes
 * bytes straight to the stream. `ShakeHands` does the part that both entry points share and leaves
 * the session's stream and transport alone. `StartTLS` then replaces the stream, while
 * `SendWithTLS` borrows the tunnel and drops it. The layers thus change places: first TLS runs
 * over the buffer, then the buffer over TLS.
 */
#include "pellow/encryption.h"

#include "base/net/errors.h"
#include "base/net/tls.h"
#include "base/os/file.h"

namespace lumeris::pellow {
namespace {

/// What TLS runs on: packets of the pre-login during the handshake, and the session's stream itself afterwards.
class Carrier final : public net::Conn {
 public:
  // Only borrows the stream, which the session still owns. `StartTLS` later hands it over through
  // `Own`; the pointer stays valid because the object itself doesn't move.
  explicit Carrier(Session& session) : buffer(session.Buffer), stream(session.Stream.get()) {}

  void EndHandshake() { shakingHands = false; }
  /// The stream closes with this one from now on.
  void Own(std::unique_ptr<net::Conn> own) { owned = std::move(own); }
  /// TLS takes its leave with an alert, which would garble a stream that goes on without it.
  void Mute() { muted = true; }

  Result<size_t> Read(const Context& ctx, std::span<char> out) override {
    return shakingHands ? ReadPackets(ctx, out) : stream->Read(ctx, out);
  }
  Result<size_t> ReadNow(std::span<char> out) override {
    // Reading a packet may have to wait, which this call must not do, so the handshake has to go
    // through `Read`.
    return shakingHands ? Result<size_t>(net::ErrWouldBlock) : stream->ReadNow(out);
  }
  Result<> Write(const Context& ctx, std::string_view bytes) override {
    if (muted) {
      return net::ErrClosed;
    }
    return shakingHands ? WritePacket(ctx, bytes) : stream->Write(ctx, bytes);
  }
  void CloseWrite() override { stream->CloseWrite(); }
  void Close() override { stream->Close(); }
  void SetReadDeadline(Instant deadline) override { stream->SetReadDeadline(deadline); }
  void SetWriteDeadline(Instant deadline) override { stream->SetWriteDeadline(deadline); }
  net::Address LocalAddr() const override { return stream->LocalAddr(); }
  net::Address RemoteAddr() const override { return stream->RemoteAddr(); }
  int Descriptor() const override { return stream->Descriptor(); }

 private:
  /// Collects what TLS has to say until it wants to hear the answer.
  Result<> WritePacket(const Context& ctx, std::string_view bytes) {
    // Several writes in a row land in the same packet. Nothing marks its end until `ReadPackets`
    // finishes it.
    if (!packetPending) {
      buffer.BeginPacket(PacketType::Prelogin, false);
      packetPending = true;
    }
    return buffer.Write(ctx, bytes);
  }

  Result<size_t> ReadPackets(const Context& ctx, std::span<char> out) {
    // TLS now waits for the server, so what it wrote must go out first, or both sides would wait
    // for each other.
    if (packetPending) {
      TRY_OR(buffer.FinishPacket(ctx), errors::Format("Cannot send handshake packet: %w", error));
      packetPending = false;
    }
    // Goes past packets with no payload, since a count of 0 would look like the end of the stream.
    while (unread.empty()) {
      const Packet packet = TRY_OR(buffer.ReadPacket(ctx), errors::Format("Cannot read handshake packet: %w", error));
      if (packet.Type != PacketType::Prelogin) {
        return errors::Format("unexpected packet %d, expecting prelogin", static_cast<int>(packet.Type));
      }
      unread = packet.Payload;
    }
    // TLS may ask for less than a packet holds. Of a payload of 100 bytes, a read of 5 leaves 95
    // in `unread` for the next call, and another packet is fetched only when those are used up.
    const size_t count = unread.copy(out.data(), out.size());
    unread.remove_prefix(count);
    return count;
  }

  TdsBuffer& buffer;
  net::Conn* const stream;
  std::unique_ptr<net::Conn> owned;
  std::string_view unread;
  bool shakingHands = true;
  bool packetPending = false;
  bool muted = false;
};

struct Tunnel {
  std::unique_ptr<net::TLSConn> TLS;
  pellow::Carrier* Carrier;  ///< Belongs to `TLS`.
};

Result<net::TLSContext> MakeContext(const ConnectParams& params) {
  net::TLSConfig config;
  config.InsecureSkipVerify = params.TrustServerCertificate;
  // In version 1.3 the client has the last word of the handshake, for which there is no packet.
  config.MaxVersion = net::TLSVersion::V12;
  if (!params.Certificate.empty()) {
    const std::string pem = TRY_OR(os::ReadFile(params.Certificate),
                                   errors::Format("Cannot read certificate %q: %w", params.Certificate, error));
    // `RootCAs` is set only if a certificate is named; otherwise the configuration keeps its
    // default.
    config.RootCAs.emplace().AppendCertsFromPEM(pem);
  }
  return net::TLSContext::ForClient(config);
}

Result<Tunnel> ShakeHands(const Context& ctx, Session& session, const ConnectParams& params) {
  const net::TLSContext context = TRY(MakeContext(params));
  const auto failure = [](const Error& cause) { return errors::Format("TLS Handshake failed: %w", cause); };

  auto carrier = std::make_unique<Carrier>(session);
  // Taken before the move, because `carrier` is empty afterwards and the switch below still needs
  // the object.
  Carrier* const borrowed = carrier.get();
  auto tls = TRY_OR(net::TLSConn::Client(std::move(carrier), context, params.HostInCertificate), failure(error));
  TRY_OR(tls->Handshake(ctx), failure(error));
  // Must come before the buffer is pointed at TLS. Otherwise TLS would write into the buffer,
  // which would write into TLS again.
  borrowed->EndHandshake();
  return Tunnel{.TLS = std::move(tls), .Carrier = borrowed};
}

}  // namespace

Result<> StartTLS(const Context& ctx, Session& session, const ConnectParams& params) {
  Tunnel tunnel = TRY(ShakeHands(ctx, session, params));
  // The old stream is moved to the carrier first; assigning to `session.Stream` while it still
  // held it would destroy the connection that TLS runs on.
  tunnel.Carrier->Own(std::move(session.Stream));
  session.Stream = std::move(tunnel.TLS);
  session.Buffer.SetTransport(*session.Stream);
  return {};
}

Result<> SendWithTLS(const Context& ctx, Session& session, const ConnectParams& params,
                     const std::function<Result<>()>& send) {
  // The tunnel lives until this function returns, so `send` has to send its packet before it
  // returns and not leave it for later.
  const Tunnel tunnel = TRY(ShakeHands(ctx, session, params));
  session.Buffer.SetTransport(*tunnel.TLS);
  // The switch back is tied to the packet and not to the return of `send`, so that whatever `send`
  // does after its first packet is already plain.
  session.Buffer.SetTransportAfterNextPacket(*session.Stream);
  Result<> sent = send();
  // The result is held back so that muting happens after a failure too, and before the tunnel is
  // destroyed.
  tunnel.Carrier->Mute();
  return sent;
}

}  // namespace lumeris::pellow
