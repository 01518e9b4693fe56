#pragma once

#include <cstdint>

#include "pkg/api/response/or_answer.h"

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::api {

/// Holds a new API key or token to [auth] api_key_max_seconds_to_live. A negative lifetime is left to the store.
response::OrAnswer<> CheckKeyLifetime(const setting::Cfg& cfg, int64_t secondsToLive);

}  // namespace lumeris::api
