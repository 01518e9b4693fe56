#pragma once

#include <mutex>

#include "base/cache/lru_map.h"
#include "pkg/services/live/channel_handler.h"

namespace lumeris::comments {
class PermissionChecker;
}

namespace lumeris::localcache {
class CacheService;
}

/// What the console itself has channels for.
namespace lumeris::features {

/// Messages of anybody to everybody, "zephrin/broadcast/...". Who comes within five minutes still gets the last one, if
/// he comes to the same server. Those of all channels together take 64 MiB at most; the oldest go first.
class BroadcastRunner final : public live::ChannelHandler {
 public:
  explicit BroadcastRunner(localcache::CacheService& cache) : cache(cache) {}

  Result<live::PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                       const live::PublishEvent& event) override;
  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override;

 private:
  void Keep(const std::string& key, const std::string& message);

  localcache::CacheService& cache;

  std::mutex mutex;
  cache::LruMap<size_t> sizes;  ///< Of the messages in the cache, in the order of publishing.
  size_t total = 0;
};

/// New comments on an object, "zephrin/comment/dashboard/abc". The comment service publishes them.
class CommentHandler final : public live::ChannelHandler {
 public:
  explicit CommentHandler(comments::PermissionChecker& permissions) : permissions(permissions) {}

  Result<live::PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                       const live::PublishEvent& event) override;
  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override;

 private:
  comments::PermissionChecker& permissions;
};

}  // namespace lumeris::features
