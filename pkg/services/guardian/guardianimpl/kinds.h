#pragma once

// The two kinds of guardian, and what they share.

#include "pkg/infra/log/log.h"
#include "pkg/services/guardian/guardianimpl/guardians.h"

namespace lumeris::guardian {

/// What one guardian is made from. It refers to the factory's own members.
struct Assignment {
  const Dependencies& Services;
  const log::Logger& Logger;
  Context Ctx;
  int64_t DashboardID;
  int64_t OrgID;
  const user::SignedInUser& User;
  /// Of what is known to be a folder in the user's organisation. Otherwise empty.
  std::string FolderUid = {};
};

/// Turns each question into actions and scopes for access control, and works in the user's current organisation.
std::unique_ptr<DashboardGuardian> NewAccessControlGuardian(const Assignment& assignment);

/// Decides by the permission list of the dashboard, the user's role in the organisation and the user's teams.
std::unique_ptr<DashboardGuardian> NewLegacyGuardian(const Assignment& assignment);

/// `DashboardGuardian::GetHiddenACL` of either kind.
Result<std::vector<models::DashboardACL>> HiddenACL(DashboardGuardian& guardian, const user::SignedInUser& user,
                                                    const setting::Cfg& cfg);

}  // namespace lumeris::guardian
