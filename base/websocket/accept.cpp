/*
 * Checks a client's request for WebSocket and answers it, either with the switch of protocols or
 * with an error. The headers of the good answer are set only after the last check, so a refusal
 * doesn't carry them.
 */
#include "base/websocket/accept.h"

#include "base/crypto/encoding.h"
#include "base/http/reply.h"
#include "base/text/strings.h"
#include "base/websocket/dial.h"

namespace lumeris::websocket {
namespace {

constexpr std::string_view Version = "13";
constexpr size_t KeySize = 16;

Result<> Refuse(http::ResponseWriter& writer, std::string_view reason, int status = http::StatusBadRequest) {
  http::ReplyError(writer, reason, status);
  return errors::Format("websocket: bad handshake: %s", reason);
}

}  // namespace

Result<> Accept(http::ResponseWriter& writer, const http::Request& request) {
  const http::Header& asked = request.Header;
  if (request.Method != "GET" || request.Proto != "HTTP/1.1" || !asked.HasToken("Connection", "upgrade") ||
      !asked.HasToken("Upgrade", "websocket")) {
    return Refuse(writer, "this is not a request for WebSocket");
  }
  if (asked.Get("Sec-WebSocket-Version") != Version) {
    // Tells the client which version would do; it has to be set before Refuse writes the reply.
    writer.Header().Set("Sec-WebSocket-Version", Version);
    return Refuse(writer, "unsupported version", http::StatusUpgradeRequired);
  }
  const std::string_view key = asked.Get("Sec-WebSocket-Key");
  // A key that isn't Base64 counts as empty and so fails the same test. AcceptKey later takes the
  // key as it was sent, not these 16 bytes.
  if (crypto::Base64Decode(key).Or({}).size() != KeySize) {
    return Refuse(writer, "invalid key");
  }
  writer.Header().Set("Connection", "Upgrade");
  writer.Header().Set("Upgrade", "websocket");
  writer.Header().Set("Sec-WebSocket-Accept", AcceptKey(key));
  writer.WriteHeader(http::StatusSwitchingProtocols);
  return {};
}

}  // namespace lumeris::websocket
