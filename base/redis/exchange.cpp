/*
 * Opens connections to Redis that are ready for commands, and reads replies from them. Connect
 * dials, adds TLS if asked, signs in and then selects the database, waiting for each answer before
 * the next step. A failure at any step returns at once, and the connection closes with its owner.
 * Receive and UnlessRefused serve these steps as well as the client's commands.
 */
#include "base/redis/exchange.h"

#include <array>

#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/net/outbox.h"
#include "base/net/tls.h"

namespace lumeris::redis {
namespace {

constexpr std::string_view DefaultAddress = "localhost:6379";

Result<> Prepare(const Context& ctx, net::Conn& conn, std::string_view command, std::string_view argument) {
  const std::array words{command, argument};
  TRY(conn.Write(ctx, FormatCommand(words)));
  return UnlessRefused(TRY(Receive(ctx, conn, 1)).front()).Status();
}

}  // namespace

Result<Connection> Connect(const Context& ctx, const Options& options) {
  const std::string_view address = options.Address.empty() ? DefaultAddress : options.Address;
  auto outbox = std::make_unique<net::Outbox>(TRY(net::Dial(ctx, net::Network::TCP, address)));
  outbox->SetKeeping(false);
  // The plain pointer is taken before ownership moves on. It stays valid when TLS is wrapped
  // around the outbox, because the outbox itself stays where it is.
  Connection connection{.Conn = nullptr, .Outbox = outbox.get()};
  connection.Conn = std::move(outbox);
  if (options.TLS) {
    // TLS needs the host without its port: "localhost" from "localhost:6379".
    const net::HostPort server = TRY(net::SplitHostPort(address));
    std::unique_ptr<net::TLSConn> secured =
        TRY(net::TLSConn::Client(std::move(connection.Conn), *options.TLS, server.Host));
    TRY(secured->Handshake(ctx));
    connection.Conn = std::move(secured);
  }
  // AUTH comes first, since a server that wants a password refuses SELECT before it.
  if (!options.Password.empty()) {
    TRY(Prepare(ctx, *connection.Conn, "AUTH", options.Password));
  }
  if (options.Database != 0) {
    TRY(Prepare(ctx, *connection.Conn, "SELECT", std::to_string(options.Database)));
  }
  return connection;
}

// The parser lasts for this call only, so bytes beyond the last wanted reply would be lost and the
// connection out of step. That is why leftovers are a failure.
Result<std::vector<Reply>> Receive(const Context& ctx, net::Conn& conn, size_t count) {
  ReplyParser parser;
  std::vector<Reply> replies;
  std::array<char, 16 << 10> buffer;
  while (true) {
    const size_t size = TRY(conn.Read(ctx, buffer));
    if (size == 0) {
      return errors::Format("redis: %w", Error(io::ErrUnexpectedEOF));
    }
    TRY(parser.Feed({buffer.data(), size}));
    // One read may complete several replies or none; in the latter case the outer loop reads on.
    while (std::optional<Reply> reply = TRY(parser.Next())) {
      replies.push_back(std::move(*reply));
      if (replies.size() < count) {
        continue;
      }
      if (parser.HasRest()) {
        return errors::New("redis: more than one reply to a command");
      }
      return replies;
    }
  }
}

Result<Reply> UnlessRefused(Reply reply) {
  if (reply.Type == Reply::Kind::Error) {
    return errors::Of(ServerError{std::move(reply.Text)});
  }
  return reply;
}

}  // namespace lumeris::redis
