/*
 * Sends one memcached command at a time over a pooled connection and turns the answer into a value
 * or an error. `Get`, `Delete` and `Set` build the request text and name the statuses they accept;
 * `Call` checks the key, writes the request and waits for one whole reply. Nothing of a reply
 * stays in a buffer between two commands.
 */
#include "base/memcached/client.h"

#include <algorithm>
#include <limits>

#include "base/io/io.h"
#include "base/memcached/reply.h"
#include "base/net/buffered_reader.h"
#include "base/net/dial.h"
#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/time/time.h"

namespace lumeris::memcached {
namespace {

// Compares unsigned bytes: as signed ones, those of UTF-8 letters above 0x7f would be negative and
// count as control characters.
bool IsLegalKey(std::string_view key) {
  constexpr size_t MaxKeyBytes = 250;
  return !key.empty() && key.size() <= MaxKeyBytes &&
         std::ranges::none_of(key, [](unsigned char byte) { return byte <= ' ' || byte == 0x7f; });
}

/// The server takes 0 for "never", and more than 30 days for a Unix time, of which it reads 32 bits.
int64_t Expiration(Duration expire, const Time& now) {
  // Cuts 1500ms down to 1, and raises anything below a second to 1, since 0 would keep the entry
  // for good.
  const int64_t seconds = std::max<int64_t>(expire / 1s, 1);
  if (seconds <= 30 * 24h / 1s) {
    return seconds;
  }
  // Stops at 2147483647, as a later time would not fit into the 32 bits.
  return std::min<int64_t>(now.Unix() + seconds, std::numeric_limits<int32_t>::max());
}

// Parses all that has arrived again after each read. The reply points into the reader's buffer, so
// it must be used before the reader reads on or goes away.
Result<Reply> Receive(const Context& ctx, net::BufferedReader& reader, std::string_view key) {
  while (TRY(reader.Fill(ctx)) > 0) {
    if (const std::optional<Reply> reply = TRY(ParseReply(reader.Buffered(), key))) {
      return *reply;
    }
  }
  return errors::Format("memcache: %w", Error(io::ErrUnexpectedEOF));
}

}  // namespace

struct Client::Answer {
  std::string Status;
  std::optional<std::string> Value;
};

Client::Client(const Options& options, const tasks::Clock& clock)
    : clock(clock), pool(options.PoolSize, options.Timeout, [address = options.Address](const Context& ctx) {
        // The lambda holds its own copy of the address, as it is called long after `options` may
        // be gone.
        return net::Dial(ctx, net::Network::TCP, address);
      }) {}

Result<Client::Answer> Client::Call(const Context& ctx, std::string_view key, std::string_view request,
                                    std::initializer_list<std::string_view> expected) {
  // Must come before the request is sent: a space or line break in the key would turn it into a
  // different command.
  if (!IsLegalKey(key)) {
    return ErrMalformedKey;
  }
  Answer answer;
  TRY(pool.Use(ctx, [&](net::Conn& conn) -> Result<> {
    TRY(conn.Write(ctx, request));
    // A new reader for each command loses no bytes, because a reply with anything after it is
    // refused.
    net::BufferedReader reader(conn);
    const Reply reply = TRY(Receive(ctx, reader, key));
    // Also after its own error lines the server may be out of step, taking a value for the next command.
    if (std::ranges::count(expected, reply.Status) == 0) {
      return errors::Format("memcache: unexpected response %q", reply.Status);
    }
    // Copies both texts, as the views end with the reader.
    answer = {std::string(reply.Status), std::optional<std::string>(reply.Value)};
    return {};
  }));
  return answer;
}

Result<std::string> Client::Get(const Context& ctx, std::string_view key) {
  Answer answer = TRY(Call(ctx, key, text::Concat("get ", key, "\r\n"), {"END"}));
  // A miss is "END" alone. An empty value is announced with size 0 and so is present.
  if (!answer.Value) {
    return ErrCacheMiss;
  }
  return std::move(*answer.Value);
}

Result<> Client::Delete(const Context& ctx, std::string_view key) {
  const Answer answer = TRY(Call(ctx, key, text::Concat("delete ", key, "\r\n"), {"DELETED", "NOT_FOUND"}));
  return answer.Status == "DELETED" ? Result<>() : ErrCacheMiss;
}

Result<> Client::Set(const Context& ctx, std::string_view key, std::string_view value, Duration expire) {
  // An hour for the value "v" gives "set k 0 3600 1". The size tells the server where the value
  // ends, so it may contain line breaks.
  const std::string head = text::Format("set %s 0 %d %d\r\n", key, Expiration(expire, clock.Now()), value.size());
  return Call(ctx, key, text::Concat(head, value, "\r\n"), {"STORED"}).Status();
}

}  // namespace lumeris::memcached
