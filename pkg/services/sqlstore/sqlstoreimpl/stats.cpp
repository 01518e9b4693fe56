/*
 * Gathers the usage figures of the system. `Counts` joins many counts into one statement, so each
 * kind of statistics costs a single query, to which `WithRoles` adds the numbers by role from
 * `roleCounts`. `CommonCounts` starts the statement for both `GetSystemStats` and `GetAdminStats`,
 * and each then appends its own columns. The figures by type come from `CountGroups` instead.
 */
#include "pkg/models/stats.h"

#include "base/tasks/clock.h"
#include "pkg/models/permission.h"
#include "pkg/services/sqlstore/sqlstoreimpl/sqlstore.h"

namespace lumeris::sqlstore {
namespace {

constexpr int64_t PanelElement = 1;
constexpr int64_t VariableElement = 2;

/// One statement whose columns are counts. Each fills the field of a record that is named like its alias.
class Counts {
 public:
  explicit Counts(const migrator::Dialect& dialect) : dialect(dialect) {}

  /// The rows of a table that the clauses after its name leave.
  void Rows(std::string_view alias, std::string_view table, std::string_view clauses = "",
            const sql::Values& args = {}) {
    Add(alias, text::Format("SELECT COUNT(*) FROM %s %s", dialect.Quote(table), clauses), args);
  }

  // Puts the count in brackets as a column of its own. The first call gives `SELECT (SELECT
  // COUNT(*) FROM ...) AS users` and the second appends `, (...) AS orgs`. The arguments are
  // appended along with the text, so they stay in the order of the question marks.
  void Add(std::string_view alias, std::string_view count, const sql::Values& args = {}) {
    select.Append({text::Format("%s(%s) AS %s", select.Text.empty() ? "SELECT " : ", ", count, alias), args});
  }

  template <class Stats>
  Result<Stats> Read(DBSession& session) const {
    Stats stats;
    // The outer SELECT has no FROM, so there is one row to read, even if all the tables are empty.
    TRY(session.SQL(select.Text, select.Args).Get(stats));
    return stats;
  }

 private:
  const migrator::Dialect& dialect;
  brelko::builder::Fragment select;
};

// Keeps only the year and month of the local date, so the 3rd and the 28th of March give the same
// moment. The zone is the server's, and the turn of the month follows it, not UTC.
Time StartOfMonth(const Time& now) {
  const Civil today = now.Local().ToCivil();
  return Time::FromCivil({.Year = today.Year, .Month = today.Month}, Zone::Local());
}

/// What both kinds of statistics count.
Counts CommonCounts(const migrator::Dialect& dialect, const Time& now) {
  // The arguments must come in this order: the flag first, then the time. Someone seen exactly at
  // the limit is not counted.
  constexpr std::string_view SeenSince = "WHERE is_service_account = ? AND last_seen_at > ?";
  Counts counts(dialect);
  counts.Rows("users", "user", "WHERE is_service_account = ?", {false});
  counts.Rows("active_users", "user", SeenSince, {false, now - ActiveWindow});
  counts.Rows("daily_active_users", "user", SeenSince, {false, now - DailyActiveWindow});
  // Counts from the start of the calendar month, not over a window that moves along, so the figure
  // starts anew each month.
  counts.Rows("monthly_active_users", "user", SeenSince, {false, StartOfMonth(now)});
  counts.Rows("orgs", "org");
  counts.Rows("datasources", "data_source");
  counts.Rows("stars", "star");
  counts.Rows("playlists", "playlist");
  counts.Rows("alerts", "alert");
  counts.Rows("dashboards", "dashboard", "WHERE is_folder = ?", {false});
  counts.Rows("snapshots", "dashboard_snapshot");
  return counts;
}

void CountPermissions(Counts& counts) {
  using enum models::PermissionType;
  // Begins with the alias because it directly follows the table's name: `FROM dashboard_acl AS acl
  // INNER JOIN ...`. The inner join leaves out entries whose `dashboard_id` matches no dashboard.
  const std::string onKind = "AS acl INNER JOIN dashboard AS d ON d.id = acl.dashboard_id WHERE d.is_folder = ?";
  // Adds a second question mark, so the arguments are the folder flag and then the permission.
  const std::string forViewers = onKind + " AND acl.role = 'Viewer' AND acl.permission = ?";
  counts.Rows("dashboard_permissions", "dashboard_acl", onKind, {false});
  counts.Rows("folder_permissions", "dashboard_acl", onKind, {true});
  counts.Rows("dashboards_viewers_can_edit", "dashboard_acl", forViewers, {false, Edit});
  counts.Rows("dashboards_viewers_can_admin", "dashboard_acl", forViewers, {false, Admin});
  counts.Rows("folders_viewers_can_edit", "dashboard_acl", forViewers, {true, Edit});
  counts.Rows("folders_viewers_can_admin", "dashboard_acl", forViewers, {true, Admin});
}

// Works for both kinds of statistics because they name these fields alike. The nine figures are
// copied over whatever the record held.
template <class Stats>
Stats WithRoles(Stats stats, const RoleCounts& roles) {
  stats.Admins = roles.Total.Admins;
  stats.Editors = roles.Total.Editors;
  stats.Viewers = roles.Total.Viewers;
  stats.ActiveAdmins = roles.Active.Admins;
  stats.ActiveEditors = roles.Active.Editors;
  stats.ActiveViewers = roles.Active.Viewers;
  stats.DailyActiveAdmins = roles.DailyActive.Admins;
  stats.DailyActiveEditors = roles.DailyActive.Editors;
  stats.DailyActiveViewers = roles.DailyActive.Viewers;
  return stats;
}

// The keys go into the text unquoted, both as columns and as grouping, so they must be fixed
// column names. With `type, access`, three sources of one type, two with one access and one with
// another, give two rows with 2 and 1; with `type` alone, one row with 3. An empty table gives an
// empty list, not a zero.
template <class Group>
Result<std::vector<Group>> CountGroups(db::DB& database, const Context& ctx, std::string_view table,
                                       std::string_view keys) {
  const std::string select =
      text::Format("SELECT COUNT(*) AS count, %s FROM %s GROUP BY %s", keys, database.GetDialect().Quote(table), keys);
  return database.FromSession(ctx, [&](DBSession& session) { return session.SQL(select).Find<Group>(); });
}

}  // namespace

Result<models::SystemStats> SQLStore::GetSystemStats(const Context& ctx) {
  Counts counts = CommonCounts(*dialect, clock.Now());
  CountPermissions(counts);
  counts.Rows("folders", "dashboard", "WHERE is_folder = ?", {true});
  counts.Rows("provisioned_dashboards", "dashboard_provisioning");
  counts.Rows("dashboard_versions", "dashboard_version");
  counts.Rows("annotations", "annotation");
  counts.Rows("teams", "team");
  counts.Rows("auth_tokens", "user_auth_token");
  counts.Rows("alert_rules", "alert_rule");
  // Keys that belong to a service account are left out.
  counts.Rows("api_keys", "api_key", "WHERE service_account_id IS NULL");
  counts.Rows("library_panels", "library_element", "WHERE kind = ?", {PanelElement});
  counts.Rows("library_variables", "library_element", "WHERE kind = ?", {VariableElement});
  counts.Rows("data_keys", "data_keys");
  counts.Rows("active_data_keys", "data_keys", "WHERE active = ?", {true});
  counts.Rows("public_dashboards", "dashboard_public", "WHERE is_enabled = ?", {true});

  const auto stats =
      TRY(FromSession(ctx, [&](DBSession& session) { return counts.Read<models::SystemStats>(session); }));
  // The role figures are not part of the statement above, so they need not add up with its
  // `users`.
  return WithRoles(stats, roleCounts.Get(ctx));
}

Result<models::AdminStats> SQLStore::GetAdminStats(const Context& ctx) {
  // Taken once, so the windows for users and for sessions end at the same moment.
  const Time now = clock.Now();
  Counts counts = CommonCounts(*dialect, now);
  // A tag on five dashboards counts once. `Rows` counts rows, so this statement is written out.
  counts.Add("tags", "SELECT COUNT(DISTINCT term) FROM dashboard_tag");
  // `rotated_at` is compared with Unix seconds, whereas `last_seen_at` takes the time itself.
  counts.Rows("active_sessions", "user_auth_token", "WHERE rotated_at > ?", {(now - ActiveWindow).Unix()});
  counts.Rows("daily_active_sessions", "user_auth_token", "WHERE rotated_at > ?", {(now - DailyActiveWindow).Unix()});

  const auto stats =
      TRY(FromSession(ctx, [&](DBSession& session) { return counts.Read<models::AdminStats>(session); }));
  return WithRoles(stats, roleCounts.Get(ctx));
}

Result<std::vector<models::NotifierUsageStats>> SQLStore::GetAlertNotifiersUsageStats(const Context& ctx) {
  return CountGroups<models::NotifierUsageStats>(*this, ctx, "alert_notification", "type");
}

Result<std::vector<models::DataSourceStats>> SQLStore::GetDataSourceStats(const Context& ctx) {
  return CountGroups<models::DataSourceStats>(*this, ctx, "data_source", "type");
}

Result<std::vector<models::DataSourceAccessStats>> SQLStore::GetDataSourceAccessStats(const Context& ctx) {
  return CountGroups<models::DataSourceAccessStats>(*this, ctx, "data_source", "type, access");
}

// Counts every row of the table, service accounts included, so the result can exceed the `users`
// of the other statistics.
Result<models::SystemUserCountStats> SQLStore::GetSystemUserCountStats(const Context& ctx) {
  const int64_t count = TRY(FromSession(ctx, [](DBSession& session) { return session.Table("user").Count(); }));
  return models::SystemUserCountStats{count};
}

}  // namespace lumeris::sqlstore
