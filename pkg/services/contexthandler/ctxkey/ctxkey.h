#pragma once

#include <memory>

#include "base/context/context.h"

namespace lumeris::models {
class ReqContext;
}

namespace lumeris::ctxkey {

/// Where the context handler stores a request's `ReqContext`. It stands alone so that the web framework can find
/// that record without knowing it.
inline constexpr ContextKey<std::shared_ptr<models::ReqContext>> Key;

}  // namespace lumeris::ctxkey
