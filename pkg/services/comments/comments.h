#pragma once

#include <vector>

#include "base/context/context.h"
#include "pkg/services/comments/models.h"

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::comments {

/// Who may read and write the comments on an object. For each kind of object a feature toggle opens them. Safe to use
/// from any thread.
class PermissionChecker {
 public:
  virtual ~PermissionChecker() = default;

  /// A dashboard that isn't there is a failure, an annotation that isn't there is a no.
  virtual Result<bool> CheckReadPermissions(const Context& ctx, int64_t orgID, const user::SignedInUser& user,
                                            std::string_view objectType, std::string_view objectID) = 0;
  virtual Result<bool> CheckWritePermissions(const Context& ctx, int64_t orgID, const user::SignedInUser& user,
                                             std::string_view objectType, std::string_view objectID) = 0;
};

/// The comments on dashboards and annotations. Both calls fail with `ErrPermissionDenied` after a no of the checker.
/// Safe to use from any thread.
class Service {
 public:
  virtual ~Service() = default;

  /// Also tells the live subscribers of the object. Of two first comments at the same moment one may fail.
  virtual Result<CommentDto> Create(const Context& ctx, int64_t orgID, const user::SignedInUser& user,
                                    const CreateCmd& command) = 0;

  /// The newest comments, oldest first.
  virtual Result<std::vector<CommentDto>> Get(const Context& ctx, int64_t orgID, const user::SignedInUser& user,
                                              const GetCmd& command) = 0;
};

}  // namespace lumeris::comments
