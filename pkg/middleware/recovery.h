#pragma once

#include "pkg/web/handler.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::middleware {

/// Catches what the rest of the chain throws, logs it with its stack and, if nothing is written yet, answers 500:
/// JSON for an API request that has its `ReqContext`, otherwise the error page, or plain text where that can't be
/// rendered. The abort signal is logged, and the request given up without an answer. `cfg` must outlive it.
web::Middleware Recovery(const setting::Cfg& cfg);

}  // namespace lumeris::middleware
