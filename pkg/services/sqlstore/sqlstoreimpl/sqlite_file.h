#pragma once

#include <string_view>

#include "base/errors/result.h"
#include "base/logging/logger.h"

namespace lumeris::sqlstore {

/// Makes the file that a "file:" connection text names, with the permissions 0640, before SQLite would make it with
/// wider ones; it will hold password hashes and tokens. Warns of an existing file that has wider ones.
///
/// If there is no room for SQLite's temporary files in the usual place, they go into the database's folder from now on.
Result<> PrepareSQLiteFile(std::string_view connectionString, const logging::Logger& logger);

}  // namespace lumeris::sqlstore
