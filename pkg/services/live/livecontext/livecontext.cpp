/*
 * Keeps the signed-in user in a context under a key that only the two functions here can name.
 */
#include "pkg/services/live/livecontext/livecontext.h"

namespace lumeris::livecontext {
namespace {

constexpr ContextKey<std::shared_ptr<const user::SignedInUser>> SignedUserKey;

}  // namespace

Context SetContextSignedUser(const Context& ctx, std::shared_ptr<const user::SignedInUser> user) {
  return ctx.With(SignedUserKey, std::move(user));
}

const user::SignedInUser* GetContextSignedUser(const Context& ctx) {
  // A context without the key and one with an empty pointer both give null.
  const auto* user = ctx.Value(SignedUserKey);
  return user != nullptr ? user->get() : nullptr;
}

}  // namespace lumeris::livecontext
