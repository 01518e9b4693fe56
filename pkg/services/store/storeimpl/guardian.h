#pragma once

#include <string>
#include <string_view>

#include "pkg/infra/filestorage/path_filter.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::store {

/// Decides what somebody may do in one storage. Whose role admits nothing there is refused everything.
///
/// | Storage         | Reading                  | Writing and deleting                                  |
/// |-----------------|--------------------------|-------------------------------------------------------|
/// | "public-static" | everybody, also no user  | nobody                                                |
/// | "content"       | every user               | Admins of the organisation, outside of "devenv"       |
/// | any other       | the server's admins      | the server's admins                                   |
class FileGuardian {
 public:
  /// A null user is the program itself. `storage` is the first element of the paths that are asked about.
  FileGuardian(const user::SignedInUser* user, std::string_view storage);

  bool CanView(std::string_view path) const { return Can("files:read", viewed, path); }
  bool CanWrite(std::string_view path) const { return Can("files:write", changed, path); }
  bool CanDelete(std::string_view path) const { return Can("files:delete", changed, path); }

  // For the storage, which asks about paths without its own name in front.
  filestorage::PathFilterPtr Viewed() const { return OrNothing(viewed); }
  filestorage::PathFilterPtr Deleted() const { return OrNothing(changed); }

 private:
  static filestorage::PathFilterPtr OrNothing(const filestorage::PathFilterPtr& filter);
  bool Can(std::string_view action, const filestorage::PathFilterPtr& filter, std::string_view path) const;

  const std::string storage;

  // Null when the user may neither see nor change anything in the storage.
  filestorage::PathFilterPtr viewed;
  filestorage::PathFilterPtr changed;
};

}  // namespace lumeris::store
