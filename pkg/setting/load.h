#pragma once

#include <string>
#include <vector>

#include "base/errors/result.h"
#include "pkg/setting/cfg.h"

namespace lumeris::setting {

struct CommandLineArgs {
  /// The configuration file. Empty: conf/custom.ini under the home path, if it exists.
  std::string Config;
  /// Empty: the first that holds conf/defaults.ini: the working directory, its parent, or share/tessaly beside the
  /// program's folder.
  std::string HomePath;
  /// Arguments that begin with "cfg:" set keys; all others are ignored.
  std::vector<std::string> Args;
};

/// Loads the settings and starts the log. From the weakest to the strongest, values come from conf/defaults.ini,
/// arguments cfg:default.SECTION.KEY=VALUE, the configuration file, variables ZQ_SECTION_KEY, and arguments
/// cfg:SECTION.KEY=VALUE.
///
/// For start-up, before other threads run: it writes `Process()` and the environment. Where a file, an argument,
/// root_url or callback_url is unusable it says so and ends the process with status 1; other faults are returned.
Result<Cfg> NewCfgFromArgs(const CommandLineArgs& args);

/// The last step of loading: reads a document that is already merged and expanded. Leaves the log's outputs and
/// `Process()` alone.
Result<Cfg> NewCfgFromDocument(std::string_view homePath, const ini::Document& document);

/// Makes the values of `cfg` those of `Process()`.
void PublishToProcess(const Cfg& cfg);

}  // namespace lumeris::setting
