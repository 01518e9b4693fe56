#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "pkg/services/export/exportimpl/commit_helper.h"

// clang-format off
namespace lumeris {
namespace datasources { class DataSourceService; }
namespace playlist { class Service; }
}  // namespace lumeris
// clang-format on

namespace lumeris::exporting {

struct ExportConfig;

/// What the exporters read.
struct Content {
  db::DB& DB;
  tasks::Clock& Clock;
  datasources::DataSourceService& DataSources;
  playlist::Service& Playlists;
};

/// Turns one kind of an organisation's content into commits. What it has committed before a failure stays.
using ExportFunction = Result<> (*)(CommitHelper& helper, const Content& content, const ExportConfig& config);

struct Exporter {
  std::string_view Key;
  std::string_view Name;
  std::string_view Description;
  ExportFunction Process = nullptr;  ///< May be null.
  std::vector<Exporter> Exporters;   ///< These run after it.

  Result<> WriteJSON(json::Writer& writer) const;
};
RECORD(Exporter);

const std::vector<Exporter>& AllExporters();

Result<> DumpAuthTables(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportDashboards(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportDashboardThumbnails(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportAlerts(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportDataSources(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportSystemPreferences(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportSystemStars(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportSystemPlaylists(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportKVStore(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportSystemShortURL(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportLive(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportFiles(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportAnnotations(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportPlugins(CommitHelper& helper, const Content& content, const ExportConfig& config);
Result<> ExportUsage(CommitHelper& helper, const Content& content, const ExportConfig& config);

/// Some tables come only with other editions of the schema.
Result<bool> HasTable(const CommitHelper& helper, const Content& content, std::string_view name);

/// The JSON of one record, for people to read. Empty when it can't be encoded: the others are exported all the same.
std::string PrettyJSON(json::Source record);

}  // namespace lumeris::exporting
