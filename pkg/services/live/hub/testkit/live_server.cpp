/*
 * Gives hub tests both ends of a live connection. The client dials through a transport that adds
 * the test's headers to the handshake, and reads its welcome during construction. The server hands
 * its HTTP requests to its own hub node.
 */
#include "pkg/services/live/hub/testkit/live_server.h"

#include "base/logging/logger.h"
#include "base/text/format.h"
#include "base/websocket/dial.h"

namespace lumeris::hub::testkit {

Result<std::unique_ptr<websocket::Connection>> Dial(std::string_view url, const http::Header& header) {
  const http::Sender transport = http::RoundTripperFunc([&, plain = http::NewTransport({})](http::Request request) {
    for (const auto& [name, value] : header) {
      request.Header.Add(name, value);
    }
    return plain->RoundTrip(std::move(request));
  });
  return websocket::Dial({}, *transport, TRY(url::Parse(url)), 64 << 20);
}

// Members are initialised in the order of their declaration, so `connection` has to stay declared
// before `welcome`, whose initialiser already reads from it.
LiveClient::LiveClient(std::string_view url, const http::Header& header)
    : connection(MUST(Dial(url, header))), welcome(Read()) {}

void LiveClient::Send(std::string_view request) {
  MUST(connection->Write({}, websocket::Opcode::Text, request));
}

std::string LiveClient::Read() {
  Result<websocket::Message> message = connection->Read(Context().WithTimeout(1min));
  if (message) {
    return std::move(message->Data);
  }
  const auto* closed = message.Err().As<websocket::CloseError>();
  if (closed == nullptr) {
    errors::Fail(message.Err());
  }
  return text::Format("closed %d %s", closed->Code, closed->Reason);
}

// The handler uses `Node`, so `http` is declared last: it starts after the node and is destroyed
// before it.
LiveServer::LiveServer(Gatekeeper& gatekeeper)
    : Node({.Clock = Clock, .Log = logging::Default(), .Metrics = Metrics}),
      http([this, &gatekeeper](http::ResponseWriter& writer, http::Request& request) {
        Node.Serve(writer, request, {}, "7", gatekeeper);
      }) {}

}  // namespace lumeris::hub::testkit
