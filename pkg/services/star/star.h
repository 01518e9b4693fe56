#pragma once

#include <cstdint>
#include <map>

#include "base/context/context.h"
#include "base/records/records.h"

namespace lumeris::star {

inline constexpr errors::Named ErrMissingRequiredFields{"command missing required fields"};

/// A row of the table "star".
struct Star {
  int64_t ID = 0;
  int64_t UserID = 0;
  int64_t DashboardID = 0;
};
RECORD(Star);

struct StarDashboardCommand {
  int64_t UserID = 0;
  int64_t DashboardID = 0;

  /// `ErrMissingRequiredFields` when an id is 0.
  Result<> Validate() const;
};

using UnstarDashboardCommand = StarDashboardCommand;

struct IsStarredByUserQuery {
  int64_t UserID = 0;
  int64_t DashboardID = 0;
};

struct GetUserStarsQuery {
  int64_t UserID = 0;
};

struct GetUserStarsResult {
  /// True for the id of each starred dashboard, and no other entry.
  std::map<int64_t, bool> UserStars;
};

/// The dashboards that users have marked as their favourites, in whatever organisation. Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// A second star for the same dashboard fails with the database's error for a violated unique index.
  virtual Result<> Add(const Context& ctx, const StarDashboardCommand& command) = 0;

  /// A dashboard without the star is no error.
  virtual Result<> Delete(const Context& ctx, const UnstarDashboardCommand& command) = 0;

  virtual Result<bool> IsStarredByUser(const Context& ctx, const IsStarredByUserQuery& query) = 0;
  virtual Result<GetUserStarsResult> GetByUser(const Context& ctx, const GetUserStarsQuery& query) = 0;
};

}  // namespace lumeris::star
