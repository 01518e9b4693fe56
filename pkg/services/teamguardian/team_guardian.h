#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::teamguardian {

/// Says who may manage a team while access control is off. Safe to use from any thread.
class TeamGuardian {
 public:
  virtual ~TeamGuardian() = default;

  /// Succeeds for the Admins of the organisation and for the team's own administrators. Somebody who works in another
  /// organisation gets `models::ErrTeamInOtherOrganization`, anybody else `models::ErrTeamUpdateNotAllowed`.
  virtual Result<> CanAdmin(const Context& ctx, int64_t orgID, int64_t teamID, const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::teamguardian
