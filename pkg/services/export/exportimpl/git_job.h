#pragma once

#include "pkg/services/export/exportimpl/exporters.h"
#include "pkg/services/export/exportimpl/job.h"

namespace lumeris::org {
class Service;
}

namespace lumeris::exporting {

/// Exports the content of all organisations into a new repository in an existing folder. Fails only when the system has
/// no thread for it; what goes wrong later shows in the status.
Result<std::unique_ptr<Job>> StartGitExportJob(const ExportConfig& config, const Content& content, org::Service& orgs,
                                               std::string rootDir, StatusBroadcaster broadcaster);

}  // namespace lumeris::exporting
