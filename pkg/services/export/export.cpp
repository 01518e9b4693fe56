/*
 * Names the fields of the export's options and of its status as they appear in JSON.
 */
#include "pkg/services/export/export.h"

namespace lumeris::exporting {

DESCRIBE(GitExportConfig);

DESCRIBE(ExportConfig, FIELD(Format, .json = "format"), FIELD(GeneralFolderPath, .json = "generalFolderPath"),
         FIELD(KeepHistory, .json = "history"), FIELD(Exclude, .json = "exclude"), FIELD(Git, .json = "git"));

// `Changed` goes out as "update". Zero or empty values are left out, except for running, target
// and status.
DESCRIBE(ExportStatus, FIELD(Running, .json = "running"), FIELD(Target, .json = "target"),
         FIELD(Started, .json = "started,omitempty"), FIELD(Finished, .json = "finished,omitempty"),
         FIELD(Changed, .json = "update,omitempty"), FIELD(Last, .json = "last,omitempty"),
         FIELD(Status, .json = "status"), FIELD(Index, .json = "index,omitempty"),
         FIELD(Count, .json = "count,omitempty"));

}  // namespace lumeris::exporting
