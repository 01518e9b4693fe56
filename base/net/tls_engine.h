#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "base/net/tls.h"

namespace lumeris::net {

/// The protocol's state between two memory buffers. It never waits, so its lock is only ever held briefly. Calls
/// that need more input fail with ErrWouldBlock. Only for the .cpp files of base/net.
class TLSConn::Engine {
 public:
  static Result<std::unique_ptr<Engine>> Client(const TLSContext& context, std::string_view host);
  static Result<std::unique_ptr<Engine>> Server(const TLSContext& context);
  ~Engine();

  bool IsEstablished() const;
  Result<> Handshake();

  /// Returns 0 after the peer's closing message.
  Result<size_t> Decrypt(std::span<char> buffer);
  Result<> Encrypt(std::string_view bytes);
  /// Makes the closing message, once, where one is due.
  void Finish();

  void AddInput(std::string_view bytes);
  std::string TakeOutput();

  std::string NegotiatedProtocol() const;
  std::string CipherSuite() const;
  TLSVersion Version() const;

 private:
  struct Session;
  explicit Engine(std::unique_ptr<Session> session);

  const std::unique_ptr<Session> session;
};

}  // namespace lumeris::net
