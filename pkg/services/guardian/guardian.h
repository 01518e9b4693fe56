#pragma once

#include <memory>
#include <vector>

#include "base/context/context.h"
#include "pkg/models/dashboard_acl.h"

namespace lumeris::models {
struct Folder;
}

namespace lumeris::setting {
struct Cfg;
}

namespace lumeris::user {
struct SignedInUser;
}

namespace lumeris::guardian {

inline constexpr errors::Named ErrPermissionAlreadyExists{"permission already exists"};
inline constexpr errors::Named ErrOverrideNotHigher{"you can only override a permission to be higher"};

/// What one user may do with one dashboard or folder. Made for one request or operation, whose user must outlive it: it
/// remembers what it has read. For one thread only.
///
/// With access control, the user's permissions are read anew before they refuse the first question, but not later ones.
/// So begin with the question that decides about the request; what only shows or hides a button comes afterwards.
///
/// Questions fail when the dashboard can't be read, also because it isn't in the organisation. But without access
/// control an Admin may do everything, and it isn't read for him: look it up in its organisation first.
class DashboardGuardian {
 public:
  virtual ~DashboardGuardian() = default;

  virtual Result<bool> CanSave() = 0;

  /// Like `CanSave`, but with [users] viewers_can_edit whoever may view may also edit, without saving.
  virtual Result<bool> CanEdit() = 0;

  virtual Result<bool> CanView() = 0;

  /// Whether the user may see and change the permissions.
  virtual Result<bool> CanAdmin() = 0;
  virtual Result<bool> CanDelete() = 0;

  /// Whether the user may create a folder, or a dashboard in that folder. Without access control the guardian's own id
  /// decides: make it for the folder.
  virtual Result<bool> CanCreate(int64_t folderID, bool isFolder) = 0;

  /// Whether the user would still have the level after the list is replaced by this one. A list that grants something
  /// twice or lowers what is inherited fails with one of the errors above. With access control always true.
  virtual Result<bool> CheckPermissionBeforeUpdate(models::PermissionType level,
                                                   const std::vector<models::DashboardACL>& items) = 0;

  virtual Result<std::vector<models::DashboardACLInfoDTO>> GetACL() = 0;

  /// Without the entries that an inherited one makes superfluous.
  virtual Result<std::vector<models::DashboardACLInfoDTO>> GetACLWithoutDuplicates() = 0;

  /// The own entries of users whom [users] hidden_users hides from this one, so that a new list can keep them.
  virtual Result<std::vector<models::DashboardACL>> GetHiddenACL(const setting::Cfg& cfg) = 0;
};

/// Makes guardians of the kind that the settings ask for. Safe to use from any thread.
class Guardians {
 public:
  virtual ~Guardians() = default;

  /// `dashboardID` is that of a dashboard or folder; 0 is the root. The user must outlive the guardian.
  virtual std::unique_ptr<DashboardGuardian> New(const Context& ctx, int64_t dashboardID, int64_t orgID,
                                                 const user::SignedInUser& user) = 0;

  /// For a folder that has just been read from that organisation, so that the guardian needn't read it again.
  virtual std::unique_ptr<DashboardGuardian> New(const Context& ctx, const models::Folder& folder, int64_t orgID,
                                                 const user::SignedInUser& user) = 0;
};

}  // namespace lumeris::guardian
