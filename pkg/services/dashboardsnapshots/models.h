#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"
#include "base/time/time.h"
#include "pkg/components/simplejson/simplejson.h"
#include "pkg/util/errutil/errutil.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::dashboardsnapshots {

inline constexpr auto ErrSnapshotNotFound = errutil::NewBase(errutil::StatusNotFound, "dashboardsnapshots.not-found",
                                                             errutil::WithPublicMessage("Snapshot not found"));

/// A row of the table "dashboard_snapshot": a copy of a dashboard with the data that it showed.
struct DashboardSnapshot {
  int64_t Id = 0;
  std::string Name;
  std::string Key;        ///< Who has it may read the snapshot.
  std::string DeleteKey;  ///< Who has it may delete the snapshot.
  int64_t OrgId = 0;
  int64_t UserId = 0;
  /// The copy lies on another server, and this is only a pointer to it.
  bool External = false;
  std::string ExternalUrl;
  std::string ExternalDeleteUrl;
  Time Expires;
  Time Created;
  Time Updated;
  /// The service returns the copy here. The column has it only in rows from before there was encryption.
  simplejson::Json Dashboard;
  Bytes DashboardEncrypted;
};
RECORD(DashboardSnapshot);

/// A snapshot in a list, which tells neither its delete key nor its content.
struct DashboardSnapshotDTO {
  int64_t Id = 0;
  std::string Name;
  std::string Key;
  int64_t OrgId = 0;
  int64_t UserId = 0;
  bool External = false;
  std::string ExternalUrl;
  Time Expires;
  Time Created;
  Time Updated;
};
RECORD(DashboardSnapshotDTO);

struct CreateDashboardSnapshotCommand {
  simplejson::Json Dashboard;
  std::string Name;
  int64_t Expires = 0;  ///< In how many seconds. If that isn't positive or goes beyond the calendar, in 50 years.
  bool External = false;
  std::string ExternalUrl;
  std::string ExternalDeleteUrl;
  std::string Key;
  std::string DeleteKey;
  int64_t OrgId = 0;
  int64_t UserId = 0;
};
RECORD(CreateDashboardSnapshotCommand);

/// An empty key doesn't filter.
struct GetDashboardSnapshotQuery {
  std::string Key;
  std::string DeleteKey;
};

struct GetDashboardSnapshotsQuery {
  std::string Name;                                  ///< A pattern of LIKE; empty for all.
  int64_t Limit = 0;                                 ///< None unless it is positive.
  const user::SignedInUser* SignedInUser = nullptr;  ///< Never null; outlives the call.
};

}  // namespace lumeris::dashboardsnapshots
