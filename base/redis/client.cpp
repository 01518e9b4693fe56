#include "base/redis/client.h"

#include <algorithm>
#include <array>

#include "base/io/io.h"
#include "base/net/dial.h"
#include "base/net/tls.h"

namespace lumeris::redis {
namespace {

using Kind = Reply::Kind;

constexpr std::string_view DefaultAddress = "localhost:6379";
constexpr int DefaultPoolSize = 32;

template <class... Words>
auto Command(const Words&... words) {
  return std::array{std::string_view(words)...};
}

Result<Reply> Receive(const Context& ctx, net::Conn& conn) {
  ReplyParser parser;
  std::array<char, 16 << 10> buffer;
  while (true) {
    const size_t count = TRY(conn.Read(ctx, buffer));
    if (count == 0) {
      return errors::Format("redis: %w", Error(io::ErrUnexpectedEOF));
    }
    TRY(parser.Feed({buffer.data(), count}));
    if (std::optional<Reply> reply = TRY(parser.Next())) {
      if (parser.HasRest()) {
        return errors::New("redis: more than one reply to a command");
      }
      return std::move(*reply);
    }
  }
}

/// An error reply is an answer like any other: the connection is still in step.
Result<Reply> Exchange(const Context& ctx, net::Conn& conn, std::span<const std::string_view> command,
                       std::initializer_list<Kind> expected) {
  TRY(conn.Write(ctx, FormatCommand(command)));
  Reply reply = TRY(Receive(ctx, conn));
  if (reply.Type != Kind::Error && expected.size() > 0 && std::ranges::count(expected, reply.Type) == 0) {
    return errors::Format("redis: unexpected reply to %s", command.front());
  }
  return reply;
}

Result<Reply> UnlessRefused(Reply reply) {
  if (reply.Type == Kind::Error) {
    return errors::Of(ServerError{std::move(reply.Text)});
  }
  return reply;
}

Result<> Prepare(const Context& ctx, net::Conn& conn, std::string_view command, std::string_view argument) {
  return UnlessRefused(TRY(Exchange(ctx, conn, Command(command, argument), {Kind::Status}))).Status();
}

Result<std::unique_ptr<net::Conn>> Connect(const Context& ctx, const Options& options) {
  const std::string_view address = options.Address.empty() ? DefaultAddress : options.Address;
  std::unique_ptr<net::Conn> conn = TRY(net::Dial(ctx, net::Network::TCP, address));
  if (options.TLS) {
    const net::HostPort server = TRY(net::SplitHostPort(address));
    std::unique_ptr<net::TLSConn> secured = TRY(net::TLSConn::Client(std::move(conn), *options.TLS, server.Host));
    TRY(secured->Handshake(ctx));
    conn = std::move(secured);
  }
  if (!options.Password.empty()) {
    TRY(Prepare(ctx, *conn, "AUTH", options.Password));
  }
  if (options.Database != 0) {
    TRY(Prepare(ctx, *conn, "SELECT", std::to_string(options.Database)));
  }
  return conn;
}

}  // namespace

Client::Client(const Options& options)
    : pool(static_cast<size_t>(options.PoolSize > 0 ? options.PoolSize : DefaultPoolSize), options.Timeout,
           [options](const Context& ctx) { return Connect(ctx, options); }) {}

Result<Reply> Client::Call(const Context& ctx, std::span<const std::string_view> command,
                           std::initializer_list<Kind> expected) {
  Reply reply;
  TRY(pool.Use(ctx, [&](net::Conn& conn) -> Result<> {
    reply = TRY(Exchange(ctx, conn, command, expected));
    return {};
  }));
  return UnlessRefused(std::move(reply));
}

Result<std::optional<std::string>> Client::Get(const Context& ctx, std::string_view key) {
  Reply reply = TRY(Call(ctx, Command("GET", key), {Kind::String, Kind::Nil}));
  return reply.Type == Kind::Nil ? std::nullopt : std::optional(std::move(reply.Text));
}

Result<> Client::Set(const Context& ctx, std::string_view key, std::string_view value, Duration expire) {
  const std::string milliseconds = std::to_string(std::chrono::ceil<std::chrono::milliseconds>(expire).count());
  return Call(ctx, Command("SET", key, value, "PX", milliseconds), {Kind::Status}).Status();
}

Result<> Client::Del(const Context& ctx, std::string_view key) {
  return Call(ctx, Command("DEL", key), {Kind::Integer}).Status();
}

}  // namespace lumeris::redis
