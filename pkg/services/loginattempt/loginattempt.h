#pragma once

#include <cstdint>

#include "base/context/context.h"
#include "pkg/models/login_attempt.h"

namespace lumeris::loginattempt {

/// The record of failed logins that all servers of an installation share. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  virtual Result<models::LoginAttempt> CreateLoginAttempt(const Context& ctx,
                                                          const models::CreateLoginAttemptCommand& command) = 0;

  /// Returns how many were deleted.
  virtual Result<int64_t> DeleteOldLoginAttempts(const Context& ctx,
                                                 const models::DeleteOldLoginAttemptsCommand& command) = 0;

  virtual Result<int64_t> GetUserLoginAttemptCount(const Context& ctx,
                                                   const models::GetUserLoginAttemptCountQuery& query) = 0;
};

}  // namespace lumeris::loginattempt
