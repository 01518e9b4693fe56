#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"

namespace lumeris::models {

/// A login that failed for a wrong password.
struct LoginAttempt {
  int64_t Id = 0;
  std::string Username;
  std::string IpAddress;
  int64_t Created = 0;  ///< Unix seconds.
};
RECORD(LoginAttempt);

struct CreateLoginAttemptCommand {
  std::string Username;
  std::string IpAddress;  ///< What the column can't hold is cut off.
};

struct DeleteOldLoginAttemptsCommand {
  Time OlderThan;
};

struct GetUserLoginAttemptCountQuery {
  std::string Username;
  Time Since;  ///< That second counts too.
};

}  // namespace lumeris::models
