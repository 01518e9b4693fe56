#pragma once

#include <cstdint>
#include <string>

#include "base/records/records.h"

/// Counts over the whole server. "Active" is seen within 30 days, "daily active" within 24 hours, and "monthly active"
/// since the calendar month began. Each member of an organisation counts once, with the highest role held anywhere.
namespace lumeris::models {

/// For the usage report and the metrics. The store leaves the two session counts at 0.
struct SystemStats {
  int64_t Dashboards = 0;
  int64_t Datasources = 0;
  int64_t Users = 0;
  int64_t ActiveUsers = 0;
  int64_t DailyActiveUsers = 0;
  int64_t MonthlyActiveUsers = 0;
  int64_t Orgs = 0;
  int64_t Playlists = 0;
  int64_t Alerts = 0;
  int64_t Stars = 0;
  int64_t Snapshots = 0;
  int64_t Teams = 0;
  int64_t DashboardPermissions = 0;
  int64_t FolderPermissions = 0;
  int64_t Folders = 0;
  int64_t ProvisionedDashboards = 0;
  int64_t AuthTokens = 0;
  int64_t APIKeys = 0;
  int64_t DashboardVersions = 0;
  int64_t Annotations = 0;
  int64_t AlertRules = 0;
  int64_t LibraryPanels = 0;
  int64_t LibraryVariables = 0;
  int64_t DashboardsViewersCanEdit = 0;
  int64_t DashboardsViewersCanAdmin = 0;
  int64_t FoldersViewersCanEdit = 0;
  int64_t FoldersViewersCanAdmin = 0;
  int64_t Admins = 0;
  int64_t Editors = 0;
  int64_t Viewers = 0;
  int64_t ActiveAdmins = 0;
  int64_t ActiveEditors = 0;
  int64_t ActiveViewers = 0;
  int64_t ActiveSessions = 0;
  int64_t DailyActiveAdmins = 0;
  int64_t DailyActiveEditors = 0;
  int64_t DailyActiveViewers = 0;
  int64_t DailyActiveSessions = 0;
  int64_t DataKeys = 0;
  int64_t ActiveDataKeys = 0;
  int64_t PublicDashboards = 0;
};
RECORD(SystemStats);

/// For the server administrator's statistics page.
struct AdminStats {
  int64_t Orgs = 0;
  int64_t Dashboards = 0;
  int64_t Snapshots = 0;
  int64_t Tags = 0;
  int64_t Datasources = 0;
  int64_t Playlists = 0;
  int64_t Stars = 0;
  int64_t Alerts = 0;
  int64_t Users = 0;
  int64_t Admins = 0;
  int64_t Editors = 0;
  int64_t Viewers = 0;
  int64_t ActiveUsers = 0;
  int64_t ActiveAdmins = 0;
  int64_t ActiveEditors = 0;
  int64_t ActiveViewers = 0;
  int64_t ActiveSessions = 0;
  int64_t DailyActiveUsers = 0;
  int64_t DailyActiveAdmins = 0;
  int64_t DailyActiveEditors = 0;
  int64_t DailyActiveViewers = 0;
  int64_t DailyActiveSessions = 0;
  int64_t MonthlyActiveUsers = 0;
};
RECORD(AdminStats);

struct NotifierUsageStats {
  std::string Type;
  int64_t Count = 0;
};
RECORD(NotifierUsageStats);

struct DataSourceStats {
  int64_t Count = 0;
  std::string Type;
};
RECORD(DataSourceStats);

struct DataSourceAccessStats {
  std::string Type;
  std::string Access;
  int64_t Count = 0;
};
RECORD(DataSourceAccessStats);

struct SystemUserCountStats {
  int64_t Count = 0;
};

struct UserStats {
  int64_t Users = 0;
  int64_t Admins = 0;
  int64_t Editors = 0;
  int64_t Viewers = 0;
};

}  // namespace lumeris::models
