#pragma once

#include <span>
#include <string_view>

#include "base/context/context.h"
#include "base/errors/result.h"
#include "base/net/address.h"

namespace lumeris::net {

/// A connection that carries bytes both ways. Destroying it closes it.
///
/// One thread may read while another writes, and any thread may close. A call that has to wait ends with the
/// context's error as its cause when the context ends, and with `ErrTimeout` when its deadline passes; what can be
/// done without waiting is done also under an ended context. Reading may go on after either; after a failed write
/// nobody knows how much was sent.
class Conn {
 public:
  virtual ~Conn() = default;

  /// Waits for at least one byte. Returns 0 when the peer has finished sending.
  virtual Result<size_t> Read(const Context& ctx, std::span<char> buffer) = 0;
  /// Like `Read`, but fails with `ErrWouldBlock` where that would wait. For event loops.
  virtual Result<size_t> ReadNow(std::span<char> buffer) = 0;
  /// Sends all of the bytes.
  virtual Result<> Write(const Context& ctx, std::string_view bytes) = 0;

  /// Tells the peer that nothing more will come. Reading goes on. Never waits.
  virtual void CloseWrite() = 0;
  /// Ends waiting and later calls with `ErrClosed`. Never waits; closing twice is harmless.
  virtual void Close() = 0;

  /// A deadline holds for all later calls until it is set again; `Never` lifts it. A call that is waiting already
  /// notices a later deadline but not an earlier one: interrupt it through its context.
  virtual void SetReadDeadline(Instant deadline) = 0;
  virtual void SetWriteDeadline(Instant deadline) = 0;
  void SetDeadline(Instant deadline) {
    SetReadDeadline(deadline);
    SetWriteDeadline(deadline);
  }

  virtual Address LocalAddr() const = 0;
  virtual Address RemoteAddr() const = 0;

  /// The socket at the bottom, for an event loop to watch. It stays the connection's own.
  virtual int Descriptor() const = 0;
};

}  // namespace lumeris::net
