/*
 * Keeps the last frame of each channel in a Redis hash with the fields "schema", "frame" and
 * "revision". Update writes the hash in one transaction that may also publish a notice, and Get
 * reads it back.
 */
#include "pkg/services/live/managedstream/managedstreamimpl/shared_frames.h"

#include "base/text/numbers.h"
#include "base/text/strings.h"
#include "pkg/services/live/hub/notice.h"

namespace lumeris::managedstream {
namespace {

// 7 * 24 * 60 * 60. Each update starts the time anew; once a key has expired, its revision begins
// again at 1.
constexpr std::string_view LifetimeInSeconds = "604800";

/// A transaction can't use the revision that it has just got, but a script within it can.
constexpr std::string_view PublishWithRevision =
    "return redis.call('PUBLISH', ARGV[1], redis.call('HGET', KEYS[1], 'revision') .. ARGV[2])";

/// Of a channel with its organisation.
std::string KeyOf(std::string_view name) {
  return text::Concat("zq_live.managed_stream.", name);
}

}  // namespace

Result<uint64_t> SharedFrames::Update(const Context& ctx, int64_t orgID, std::string_view channel,
                                      const LastFrame& frame, const hub::Message* message) {
  const std::string name = text::Concat(std::to_string(orgID), "/", channel);
  const std::string key = KeyOf(name);
  const std::string target = hub::RedisChannel(name);
  std::string notice;
  // The increment must stay first: its reply is the one returned below, and the script reads the
  // revision that it has set.
  std::vector<redis::Client::Words> commands{{"HINCRBY", key, "revision", "1"},
                                             {"HMSET", key, "schema", frame.Schema, "frame", frame.Whole},
                                             {"EXPIRE", key, LifetimeInSeconds}};
  if (message != nullptr) {
    notice = TRY(hub::FormatNotice({.Message = *message}));
    // "1" is the number of keys, so `key` becomes KEYS[1], `target` ARGV[1] and `notice` ARGV[2].
    // With revision 3 the published text is "3" followed by the notice.
    commands.push_back({"EVAL", PublishWithRevision, "1", key, target, notice});
  }
  const std::vector<redis::Reply> replies = TRY(client.Transact(ctx, commands));
  if (replies.empty()) {
    return errors::New("no replies in response");
  }
  return static_cast<uint64_t>(replies.front().Integer);
}

Result<std::optional<LastFrame>> SharedFrames::Get(const Context& ctx, int64_t orgID, std::string_view channel) {
  const std::string key = KeyOf(text::Concat(std::to_string(orgID), "/", channel));
  std::vector<redis::Reply> fields = std::move(TRY(client.Do(ctx, {"HGETALL", key})).Elements);
  // HGETALL answers with an empty list, not a failure, when there is no such key.
  if (fields.empty()) {
    return std::nullopt;
  }
  LastFrame frame;
  // Names and values alternate, in no order to rely on, so each value is chosen by the name before
  // it.
  for (size_t i = 0; i + 1 < fields.size(); i += 2) {
    std::string& value = fields[i + 1].Text;
    if (fields[i].Text == "schema") {
      frame.Schema = std::move(value);
    } else if (fields[i].Text == "frame") {
      frame.Whole = std::move(value);
    } else if (fields[i].Text == "revision") {
      frame.Revision = text::ParseUint(value, 10, 64).Or(0);
    }
  }
  return frame;
}

}  // namespace lumeris::managedstream
