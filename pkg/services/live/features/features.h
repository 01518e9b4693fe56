#pragma once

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
/// he comes to the same server.
class BroadcastRunner final : public live::ChannelHandler {
 public:
  explicit BroadcastRunner(localcache::CacheService& cache) : cache(cache) {}

  Result<live::PublishReply> OnPublish(const Context& ctx, const user::SignedInUser& user,
                                       const live::PublishEvent& event) override;
  Result<live::SubscribeReply> OnSubscribe(const Context& ctx, const user::SignedInUser& user,
                                           const live::SubscribeEvent& event) override;

 private:
  localcache::CacheService& cache;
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
