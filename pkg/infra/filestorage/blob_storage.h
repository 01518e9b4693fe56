#pragma once

#include <memory>
#include <string_view>

#include "pkg/infra/filestorage/bucket.h"
#include "pkg/infra/filestorage/filestorage.h"
#include "pkg/infra/log/log.h"

namespace lumeris::filestorage {

/// A storage in a bucket. The root folder is usually empty, and the filter may be null.
///
/// A file is the object under its path in lower case, and a folder an empty marker object inside it; both carry their
/// path as it was first written in their metadata. Objects of other tools are files too, and keep the letter case of
/// their keys. A folder without a marker is deleted only by force. Nothing is a transaction.
std::unique_ptr<FileStorage> NewBlobStorage(log::Logger logger, std::unique_ptr<Bucket> bucket, PathFilterPtr filter,
                                            std::string_view rootFolder);

}  // namespace lumeris::filestorage
