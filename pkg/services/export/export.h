#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "base/records/records.h"
#include "pkg/api/response/response.h"

/// Copies of the whole content, as histories of git repositories in the data folder. Their layout is in
/// docs/administration.md.
namespace lumeris::exporting {

struct GitExportConfig {};
RECORD(GitExportConfig);

/// What to export, and how.
struct ExportConfig {
  std::string Format;             ///< "git", or "dummy" for a job that only counts.
  std::string GeneralFolderPath;  ///< The folder for dashboards that are in none. Empty: beside the others' folders.
  bool KeepHistory = false;       ///< Each version of a dashboard as a commit, not only the present one.
  std::map<std::string, bool> Exclude;  ///< By the exporters' keys. Their children go with them.
  GitExportConfig Git;
};
RECORD(ExportConfig);

/// How far a job is. Times are in milliseconds.
struct ExportStatus {
  bool Running = false;
  std::string Target;  ///< What is being exported; at the end, where the repository is.
  int64_t Started = 0;
  int64_t Finished = 0;
  int64_t Changed = 0;
  std::string Last;                      ///< The file written last, or why the job has failed.
  std::string Status;                    ///< Empty until the end.
  int64_t Index = 0;                     ///< Commits, or ticks.
  std::map<std::string, int64_t> Count;  ///< Files by exporter, and "orgs".
};
RECORD(ExportStatus);

/// The handlers of the routes under /api/admin/export. One job runs at a time.
class ExportService {
 public:
  virtual ~ExportService() = default;

  virtual response::Response HandleGetOptions(models::ReqContext& c) = 0;
  virtual response::Response HandleGetStatus(models::ReqContext& c) = 0;
  virtual response::Response HandleRequestExport(models::ReqContext& c) = 0;

  /// Answers at once; the job ends later.
  virtual response::Response HandleRequestStop(models::ReqContext& c) = 0;
};

}  // namespace lumeris::exporting
