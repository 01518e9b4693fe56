#pragma once

#include <memory>
#include <string_view>

#include "base/cue/cue.h"
#include "corvane/lineage.h"
#include "corvane/load.h"

/// The console's own schemas. What is shared here is made at its first use, which is while the server starts, and lives
/// as long as the process. A fault in an embedded schema throws.
namespace lumeris::coremodel {

const corvane::Library& SharedLibrary();

/// What plug-ins contribute to core models, slot by slot (pkg/framework/coremodel/slots.cue).
const cue::Value& SharedSlots();

/// A JSON document for schemas of the shared library. Reports name the file.
Result<cue::Value> JSONtoCUE(std::string_view file, std::string_view document);

/// Binds the lineage in a package of the console's CUE module. `directory` is the package's place there, and `tree` has
/// its files.
Result<std::unique_ptr<const corvane::Lineage>> LoadZephrinInstancesWithCorvane(std::string_view directory,
                                                                                const corvane::FileTree& tree,
                                                                                const corvane::Library& library);

}  // namespace lumeris::coremodel
