#pragma once

#include <optional>
#include <string_view>

#include "base/context/context.h"
#include "pkg/infra/filestorage/filestorage.h"
#include "plugin-sdk/data/frame.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::store {

/// The entries of a folder, a row for each.
struct StorageListFrame {
  data::FramePtr Frame;
};

/// Files in several roots. A path is the name of a root, "/" and the path inside it. Everybody may read the root
/// "public-static", also without a user. Safe to use from any thread.
class StorageService {
 public:
  virtual ~StorageService() = default;

  /// Nothing when there is no such root.
  virtual Result<std::optional<StorageListFrame>> List(const Context& ctx, const user::SignedInUser* user,
                                                       std::string_view path) = 0;

  /// Nothing when there is no such file.
  virtual Result<std::optional<filestorage::File>> Read(const Context& ctx, const user::SignedInUser* user,
                                                        std::string_view path) = 0;
};

}  // namespace lumeris::store
