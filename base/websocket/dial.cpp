/*
 * Opens the client's side of a WebSocket. Dial sends an upgrade request through the transport, has
 * CheckHandshake examine the response, and wraps the connection that comes with it. AcceptKey
 * serves both ends: the server answers with its result, and the client compares.
 */
#include "base/websocket/dial.h"

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/http/status.h"
#include "base/text/strings.h"

namespace lumeris::websocket {
namespace {

Result<> CheckHandshake(const http::Response& response, std::string_view key) {
  const http::Header& header = response.Header;
  if (response.StatusCode != http::StatusSwitchingProtocols) {
    return errors::Format("websocket: bad handshake: the server answered %s", response.Status);
  }
  // The accept value must fit the key of this very request, which a stale answer or a server that
  // doesn't speak WebSocket won't manage.
  if (!text::AsciiEqualFold(header.Get("Upgrade"), "websocket") || !header.HasToken("Connection", "upgrade") ||
      header.Get("Sec-WebSocket-Accept") != AcceptKey(key)) {
    return errors::New("websocket: bad handshake: the server switched to another protocol");
  }
  // Dial offers neither, so even an empty field is an error. The decoder couldn't read frames
  // changed by an extension.
  if (header.Has("Sec-WebSocket-Extensions") || header.Has("Sec-WebSocket-Protocol")) {
    return errors::New("websocket: bad handshake: the server chose what was not on offer");
  }
  return {};
}

}  // namespace

Result<std::unique_ptr<Connection>> Dial(const Context& ctx, http::RoundTripper& transport, url::URL url,
                                         size_t maxMessageSize) {
  if (url.Scheme != "ws" && url.Scheme != "wss") {
    return errors::Format("websocket: unsupported protocol scheme %q", url.Scheme);
  }
  // The handshake is ordinary HTTP, so the transport gets the matching scheme: "wss" becomes
  // "https" and "ws" becomes "http".
  url.Scheme = url.Scheme == "wss" ? "https" : "http";
  // Fresh for each call. 16 bytes make 24 characters of Base64, and Accept insists on that size.
  const std::string key = crypto::Base64Encode(crypto::RandomBytes(16));
  http::Request request;
  request.Context = ctx;
  request.URL = std::move(url);
  request.Header = {
      {"Connection", "Upgrade"}, {"Upgrade", "websocket"}, {"Sec-WebSocket-Key", key}, {"Sec-WebSocket-Version", "13"}};
  const http::Response response = TRY(transport.RoundTrip(std::move(request)));
  TRY(CheckHandshake(response, key));
  return std::make_unique<Connection>(response.Upgraded, Side::Client, maxMessageSize);
}

std::string AcceptKey(std::string_view key) {
  // The hash covers the key's Base64 text, not its decoded bytes, followed by the fixed text of
  // RFC 6455. Its 20 bytes become 28 characters.
  return crypto::Base64Encode(
      crypto::Digest(crypto::Algorithm::Sha1, text::Concat(key, "258EAFA5-E914-47DA-95CA-C5AB0DC85B11")));
}

}  // namespace lumeris::websocket
