#pragma once

#include <memory>
#include <string_view>

#include "pkg/infra/filestorage/filestorage.h"
#include "pkg/infra/log/log.h"

namespace lumeris::db {
class DB;
}

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::filestorage {

/// A storage in the tables `file` and `file_meta`, confined to a root folder such as "/1/resources/"; the empty one is
/// "/". The filter may be null. The database and the clock must outlive it.
///
/// A file and its properties change in one transaction. Of two writers who create the same file or folder at once, one
/// can fail. MySQL takes no file of 16 MiB or more, and lists in the order of its collation, not of the bytes.
std::unique_ptr<FileStorage> NewDBStorage(log::Logger logger, db::DB& db, const tasks::Clock& clock,
                                          PathFilterPtr filter, std::string_view rootFolder);

}  // namespace lumeris::filestorage
