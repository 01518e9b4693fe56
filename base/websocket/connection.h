#pragma once

#include <memory>
#include <string_view>

#include "base/net/buffered_reader.h"
#include "base/tasks/mutex.h"
#include "base/websocket/frame.h"

namespace lumeris::websocket {

/// A closing message has been sent, and nothing may follow it.
inline constexpr errors::Named ErrClosing{"websocket: the connection is closing"};

/// One side of an open connection. One task may read while any number write. Destroying it closes it.
class Connection {
 public:
  /// `conn` speaks WebSocket from here on. A message longer than `maxMessageSize` ends the connection.
  Connection(std::shared_ptr<net::Conn> conn, Side side, size_t maxMessageSize);
  ~Connection() { Close(); }

  /// The next text or binary message. Answers pings on the way, each when no other message is being sent, and passes
  /// over pongs.
  ///
  /// After the end of the context reading may go on; any other failure is final. It has a `CloseError` when the peer
  /// has closed, and a `ProtocolError` when it broke the rules, of which it has then been told.
  /// `io::ErrUnexpectedEOF` when it left without a word.
  Result<Message> Read(const Context& ctx);

  /// Sends a text, binary or ping message. Where it fails halfway, it closes the connection.
  Result<> Write(const Context& ctx, Opcode opcode, std::string_view payload);

  /// Tells the peer that nothing more will come. The peer confirms it, so read on until `Read` fails. The reason has at
  /// most 123 bytes of UTF-8.
  Result<> SendClose(const Context& ctx, uint16_t code, std::string_view reason = {});

  /// Ends waiting and later calls at once, from any thread. The peer is told that we are going away, if that takes no
  /// waiting. Harmless when repeated.
  void Close();

 private:
  Result<Message> ReadMessage(const Context& ctx);
  /// Deals with a control message. A failure ends the reading.
  Result<> HandleControl(const Context& ctx, const Message& message);

  const std::shared_ptr<net::Conn> conn;
  const Side side;
  net::BufferedReader input;
  Decoder decoder;

  tasks::Mutex sending;
  bool isClosing = false;  ///< Guarded by `sending`.
};

}  // namespace lumeris::websocket
