#pragma once

#include <memory>

#include "base/time/time.h"
#include "pkg/models/user_token_service.h"

namespace lumeris::db {
class DB;
}
namespace lumeris::setting {
struct Cfg;
}
namespace lumeris::tasks {
class Clock;
}

namespace lumeris::auth {

/// A session is live only when both of its times are later than these Unix seconds.
struct LiveAfter {
  int64_t Created;
  int64_t Rotated;

  static LiveAfter At(const Time& now, const setting::Cfg& cfg);
};

/// The live rows of user_auth_token. Its arguments are the members of `LiveAfter`.
inline constexpr std::string_view IsLive = "created_at > ? AND rotated_at > ? AND revoked_at = 0";

std::unique_ptr<models::ActiveTokenService> ProvideActiveAuthTokenService(const setting::Cfg& cfg, db::DB& db,
                                                                          const tasks::Clock& clock);

}  // namespace lumeris::auth
