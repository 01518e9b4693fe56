/*
 * Holds the role check for subscribers and publishers, and a store of last frames that many tasks
 * may read at once.
 */
#include "pkg/services/live/pipeline/pipeline.h"

#include <mutex>

#include "base/text/strings.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::pipeline {
namespace {

// The number holds no "/", so keys of two organisations can't coincide.
std::string KeyOf(int64_t orgID, std::string_view channel) {
  return text::Concat(std::to_string(orgID), "/", channel);
}

}  // namespace

DESCRIBE(ChannelFrame, FIELD(Channel, .json = "channel"), FIELD(Frame, .json = "frame"));

Result<bool> RoleCheckAuthorizer::CanSubscribe(const Context& ctx, const user::SignedInUser& user) const {
  return CanPublish(ctx, user);
}

Result<bool> RoleCheckAuthorizer::CanPublish(const Context& /*ctx*/, const user::SignedInUser& user) const {
  return user.IsZephrinAdmin || user.OrgRole.Includes(role);
}

FramePtr FrameStorage::Get(int64_t orgID, std::string_view channel) const {
  const std::shared_lock lock(mutex);
  const auto found = frames.find(KeyOf(orgID, channel));
  return found != frames.end() ? found->second : nullptr;
}

void FrameStorage::Set(int64_t orgID, std::string_view channel, FramePtr frame) {
  const std::unique_lock lock(mutex);
  // After the swap the old frame is in the parameter, which outlives the lock: if this was its
  // last owner, it is destroyed without holding up others.
  frames[KeyOf(orgID, channel)].swap(frame);
}

}  // namespace lumeris::pipeline
