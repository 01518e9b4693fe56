/*
 * Recognizes one complete reply at the start of the received bytes, without copying. `ParseReply`
 * takes an optional value block and then the status line, and is called again from the start when
 * more bytes have come. It therefore tells three cases apart: complete, not yet complete, and
 * beyond repair.
 */
#include "base/memcached/reply.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::memcached {
namespace {

constexpr errors::Named ErrMalformedReply{"memcache: malformed response"};
constexpr std::string_view LineEnd = "\r\n";

/// Takes a line off the front; nothing while it is not complete.
Result<std::optional<std::string_view>> ConsumeLine(std::string_view& received) {
  // Looks at the first 1024 bytes only, line end included, so a peer that never ends its line
  // fails instead of filling the buffer.
  const size_t end = received.substr(0, MaxLineBytes).find(LineEnd);
  if (end == std::string_view::npos) {
    if (received.size() >= MaxLineBytes) {
      return ErrMalformedReply;
    }
    return std::nullopt;
  }
  const std::string_view line = received.substr(0, end);
  received.remove_prefix(end + LineEnd.size());
  return line;
}

/// The size in the line "VALUE <key> <flags> <size>".
Result<size_t> AnnouncedSize(std::string_view line, std::string_view key) {
  const std::vector<std::string_view> words = text::SplitViews(line, " ");
  // Another key means that the answer belongs to a different command.
  if (words.size() != 4 || words[1] != key) {
    return ErrMalformedReply;
  }
  const uint64_t size = TRY_OR(text::ParseUint(words[3]), ErrMalformedReply);
  // Checked before the value is awaited, so a huge size fails at once. It also keeps the sum with
  // the line end in `ParseReply` from overflowing.
  if (size > MaxValueBytes) {
    return errors::New("memcache: value is too large");
  }
  return size;
}

}  // namespace

Result<std::optional<Reply>> ParseReply(std::string_view received, std::string_view key) {
  std::optional<std::string_view> value;
  std::optional<std::string_view> line = TRY(ConsumeLine(received));
  if (line && line->starts_with("VALUE ")) {
    const size_t size = TRY(AnnouncedSize(*line, key));
    if (received.size() < size + LineEnd.size()) {
      return std::nullopt;
    }
    // Cut by size and not by searching, since the value may contain line ends itself. For "VALUE k
    // 0 1" three more bytes are needed, the value and its line end.
    value = received.substr(0, size);
    received.remove_prefix(size);
    if (!text::ConsumePrefix(received, LineEnd)) {
      return ErrMalformedReply;
    }
    line = TRY(ConsumeLine(received));
  }
  if (!line) {
    return std::nullopt;
  }
  // One command gets one reply, so "END" twice is an error and not a reply with a rest.
  if (!received.empty() || (value && *line != "END")) {
    return ErrMalformedReply;
  }
  return Reply{*line, value};
}

}  // namespace lumeris::memcached
