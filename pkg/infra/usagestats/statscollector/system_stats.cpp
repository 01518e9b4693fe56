// The figures on what the instance holds, who uses it, and how it is set up.

#include "base/text/strings.h"
#include "pkg/infra/usagestats/statscollector/service.h"
#include "pkg/login/social/social.h"
#include "pkg/models/stats.h"
#include "pkg/plugins/store.h"
#include "pkg/services/featuremgmt/catalogue.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/setting/cfg.h"

namespace lumeris::statscollector {
namespace {

using usagestats::Figures;

// None of these names recurs in the groups that follow. That matters because CollectSystemStats
// joins the groups with merge, which keeps the entry already there and drops a second one of the
// same name.
Figures ContentFigures(const models::SystemStats& stats) {
  return {
      {"stats.dashboards.count", stats.Dashboards},
      {"stats.folders.count", stats.Folders},
      {"stats.dashboard_versions.count", stats.DashboardVersions},
      {"stats.provisioned_dashboards.count", stats.ProvisionedDashboards},
      {"stats.snapshots.count", stats.Snapshots},
      {"stats.public_dashboards.count", stats.PublicDashboards},
      {"stats.playlist.count", stats.Playlists},
      {"stats.stars.count", stats.Stars},
      {"stats.annotations.count", stats.Annotations},
      {"stats.alerts.count", stats.Alerts},
      {"stats.alert_rules.count", stats.AlertRules},
      {"stats.library_panels.count", stats.LibraryPanels},
      {"stats.library_variables.count", stats.LibraryVariables},
      {"stats.datasources.count", stats.Datasources},
      {"stats.dashboard_permissions.count", stats.DashboardPermissions},
      {"stats.folder_permissions.count", stats.FolderPermissions},
      {"stats.dashboards_viewers_can_edit.count", stats.DashboardsViewersCanEdit},
      {"stats.dashboards_viewers_can_admin.count", stats.DashboardsViewersCanAdmin},
      {"stats.folders_viewers_can_edit.count", stats.FoldersViewersCanEdit},
      {"stats.folders_viewers_can_admin.count", stats.FoldersViewersCanAdmin},
      {"stats.api_keys.count", stats.APIKeys},
      {"stats.data_keys.count", stats.DataKeys},
      {"stats.active_data_keys.count", stats.ActiveDataKeys},
  };
}

// The average needs a guard against division by zero: without users the plain number of tokens
// stands in for it. So 4 tokens and 2 users give 2, and 4 tokens and 0 users give 4.
Figures UserFigures(const models::SystemStats& stats) {
  return {
      {"stats.users.count", stats.Users},
      {"stats.admins.count", stats.Admins},
      {"stats.editors.count", stats.Editors},
      {"stats.viewers.count", stats.Viewers},
      {"stats.orgs.count", stats.Orgs},
      {"stats.teams.count", stats.Teams},
      {"stats.active_users.count", stats.ActiveUsers},
      {"stats.active_admins.count", stats.ActiveAdmins},
      {"stats.active_editors.count", stats.ActiveEditors},
      {"stats.active_viewers.count", stats.ActiveViewers},
      {"stats.active_sessions.count", stats.ActiveSessions},
      {"stats.daily_active_users.count", stats.DailyActiveUsers},
      {"stats.daily_active_admins.count", stats.DailyActiveAdmins},
      {"stats.daily_active_editors.count", stats.DailyActiveEditors},
      {"stats.daily_active_viewers.count", stats.DailyActiveViewers},
      {"stats.daily_active_sessions.count", stats.DailyActiveSessions},
      {"stats.monthly_active_users.count", stats.MonthlyActiveUsers},
      {"stats.total_auth_token.count", stats.AuthTokens},
      {"stats.avg_auth_token_per_user.count", stats.Users != 0 ? stats.AuthTokens / stats.Users : stats.AuthTokens},
  };
}

Figures PluginFigures(const Context& ctx, const plugins::Store& store) {
  // Each call asks the store again for the plug-ins of one type, so the three figures come from
  // three separate lookups.
  const auto count = [&](const plugins::Type& type) { return std::ssize(store.Plugins(ctx, {type})); };
  return {
      {"stats.plugins.apps.count", count(plugins::TypeApp)},
      {"stats.plugins.panels.count", count(plugins::TypePanel)},
      {"stats.plugins.datasources.count", count(plugins::TypeDataSource)},
  };
}

// Kinds that are switched off are reported as 0 instead of being left out, so a reader can tell
// "off" from "not known here".
Figures SignInFigures(const setting::Cfg& cfg, const social::Service& social) {
  std::map<std::string, bool> kinds{
      {"anonymous", cfg.AnonymousEnabled},
      {"basic_auth", cfg.BasicAuthEnabled},
      {"ldap", cfg.LDAPEnabled},
      {"auth_proxy", cfg.AuthProxyEnabled},
  };
  // The prefix keeps providers apart from the four built-in kinds: one called "ldap" becomes
  // "oauth_ldap" and can't overwrite the setting for LDAP.
  for (const auto& [provider, enabled] : social.GetOAuthProviders()) {
    kinds["oauth_" + provider] = enabled;
  }

  Figures figures;
  for (const auto& [kind, enabled] : kinds) {
    // The kind becomes part of the name, so "ldap" switched off yields
    // "stats.auth_enabled.ldap.count" with 0.
    figures[text::Concat("stats.auth_enabled.", kind, ".count")] = enabled ? 1 : 0;
  }
  return figures;
}

/// How many of the users who are signed in hold at most so many tokens.
struct ConcurrentUsersStats {
  // The buckets are cumulative, not separate ranges. A user with 5 tokens is counted in LE6, LE9,
  // LE12, LE15 and LEInf, but not in LE3, so adding the buckets up would count people several
  // times.
  int32_t BucketLE3 = 0;
  int32_t BucketLE6 = 0;
  int32_t BucketLE9 = 0;
  int32_t BucketLE12 = 0;
  int32_t BucketLE15 = 0;
  int32_t BucketLEInf = 0;
};

// These column names must match the aliases in ConcurrentUsersQuery; whoever renames one has to
// rename the other.
DESCRIBE(ConcurrentUsersStats, FIELD(BucketLE3, .orm = "'bucket_le_3'"), FIELD(BucketLE6, .orm = "'bucket_le_6'"),
         FIELD(BucketLE9, .orm = "'bucket_le_9'"), FIELD(BucketLE12, .orm = "'bucket_le_12'"),
         FIELD(BucketLE15, .orm = "'bucket_le_15'"), FIELD(BucketLEInf, .orm = "'bucket_le_inf'"));

// The inner query yields one row per user with a token, so users without any appear in no bucket,
// not even the last. A CASE without ELSE gives NULL, which COUNT skips. With no tokens at all the
// outer query still returns one row, full of zeros.
constexpr std::string_view ConcurrentUsersQuery = R"(
    SELECT
      COUNT(CASE WHEN tokens <= 3 THEN 1 END) AS bucket_le_3,
      COUNT(CASE WHEN tokens <= 6 THEN 1 END) AS bucket_le_6,
      COUNT(CASE WHEN tokens <= 9 THEN 1 END) AS bucket_le_9,
      COUNT(CASE WHEN tokens <= 12 THEN 1 END) AS bucket_le_12,
      COUNT(CASE WHEN tokens <= 15 THEN 1 END) AS bucket_le_15,
      COUNT(*) AS bucket_le_inf
    FROM (SELECT COUNT(*) AS tokens FROM user_auth_token GROUP BY user_id) per_user)";

Result<Figures> ReadConcurrentUsers(const Context& ctx, db::DB& db) {
  ConcurrentUsersStats stats;
  // The session fills `stats` through the captured reference, so its fields mean something only
  // once WithDbSession has succeeded.
  const auto read = [&](db::DBSession& session) { return session.SQL(ConcurrentUsersQuery).Get(stats).Status(); };
  TRY_OR(db.WithDbSession(ctx, read), errors::Format("failed to get concurrent users stats from database: %w", error));
  return Figures{
      {"stats.auth_token_per_user_le_3", stats.BucketLE3},   {"stats.auth_token_per_user_le_6", stats.BucketLE6},
      {"stats.auth_token_per_user_le_9", stats.BucketLE9},   {"stats.auth_token_per_user_le_12", stats.BucketLE12},
      {"stats.auth_token_per_user_le_15", stats.BucketLE15}, {"stats.auth_token_per_user_le_inf", stats.BucketLEInf},
  };
}

}  // namespace

// Only the database query can end this early, and then no partial figures are returned. The other
// groups are gathered afterwards from plug-ins, settings, the clock and feature switches.
Result<Figures> Service::CollectSystemStats(const Context& ctx) {
  const auto stats = TRY_OR(uses.SQLStore.GetSystemStats(ctx), Logged("Failed to get system stats", error));

  Figures figures = ContentFigures(stats);
  figures.merge(UserFigures(stats));
  figures.merge(PluginFigures(ctx, uses.Plugins));
  figures.merge(SignInFigures(uses.Cfg, uses.Social));
  // The setting's value goes into the name and the figure is a constant 1. With Packaging set to
  // "deb" the entry is "stats.packaging.deb.count", so reports from several instances could be
  // added up by name.
  figures[text::Concat("stats.packaging.", uses.Cfg.Packaging, ".count")] = 1;
  figures[text::Concat("stats.distributor.", uses.Cfg.ReportingDistributor, ".count")] = 1;
  // Dividing by one second turns the duration into a plain number of seconds.
  figures["stats.uptime"] = uses.Clock.Since(startTime) / std::chrono::seconds(1);
  // Assigned, not merged, and last of all: a feature figure replaces an earlier one of the same
  // name.
  for (const auto& [name, value] : uses.Features.GetUsageStats()) {
    figures[name] = value;
  }
  return figures;
}

Result<Figures> Service::CollectConcurrentUsers(const Context& ctx) {
  // The query is handed over as a function instead of being run here, so the cache decides when
  // the token table is counted.
  const auto read = [&] { return ReadConcurrentUsers(ctx, uses.SQLStore); };
  return TRY_OR(concurrentUserStatsCache.Get(ctx, read), Logged("Failed to get concurrent users stats", error));
}

// Without any notifiers the result is an empty map, not an error.
Result<Figures> Service::CollectAlertNotifierStats(const Context& ctx) {
  const auto rows =
      TRY_OR(uses.SQLStore.GetAlertNotifiersUsageStats(ctx), Logged("Failed to get alert notification stats", error));
  Figures figures;
  for (const models::NotifierUsageStats& row : rows) {
    // Rows are expected to differ in Type; for two of the same type the later count would replace
    // the earlier, not add to it.
    figures[text::Concat("stats.alert_notifiers.", row.Type, ".count")] = row.Count;
  }
  return figures;
}

}  // namespace lumeris::statscollector
