#pragma once

#include <string_view>

#include "base/errors/result.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::cli::datamigrations {

/// Moves the passwords of data sources that are stored in the clear to their encrypted settings. What somebody saves
/// meanwhile is kept.
Result<> EncryptDatasourcePasswords(db::DB& db, std::string_view secretKey);

}  // namespace lumeris::cli::datamigrations
