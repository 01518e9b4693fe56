/*
 * Hands a connection over together with bytes already taken from it: reads are served from that
 * stock first and go to the wrapped connection only once it is empty.
 */
#include "base/net/forwarding_conn.h"

namespace lumeris::net {
namespace {

class ReadAheadConn final : public ForwardingConn {
 public:
  ReadAheadConn(std::shared_ptr<Conn> conn, std::string_view readAhead)
      : ForwardingConn(std::move(conn)), readAhead(readAhead) {}

  Result<size_t> Read(const Context& ctx, std::span<char> buffer) override {
    return readAhead.empty() ? ForwardingConn::Read(ctx, buffer) : TakeReadAhead(buffer);
  }

  Result<size_t> ReadNow(std::span<char> buffer) override {
    return readAhead.empty() ? ForwardingConn::ReadNow(buffer) : TakeReadAhead(buffer);
  }

 private:
  // With "hello" in stock, a buffer of 2 gets "he" and "llo" stays. A read never mixes stock with
  // fresh input, so it needn't wait while some is left.
  size_t TakeReadAhead(std::span<char> buffer) {
    const size_t count = readAhead.copy(buffer.data(), buffer.size());
    readAhead.erase(0, count);
    return count;
  }

  std::string readAhead;
};

}  // namespace

std::unique_ptr<Conn> WithReadAhead(std::shared_ptr<Conn> conn, std::string_view readAhead) {
  return std::make_unique<ReadAheadConn>(std::move(conn), readAhead);
}

}  // namespace lumeris::net
