#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/context/context.h"
#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"

namespace lumeris::dashver {

inline constexpr errors::Named ErrDashboardVersionNotFound{"dashboard version not found"};
inline constexpr errors::Named ErrNoVersionsForDashboardID{"no dashboard versions found for the given DashboardId"};

/// A row of the table "dashboard_version", to which every save of a dashboard adds one.
struct DashboardVersion {
  int64_t ID = 0;
  int64_t DashboardID = 0;
  int64_t ParentVersion = 0;  ///< The one it was saved over, or 0.
  int64_t RestoredFrom = 0;   ///< The one it brought back, or 0.
  int64_t Version = 0;
  Time Created;
  int64_t CreatedBy = 0;
  std::string Message;
  simplejson::Json Data;
};
RECORD(DashboardVersion);

/// A version in a list, without its document.
struct DashboardVersionDTO {
  int64_t ID = 0;
  int64_t DashboardID = 0;
  std::string DashboardUID;  ///< Always empty in lists.
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  Time Created;
  std::optional<std::string> CreatedBy;  ///< The author's login; absent once the account is gone.
  std::string Message;
};
RECORD(DashboardVersionDTO);

/// A whole version, as it is shown.
struct DashboardVersionMeta {
  int64_t ID = 0;
  int64_t DashboardID = 0;
  std::string DashboardUID;
  int64_t ParentVersion = 0;
  int64_t RestoredFrom = 0;
  int64_t Version = 0;
  Time Created;
  std::string Message;
  simplejson::Json Data;
  std::string CreatedBy;  ///< A login.
};
RECORD(DashboardVersionMeta);

struct GetDashboardVersionQuery {
  int64_t DashboardID = 0;
  int64_t OrgID = 0;
  int64_t Version = 0;
};

struct ListDashboardVersionsQuery {
  int64_t DashboardID = 0;
  int64_t OrgID = 0;
  int64_t Limit = 0;  ///< 1,000 unless it is above 0.
  int64_t Start = 0;  ///< How many of the newest to skip.
};

class Cleaner {
 public:
  virtual ~Cleaner() = default;

  /// Deletes versions beyond the newest [dashboards] versions_to_keep of their dashboard, and returns how many. What it
  /// has no time for before the context's deadline, it leaves to the next call. Folders keep 1,000, which are small:
  /// provisioned files go on to find a renamed folder by the titles in them.
  virtual Result<int64_t> DeleteExpired(const Context& ctx) = 0;
};

/// What dashboards have been before. Safe to use from any thread.
class Service : public Cleaner {
 public:
  /// `ErrDashboardVersionNotFound` when there is none, or its dashboard belongs to another organisation. The document's
  /// "id" is the dashboard's, whatever was stored.
  virtual Result<DashboardVersion> Get(const Context& ctx, const GetDashboardVersionQuery& query) = 0;

  /// The newest first. `ErrNoVersionsForDashboardID` instead of an empty list.
  virtual Result<std::vector<DashboardVersionDTO>> List(const Context& ctx,
                                                        const ListDashboardVersionsQuery& query) = 0;
};

}  // namespace lumeris::dashver
