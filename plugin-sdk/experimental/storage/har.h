#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/crypto/random.h"
#include "plugin-sdk/experimental/storage/storage.h"

namespace lumeris::tasks {
class Clock;
}

namespace lumeris::experimental::storage {

/// Makes the identifiers of pages and entries. Called by one task at a time.
using UUIDFunc = std::function<std::string()>;

/// A storage in an HTTP Archive file (HAR 1.2), which only its owner may read: it holds bodies and headers in clear
/// text. Every operation reads the whole file, and a change rewrites it; a missing or damaged one counts as empty.
/// Storages of one path take turns, but other processes are not kept out. The clock must outlive the storage.
std::unique_ptr<Storage> NewHARStorage(std::string path, const tasks::Clock& clock, UUIDFunc newUUID = crypto::NewUuid);

}  // namespace lumeris::experimental::storage
