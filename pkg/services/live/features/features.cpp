/*
 * Handles two kinds of channels: broadcasts, which any message passes through unchanged, and
 * comments, which clients may only listen to. The last broadcast of a channel is kept so that a
 * new subscriber gets it at once. For this the cache holds the messages, while `sizes` and `total`
 * record what they take. Keep changes all three under one lock, so that they agree.
 */
#include "pkg/services/live/features/features.h"

#include "base/localcache/cache.h"
#include "base/text/format.h"
#include "base/text/strings.h"
#include "pkg/services/comments/comments.h"
#include "pkg/services/user/signed_in_user.h"
#include "plugin-sdk/backend/stream.h"

namespace lumeris::features {
namespace {

// 64 MiB for the messages of all channels and organisations together.
constexpr size_t MaxBytes = 64 << 20;
/// What keeping a message takes beside its texts.
constexpr size_t EntryBytes = 256;

// The organisation is part of the key, so equal channel names of two organisations don't share a
// message.
std::string CacheKey(int64_t orgID, std::string_view channel) {
  return text::Format("live_message_%d_%s", orgID, channel);
}

}  // namespace

Result<live::PublishReply> BroadcastRunner::OnPublish(const Context& /*ctx*/, const user::SignedInUser& user,
                                                      const live::PublishEvent& event) {
  Keep(CacheKey(user.OrgID, event.Channel), event.Data);
  return live::PublishReply{.Data = event.Data};
}

void BroadcastRunner::Keep(const std::string& key, const std::string& message) {
  const std::lock_guard lock(mutex);
  cache.Set(key, message, localcache::DefaultExpiration);
  // A new message replaces the last one of its channel, whose size must go first or it would be
  // counted for good.
  if (const size_t* replaced = sizes.Find(key)) {
    total -= *replaced;
  }
  // The key counts twice because the cache and `sizes` each hold it. A key of 30 bytes and a
  // message of 1,000 make 256 + 60 + 1,000 = 1,316.
  const size_t size = EntryBytes + 2 * key.size() + message.size();
  sizes.Put(key, size);
  total += size;
  // Those that have expired are still counted, but they are the oldest, and so they go before any other.
  while (total > MaxBytes) {
    // A message that is larger than the limit by itself pushes out all others and finally goes
    // too, which brings the total to 0.
    const auto [oldest, freed] = sizes.TakeOldest();
    cache.Delete(oldest);
    total -= freed;
  }
}

Result<live::SubscribeReply> BroadcastRunner::OnSubscribe(const Context& /*ctx*/, const user::SignedInUser& user,
                                                          const live::SubscribeEvent& event) {
  return live::SubscribeReply{
      .Presence = true, .JoinLeave = true, .Data = cache.Get<std::string>(CacheKey(user.OrgID, event.Channel))};
}

Result<live::PublishReply> CommentHandler::OnPublish(const Context& /*ctx*/, const user::SignedInUser& /*user*/,
                                                     const live::PublishEvent& /*event*/) {
  return live::Refuse(backend::PublishStreamStatus::PermissionDenied);
}

Result<live::SubscribeReply> CommentHandler::OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                                         const live::SubscribeEvent& event) {
  const std::vector<std::string> object = text::Split(event.Path, "/");
  // The permission check needs both parts of the path, so any other number of them is refused
  // before it.
  if (object.size() != 2) {
    return live::Refuse(backend::SubscribeStreamStatus::NotFound);
  }
  // A check that fails is returned as an error, not as a refusal.
  if (!TRY(permissions.CheckReadPermissions(ctx, user.OrgID, user, object[0], object[1]))) {
    return live::Refuse(backend::SubscribeStreamStatus::PermissionDenied);
  }
  return live::SubscribeReply();
}

}  // namespace lumeris::features
