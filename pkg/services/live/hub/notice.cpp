/*
 * Turns a notice into the text that goes through Redis, and back. The text is a head of JSON on
 * one line, then the schema and the data without a break between them; the head's `schema` gives
 * the length at which they are parted. FormatNotice writes no revision, but ParseNotice takes one
 * in front of the head.
 */
#include "pkg/services/live/hub/notice.h"

#include "base/json/json.h"
#include "base/text/numbers.h"
#include "base/text/strings.h"

namespace lumeris::hub {
namespace {

/// Redis hangs up on subscribers when 32 MiB wait for them.
constexpr size_t MaxBytes = 16 << 20;

struct Head {
  std::string Event;
  std::string Client;
  std::string User;
  uint64_t SchemaSize = 0;
};
DESCRIBE(Head, FIELD(Event, .json = "event"), FIELD(Client, .json = "client,omitempty"),
         FIELD(User, .json = "user,omitempty"), FIELD(SchemaSize, .json = "schema,omitempty"));

}  // namespace

std::string RedisChannel(std::string_view channel) {
  return text::Concat("zq_live.channel.", channel);
}

Result<std::string> FormatNotice(const Notice& notice) {
  const Message& message = notice.Message;
  // Checked before anything is copied; the head isn't counted.
  if (message.Schema.size() + message.Data.size() > MaxBytes) {
    return errors::New("a message of over 16 MiB is too large for several servers");
  }
  const std::string head = TRY(json::Marshal(
      Head{.Event = notice.Event, .Client = notice.Client, .User = notice.User, .SchemaSize = message.Schema.size()}));
  return text::Concat(head, "\n", message.Schema, message.Data);
}

Result<Notice> ParseNotice(std::string_view text) {
  // A notice that begins `42{"event":"message"` has its start at 2 and revision 42. One that
  // begins with the brace has revision 0.
  const size_t start = text.find('{');
  // The first line break ends the head, as JSON escapes those inside strings. Later ones belong to
  // the body.
  const size_t end = text.find('\n');
  if (start == std::string_view::npos || end == std::string_view::npos || end < start) {
    return errors::New("a notice needs a head");
  }
  const uint64_t revision = start == 0 ? 0 : TRY(text::ParseUint(text.substr(0, start), 10, 64));
  Head head = TRY(json::Unmarshal<Head>(text.substr(start, end - start)));
  const std::string_view body = text.substr(end + 1);
  // Without this check, substr below would throw. An equal size is fine and leaves the data empty.
  if (head.SchemaSize > body.size()) {
    return errors::New("a notice is cut off");
  }
  return Notice{
      .Event = std::move(head.Event),
      .Client = std::move(head.Client),
      .User = std::move(head.User),
      .Message = {
          .Data = body.substr(head.SchemaSize), .Revision = revision, .Schema = body.substr(0, head.SchemaSize)}};
}

}  // namespace lumeris::hub
