/*
 * Sends commands to Redis over a pool of connections and turns the replies into results. A call
 * borrows a connection, writes its request and reads the replies that belong to it. Error replies
 * are turned into failures only after the pool's callback has succeeded, so a refusal doesn't cost
 * the connection, whereas a failure inside the callback does.
 */
#include "base/redis/client.h"

#include <algorithm>
#include <array>

#include "base/redis/exchange.h"

namespace lumeris::redis {
namespace {

using Kind = Reply::Kind;

constexpr int DefaultPoolSize = 32;

// The array only borrows the words, so they must outlive its use.
template <class... Words>
auto Command(const Words&... words) {
  return std::array{std::string_view(words)...};
}

/// An error reply is an answer like any other: the connection is still in step.
Result<Reply> Exchange(const Context& ctx, net::Conn& conn, std::span<const std::string_view> command,
                       std::initializer_list<Kind> expected) {
  TRY(conn.Write(ctx, FormatCommand(command)));
  Reply reply = std::move(TRY(Receive(ctx, conn, 1)).front());
  if (reply.Type != Kind::Error && expected.size() > 0 && std::ranges::count(expected, reply.Type) == 0) {
    return errors::Format("redis: unexpected reply to %s", command.front());
  }
  return reply;
}

Result<> CheckAll(std::span<const Reply> replies) {
  for (const Reply& reply : replies) {
    if (reply.Type == Kind::Error) {
      return errors::Of(ServerError{reply.Text});
    }
  }
  return {};
}

}  // namespace

// The callback keeps its own copy of the options, since connections are also made long after the
// constructor has returned.
Client::Client(const Options& options)
    : pool(static_cast<size_t>(options.PoolSize > 0 ? options.PoolSize : DefaultPoolSize), options.Timeout,
           [options](const Context& ctx) -> Result<std::unique_ptr<net::Conn>> {
             return std::move(TRY(Connect(ctx, options)).Conn);
           }) {}

Result<Reply> Client::Call(const Context& ctx, std::span<const std::string_view> command,
                           std::initializer_list<Kind> expected) {
  Reply reply;
  TRY(pool.Use(ctx, [&](net::Conn& conn) -> Result<> {
    reply = TRY(Exchange(ctx, conn, command, expected));
    return {};
  }));
  return UnlessRefused(std::move(reply));
}

// Everything goes out in one write. For three commands five replies come back: one to MULTI, one
// to each command as it is queued, and EXEC's, whose elements are the three results.
Result<std::vector<Reply>> Client::Transact(const Context& ctx, std::span<const Words> commands) {
  std::string request = FormatCommand(Command("MULTI"));
  for (const Words& command : commands) {
    request += FormatCommand(command);
  }
  request += FormatCommand(Command("EXEC"));
  std::vector<Reply> replies;
  TRY(pool.Use(ctx, [&](net::Conn& conn) -> Result<> {
    TRY(conn.Write(ctx, request));
    replies = TRY(Receive(ctx, conn, commands.size() + 2));
    return {};
  }));
  // When a command was refused at once, its own reply says why, and the last one only that nothing was done.
  TRY(CheckAll(replies));
  // A command that was queued but failed while running has its error here, among EXEC's elements.
  TRY(CheckAll(replies.back().Elements));
  return std::move(replies.back().Elements);
}

Result<std::optional<std::string>> Client::Get(const Context& ctx, std::string_view key) {
  Reply reply = TRY(Call(ctx, Command("GET", key), {Kind::String, Kind::Nil}));
  // Nil means a missing key; a key with an empty value gives an empty string instead.
  return reply.Type == Kind::Nil ? std::nullopt : std::optional(std::move(reply.Text));
}

Result<> Client::Set(const Context& ctx, std::string_view key, std::string_view value, Duration expire) {
  // Rounding down would turn 0.4ms into 0, which Redis refuses as an expiry; this makes it 1.
  const std::string milliseconds = std::to_string(std::chrono::ceil<std::chrono::milliseconds>(expire).count());
  return Call(ctx, Command("SET", key, value, "PX", milliseconds), {Kind::Status}).Status();
}

Result<> Client::Del(const Context& ctx, std::string_view key) {
  return Call(ctx, Command("DEL", key), {Kind::Integer}).Status();
}

}  // namespace lumeris::redis
