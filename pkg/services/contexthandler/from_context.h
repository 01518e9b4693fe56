#pragma once

#include "pkg/services/contexthandler/ctxkey/ctxkey.h"

namespace lumeris::contexthandler {

/// The `ReqContext` of the request that `ctx` belongs to. Null outside a request, and before the context handler
/// has seen it.
inline models::ReqContext* FromContext(const Context& ctx) {
  const auto* stored = ctx.Value(ctxkey::Key);
  return stored != nullptr ? stored->get() : nullptr;
}

}  // namespace lumeris::contexthandler
