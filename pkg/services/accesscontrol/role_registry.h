#pragma once

#include "base/context/context.h"

namespace lumeris::accesscontrol {

class RoleRegistry {
 public:
  virtual ~RoleRegistry() = default;

  /// Puts the fixed roles that the services have declared into force. Called once, when all of them are built.
  virtual Result<> RegisterFixedRoles(const Context& ctx) = 0;
};

}  // namespace lumeris::accesscontrol
