/*
 * Defines the fixed tree of things that can be exported, with the function that does the work for
 * each, and small helpers for those functions. The keys are what a request excludes and what the
 * counts are listed under. The order of the tree is also the order of the commits, so moving an
 * entry changes the exported history.
 */
#include "pkg/services/export/exportimpl/exporters.h"

#include "pkg/services/sqlstore/db/db.h"

namespace lumeris::exporting {

DESCRIBE_OPAQUE(Exporter);

const std::vector<Exporter>& AllExporters() {
  // Built once, on the first call, and shared by all callers afterwards. A group may have no
  // function of its own: "system" holds a null one and works through its parts alone, so test the
  // function before calling it.
  static const std::vector<Exporter> all{
      {"auth", "Authentication", "Saves raw SQL tables", DumpAuthTables, {}},
      {"dash",
       "Dashboards",
       "Save dashboard JSON",
       ExportDashboards,
       {{"dash_thumbs",
         "Dashboard thumbnails",
         "Save current dashboard preview images",
         ExportDashboardThumbnails,
         {}}}},
      {"alerts", "Alerts", "Archive alert rules and configuration", ExportAlerts, {}},
      {"ds", "Data sources", "Data source configurations", ExportDataSources, {}},
      {"system",
       "System",
       "Save service settings",
       nullptr,
       {{"system_preferences", "Preferences", "User and team preferences", ExportSystemPreferences, {}},
        {"system_stars", "Stars", "User stars", ExportSystemStars, {}},
        {"system_playlists", "Playlists", "Playlists", ExportSystemPlaylists, {}},
        {"system_kv_store", "Key Value store", "Internal KV store", ExportKVStore, {}},
        {"system_short_url", "Short URLs", "saved links", ExportSystemShortURL, {}},
        {"system_live", "Lumeris live", "archived messages", ExportLive, {}}}},
      {"files", "Files", "Export internal file system", ExportFiles, {}},
      {"anno", "Annotations", "Write an DataFrame for all annotations on a dashboard", ExportAnnotations, {}},
      {"plugins", "Plugins", "Save settings for all configured plugins", ExportPlugins, {}},
      {"usage", "Usage", "archive current usage stats", ExportUsage, {}},
  };
  return all;
}

// Nested entries are written through the same method. Leaves have no "exporters" key at all. An
// error in a nested entry returns early and leaves the object open.
Result<> Exporter::WriteJSON(json::Writer& writer) const {
  writer.BeginObject().Key("key").String(Key).Key("name").String(Name).Key("description").String(Description);
  if (!Exporters.empty()) {
    TRY(json::Write(writer.Key("exporters"), Exporters));
  }
  writer.EndObject();
  return {};
}

Result<bool> HasTable(const CommitHelper& helper, const Content& content, std::string_view name) {
  // Asks in a session of its own; a failed query comes back as an error, not as false.
  return content.DB.FromSession(helper.Ctx(), [&](db::DBSession& session) { return session.IsTableExist(name); });
}

std::string PrettyJSON(json::Source record) {
  // A record that cannot be marshalled gives an empty string, so the caller does not learn of the
  // error.
  return json::Marshal(record, {.Indent = true}).Or("");
}

}  // namespace lumeris::exporting
