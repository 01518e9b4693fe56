#pragma once

#include <cstdint>

#include "base/context/context.h"

namespace lumeris::userauth {

/// Removes the ways in of a user who is being deleted. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// The links to external identities, with their OAuth tokens.
  virtual Result<> Delete(const Context& ctx, int64_t userID) = 0;

  /// The sessions.
  virtual Result<> DeleteToken(const Context& ctx, int64_t userID) = 0;
};

}  // namespace lumeris::userauth
