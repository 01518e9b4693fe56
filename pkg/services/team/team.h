#pragma once

#include "base/context/context.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::team {

/// The teams of the organisations, and their members. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Whether the user administers at least one team of the current organisation.
  virtual Result<bool> IsAdminOfTeams(const Context& ctx, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::team
