#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "pkg/services/store/storage.h"
#include "pkg/services/store/storeimpl/root.h"

namespace lumeris::store {

/// Which roots each organisation has, and where paths lead. An organisation's own roots are built when they are first
/// asked for, hide the global ones of their name, and stay. Safe to use from any thread.
class NestedTree {
 public:
  using Roots = std::vector<RootStorage>;

  /// `rootsOfOrg` does no input or output. The global roots include those of organisation 0.
  NestedTree(Roots global, std::function<Roots(int64_t orgID)> rootsOfOrg);

  /// As the roots' `EndWaits`.
  void EndWaits() const;

  struct Place {
    const StorageRuntime* Root = nullptr;  ///< Null when the path leads to none.
    std::string Path;                      ///< Inside the root, beginning with "/".
  };
  Place GetRoot(int64_t orgID, std::string_view path);

  /// The organisation's own ones first.
  std::vector<const StorageRuntime*> GetStorages(int64_t orgID);

  /// Nothing when there is no such file or root.
  Result<std::optional<filestorage::File>> GetFile(const Context& ctx, int64_t orgID, std::string_view path);

  /// Nothing when there is no such root. The empty path lists the roots, whatever the filter.
  Result<std::optional<StorageListFrame>> ListFolder(const Context& ctx, int64_t orgID, std::string_view path,
                                                     const filestorage::PathFilterPtr& filter);

 private:
  struct OrgRoots {
    Roots InOrder;
    std::map<std::string, const StorageRuntime*, std::less<>> ByKey;
  };

  static OrgRoots Index(Roots roots);
  const OrgRoots& RootsOf(int64_t orgID);
  const StorageRuntime* Find(int64_t orgID, std::string_view key);

  const std::function<Roots(int64_t orgID)> rootsOfOrg;
  const OrgRoots global;
  std::mutex mutex;
  std::map<int64_t, const OrgRoots> byOrg;  ///< Entries never change or go.
};

}  // namespace lumeris::store
