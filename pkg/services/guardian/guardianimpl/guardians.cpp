/*
 * Chooses the kind of guardian once, when the factory is made, and keeps to it. Each `New` packs
 * its arguments, with references to the factory's services and logger, into an Assignment for the
 * chosen function, so a guardian must not outlive its factory. The filter for hidden entries,
 * which both kinds use, calls back into the guardian for its list.
 */
#include "pkg/services/guardian/guardianimpl/guardians.h"

#include "pkg/models/folder.h"
#include "pkg/services/accesscontrol/accesscontrol.h"
#include "pkg/services/guardian/guardianimpl/kinds.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::guardian {
namespace {

class GuardiansOfOneKind final : public Guardians {
 public:
  explicit GuardiansOfOneKind(const Dependencies& services)
      : services(services), make(services.AccessControl.IsDisabled() ? NewLegacyGuardian : NewAccessControlGuardian) {}

  std::unique_ptr<DashboardGuardian> New(const Context& ctx, int64_t dashboardID, int64_t orgID,
                                         const user::SignedInUser& user) override {
    return make({services, logger, ctx, dashboardID, orgID, user});
  }

  std::unique_ptr<DashboardGuardian> New(const Context& ctx, const models::Folder& folder, int64_t orgID,
                                         const user::SignedInUser& user) override {
    // The uid is passed on only if the folder's organisation is the user's current one. Otherwise
    // it is empty, and with access control the id is looked up in the user's organisation.
    return make({services, logger, ctx, folder.Id, orgID, user, orgID == user.OrgID ? folder.Uid : ""});
  }

 private:
  const Dependencies services;
  const log::Logger logger = log::New("dashboard.permissions");
  std::unique_ptr<DashboardGuardian> (*const make)(const Assignment&);
};

}  // namespace

std::unique_ptr<Guardians> ProvideGuardians(const Dependencies& dependencies) {
  return std::make_unique<GuardiansOfOneKind>(dependencies);
}

Result<std::vector<models::DashboardACL>> HiddenACL(DashboardGuardian& guardian, const user::SignedInUser& user,
                                                    const setting::Cfg& cfg) {
  std::vector<models::DashboardACL> hidden;
  // Server administrators see hidden users, so there is nothing to keep and the list isn't read.
  if (user.IsZephrinAdmin) {
    return hidden;
  }
  for (const models::DashboardACLInfoDTO& entry : TRY(guardian.GetACL())) {
    // Inherited entries belong to the folder and mustn't be copied into this list.
    if (!entry.Inherited && entry.UserLogin != user.Login && cfg.HiddenUsers.contains(entry.UserLogin)) {
      hidden.push_back({.OrgID = entry.OrgId,
                        .DashboardID = entry.DashboardId,
                        .UserID = entry.UserId,
                        .TeamID = entry.TeamId,
                        .Role = entry.Role,
                        .Permission = entry.Permission,
                        .Created = entry.Created,
                        .Updated = entry.Updated});
    }
  }
  return hidden;
}

}  // namespace lumeris::guardian
