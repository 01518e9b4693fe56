#pragma once

#include <memory>

#include "base/context/context.h"

namespace lumeris::user {
struct SignedInUser;
}

/// What every call that began at a live connection or endpoint finds in its context.
namespace lumeris::livecontext {

Context SetContextSignedUser(const Context& ctx, std::shared_ptr<const user::SignedInUser> user);

/// Null where live messaging isn't the caller. Lives as long as the context.
const user::SignedInUser* GetContextSignedUser(const Context& ctx);

}  // namespace lumeris::livecontext
