/*
 * Dumps database tables as data frames, one file for each table. The two exporters describe their
 * tables in a list of ExportedTable, and ReadTable turns each description into a query limited to
 * the helper's organisation, then drops the unwanted columns. All frames of an exporter go into a
 * single request, added after the last table is read, so an error in one table means that none of
 * them is handed over.
 */
#include <algorithm>

#include "base/sql/db.h"
#include "pkg/services/export/exportimpl/exporters.h"
#include "pkg/services/sqlstore/db/db.h"
#include "plugin-sdk/data/sqlutil/sqlutil.h"

namespace lumeris::exporting {
namespace {

/// A table that is exported as it is.
struct ExportedTable {
  // Unquoted, because it also serves for the lookup of the table and for the file's name.
  // ReadTable quotes it for the query.
  std::string Name;
  std::string Columns = "*";
  std::string Source;  ///< What it is read from; empty for the table alone.
  // The column that is compared with the organisation's id. With a join it names its table, as in
  // "org_user.org_id", since several tables may have such a column.
  std::string OrgID = "org_id";
  std::vector<std::string_view> Removed;  ///< Secrets, and what means nothing outside this database.
};

/// Nothing when the table doesn't exist.
Result<data::FramePtr> ReadTable(CommitHelper& helper, const Content& content, const ExportedTable& table) {
  if (!TRY(HasTable(helper, content, table.Name))) {
    return data::FramePtr();
  }
  db::DBSession session = content.DB.NewSession(helper.Ctx());
  const std::string quoted = content.DB.GetDialect().Quote(table.Name);
  // These parts go into the statement as plain text, so they must be fixed in the code and already
  // quoted where the dialect needs it. Only the id varies, and it is formatted as a number.
  sql::Rows rows = TRY(session.DB().Query(
      helper.Ctx(), text::Format("SELECT %s FROM %s WHERE %s = %d", table.Columns,
                                 table.Source.empty() ? quoted : table.Source, table.OrgID, helper.OrgID())));
  const sqlutil::Converter byValues[] = {{.Dynamic = true}};
  data::FramePtr frame = TRY(sqlutil::FrameFromRows(rows, -1, byValues));
  frame->Name = table.Name;
  // Done after the query, since "*" fetches all columns. Matching is by exact name: with "id" and
  // "org_id" removed, a frame of id, org_id and name keeps only name. A column added to the schema
  // is exported unless it is listed in Removed, so a new secret must be added there.
  std::erase_if(frame->Fields, [&](const data::FieldPtr& field) {
    return std::ranges::find(table.Removed, field->Name) != table.Removed.end();
  });
  return frame;
}

}  // namespace

Result<> DumpAuthTables(CommitHelper& helper, const Content& content, const ExportConfig&) {
  const auto quote = [&](std::string_view name) { return content.DB.GetDialect().Quote(name); };
  // Both names are reserved words in some databases, so they are quoted wherever they appear in
  // the joins below.
  const std::string user = quote("user");
  const std::string role = quote("role");
  // Users, permissions and login tokens are tied to an organisation through a join, with org_user
  // or the role table. A user who belongs to two organisations therefore appears in the dump of
  // both, each time with the role held there.
  const std::vector<ExportedTable> tables = {
      {.Name = "user",
       .Columns = text::Format("%s.*, org_user.role", user),
       .Source = text::Format("%s INNER JOIN org_user ON %s.id = org_user.user_id", user, user),
       .OrgID = "org_user.org_id",
       .Removed = {"id", "version", "password", "salt", "rands", "org_id"}},
      {.Name = "user_role", .Removed = {"id", "org_id"}},
      {.Name = "builtin_role", .Removed = {"id", "org_id"}},
      {.Name = "api_key", .Removed = {"id", "org_id", "key"}},
      {.Name = "permission",
       .Columns = "permission.*",
       .Source = text::Format("permission INNER JOIN %s ON permission.role_id = %s.id", role, role),
       .OrgID = role + ".org_id",
       .Removed = {"id", "org_id"}},
      {.Name = "user_auth_token",
       .Columns = "user_auth_token.*",
       .Source = "user_auth_token INNER JOIN org_user ON user_auth_token.user_id = org_user.user_id",
       .OrgID = "org_user.org_id",
       .Removed = {"id", "org_id", "auth_token", "prev_auth_token"}},
      {.Name = "team", .Removed = {"id", "org_id"}},
      {.Name = "team_group", .Removed = {"id", "org_id"}},
      {.Name = "team_role", .Removed = {"id", "org_id"}},
      {.Name = "team_member", .Removed = {"id", "org_id"}},
      {.Name = "temp_user", .Removed = {"id", "org_id", "code"}},
      {.Name = "role", .Removed = {"id", "org_id"}},
  };
  CommitRequest request{.Comment = "auth tables dump"};
  for (const ExportedTable& table : tables) {
    data::FramePtr frame = TRY(ReadTable(helper, content, table));
    // The frame is null when the table doesn't exist. Tables without rows for this organisation
    // get no file either.
    if (frame && frame->Rows() > 0) {
      request.Body.push_back({.Fpath = helper.PathOf("auth/sql.dump/" + table.Name + ".json"), .Frame = frame});
    }
  }
  return helper.Add(request);
}

Result<> ExportUsage(CommitHelper& helper, const Content& content, const ExportConfig&) {
  // The joins replace internal ids with the uid of the data source or dashboard, and also supply
  // the organisation. Columns are listed one by one, so there is nothing to remove.
  const ExportedTable tables[] = {
      {.Name = "data_source_usage_by_day",
       .Columns = "day, uid, queries, errors, load_duration_ms",
       .Source = "data_source_usage_by_day INNER JOIN data_source "
                 "ON data_source.id = data_source_usage_by_day.data_source_id",
       .OrgID = "data_source.org_id"},
      {.Name = "dashboard_usage_by_day",
       .Columns = "uid, day, views, queries, errors, load_duration",
       .Source = "dashboard_usage_by_day INNER JOIN dashboard ON dashboard_usage_by_day.dashboard_id = dashboard.id",
       .OrgID = "dashboard.org_id"},
      {.Name = "dashboard_usage_sums",
       .Columns = "uid, views_last_1_days, views_last_7_days, views_last_30_days, views_total, queries_last_1_days, "
                  "queries_last_7_days, queries_last_30_days, queries_total, errors_last_1_days, errors_last_7_days, "
                  "errors_last_30_days, errors_total",
       .Source = "dashboard_usage_sums INNER JOIN dashboard ON dashboard_usage_sums.dashboard_id = dashboard.id",
       .OrgID = "dashboard.org_id"},
  };
  CommitRequest request{.Comment = "usage stats"};
  for (const ExportedTable& table : tables) {
    // Only a missing table is skipped here. One without rows still gets its file, unlike in
    // DumpAuthTables.
    if (data::FramePtr frame = TRY(ReadTable(helper, content, table))) {
      request.Body.push_back({.Fpath = helper.PathOf("usage/" + table.Name + ".json"), .Frame = std::move(frame)});
    }
  }
  return helper.Add(request);
}

}  // namespace lumeris::exporting
