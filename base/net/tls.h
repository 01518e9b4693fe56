#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "base/net/conn.h"
#include "base/net/tls_config.h"

namespace lumeris::net {

/// TLS over any byte stream, which it owns. Reading and writing begin with the handshake when that is still to do;
/// finish it before a second thread joins in. A stream that ends without TLS's closing message reads as an ordinary
/// end, as so many peers do that: protocols on top tell a cut-off message by their own framing.
class TLSConn final : public Conn {
 public:
  /// `host` is the name or IP address that was dialled. The server's certificate must hold for it, or for the
  /// configured `ServerName` when there is one.
  static Result<std::unique_ptr<TLSConn>> Client(std::unique_ptr<Conn> transport, const TLSContext& context,
                                                 std::string_view host);
  static Result<std::unique_ptr<TLSConn>> Server(std::unique_ptr<Conn> transport, const TLSContext& context);
  ~TLSConn() override;

  Result<> Handshake(const Context& ctx);
  /// Takes the handshake as far as the bytes at hand allow; fails with `ErrWouldBlock` while it needs more.
  Result<> HandshakeNow();

  /// What the handshake agreed on. The protocol (ALPN) is empty when none was; the suite has its IANA name.
  std::string NegotiatedProtocol() const;
  std::string CipherSuite() const;
  TLSVersion Version() const;

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override;
  Result<size_t> ReadNow(std::span<char> buffer) override;
  Result<> Write(const Context& ctx, std::string_view bytes) override;
  void CloseWrite() override;
  void Close() override;
  void SetReadDeadline(Instant deadline) override { transport->SetReadDeadline(deadline); }
  void SetWriteDeadline(Instant deadline) override { transport->SetWriteDeadline(deadline); }
  Address LocalAddr() const override { return transport->LocalAddr(); }
  Address RemoteAddr() const override { return transport->RemoteAddr(); }
  int Descriptor() const override { return transport->Descriptor(); }

 private:
  class Engine;

  /// Follows the peer's stream from record to record, to tell whether it ends within one.
  class Records {
   public:
    void Follow(std::string_view bytes);
    /// Whether the stream has ended within a record if nothing follows.
    bool IsWithin() const { return headerBytes > 0 || bodyLeft > 0; }

   private:
    size_t headerBytes = 0;
    uint16_t bodyLength = 0;
    size_t bodyLeft = 0;
  };

  TLSConn(std::unique_ptr<Conn> transport, std::unique_ptr<Engine> engine);

  // Where the context is a pointer, null means "don't wait for input".
  Result<> RunHandshake(const Context* ctx);
  Result<size_t> Decrypt(const Context* ctx, std::span<char> buffer);
  Result<size_t> Receive(const Context* ctx);

  Result<> SendOutput(const Context& ctx);
  Result<> SendOutputUnlessBusy(const Context& ctx);
  void SendClosingMessage();

  std::unique_ptr<Conn> transport;
  std::unique_ptr<Engine> engine;
  Records received;
  /// Held from taking records out of the engine until they are written, which keeps them in order.
  std::mutex sending;
};

}  // namespace lumeris::net
