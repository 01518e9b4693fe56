#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "base/errors/error.h"
#include "base/errors/result.h"

namespace lumeris::models {
struct Dashboard;
}

namespace lumeris::user {
struct UserDisplayDTO;
}

namespace lumeris::live {

/// Tells those who look at a dashboard at this moment what happens to it. Safe to use from any thread.
class DashboardActivityChannel {
 public:
  virtual ~DashboardActivityChannel() = default;

  virtual Result<> DashboardDeleted(int64_t orgID, const user::UserDisplayDTO& user, std::string_view uid) = 0;

  /// A save that failed, with `error`, is told only to a git-ops observer.
  virtual Result<> DashboardSaved(int64_t orgID, const user::UserDisplayDTO& user, std::string_view message,
                                  const models::Dashboard& dashboard, const std::optional<Error>& error) = 0;

  /// Whether some client takes the saves of the organisation to a repository.
  virtual bool HasGitOpsObserver(int64_t orgID) = 0;
};

}  // namespace lumeris::live
