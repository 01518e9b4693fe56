/*
 * Lists the fields of the server's counts for the records library. Only the figures for the
 * administrator's page are given JSON names. The lists are written by hand and follow the order of
 * the members in the header. `SystemUserCountStats` and `UserStats` have no list, as the header
 * does not declare them as records.
 */
#include "pkg/models/stats.h"

namespace lumeris::models {

// `APIKeys` is the one count with its column name written out, so a query has to call that column
// `api_keys`.
DESCRIBE(SystemStats, FIELD(Dashboards), FIELD(Datasources), FIELD(Users), FIELD(ActiveUsers), FIELD(DailyActiveUsers),
         FIELD(MonthlyActiveUsers), FIELD(Orgs), FIELD(Playlists), FIELD(Alerts), FIELD(Stars), FIELD(Snapshots),
         FIELD(Teams), FIELD(DashboardPermissions), FIELD(FolderPermissions), FIELD(Folders),
         FIELD(ProvisionedDashboards), FIELD(AuthTokens), FIELD(APIKeys, .orm = "api_keys"), FIELD(DashboardVersions),
         FIELD(Annotations), FIELD(AlertRules), FIELD(LibraryPanels), FIELD(LibraryVariables),
         FIELD(DashboardsViewersCanEdit), FIELD(DashboardsViewersCanAdmin), FIELD(FoldersViewersCanEdit),
         FIELD(FoldersViewersCanAdmin), FIELD(Admins), FIELD(Editors), FIELD(Viewers), FIELD(ActiveAdmins),
         FIELD(ActiveEditors), FIELD(ActiveViewers), FIELD(ActiveSessions), FIELD(DailyActiveAdmins),
         FIELD(DailyActiveEditors), FIELD(DailyActiveViewers), FIELD(DailyActiveSessions), FIELD(DataKeys),
         FIELD(ActiveDataKeys), FIELD(PublicDashboards));

// The JSON names are spelled out in lower camel case, such as `dailyActiveUsers` for
// `DailyActiveUsers`. Renaming a member therefore leaves the answer as it is, while changing a
// name here changes it for whoever reads the page's figures.
DESCRIBE(AdminStats, FIELD(Orgs, .json = "orgs"), FIELD(Dashboards, .json = "dashboards"),
         FIELD(Snapshots, .json = "snapshots"), FIELD(Tags, .json = "tags"), FIELD(Datasources, .json = "datasources"),
         FIELD(Playlists, .json = "playlists"), FIELD(Stars, .json = "stars"), FIELD(Alerts, .json = "alerts"),
         FIELD(Users, .json = "users"), FIELD(Admins, .json = "admins"), FIELD(Editors, .json = "editors"),
         FIELD(Viewers, .json = "viewers"), FIELD(ActiveUsers, .json = "activeUsers"),
         FIELD(ActiveAdmins, .json = "activeAdmins"), FIELD(ActiveEditors, .json = "activeEditors"),
         FIELD(ActiveViewers, .json = "activeViewers"), FIELD(ActiveSessions, .json = "activeSessions"),
         FIELD(DailyActiveUsers, .json = "dailyActiveUsers"), FIELD(DailyActiveAdmins, .json = "dailyActiveAdmins"),
         FIELD(DailyActiveEditors, .json = "dailyActiveEditors"),
         FIELD(DailyActiveViewers, .json = "dailyActiveViewers"),
         FIELD(DailyActiveSessions, .json = "dailyActiveSessions"),
         FIELD(MonthlyActiveUsers, .json = "monthlyActiveUsers"));

DESCRIBE(NotifierUsageStats, FIELD(Type), FIELD(Count));

DESCRIBE(DataSourceStats, FIELD(Count), FIELD(Type));

// Tells the counts of a type apart by access, so one type can take several rows, where
// `DataSourceStats` has only the type to go by.
DESCRIBE(DataSourceAccessStats, FIELD(Type), FIELD(Access), FIELD(Count));

}  // namespace lumeris::models
