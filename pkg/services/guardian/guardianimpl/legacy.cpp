/*
 * Decides by comparing levels: an entry grants what is asked if its level is at least as high and
 * it is for the user's id, role or team. `HasPermission` lets an Admin of the organisation
 * through, and otherwise loads the list and hands it to `Allows`. The list and the teams are read
 * when first needed and kept for later questions. `CheckPermissionBeforeUpdate` runs the same
 * `Allows` on the proposed entries together with the inherited ones.
 */
#include <algorithm>
#include <optional>
#include <set>

#include "pkg/services/dashboards/store.h"
#include "pkg/services/guardian/guardianimpl/kinds.h"
#include "pkg/services/team/team.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::guardian {
namespace {

using models::PermissionType;
using Entry = models::DashboardACLInfoDTO;
using ACL = std::vector<Entry>;

/// Whether an entry of the list is for the same holder and allows at least as much.
bool Covers(const ACL& acl, const Entry& entry) {
  // Relies on the levels being ordered. An inherited bob Edit covers bob View and bob Edit, but
  // not bob Admin.
  return std::ranges::any_of(
      acl, [&](const Entry& other) { return entry.IsDuplicateOf(other) && entry.Permission <= other.Permission; });
}

class LegacyGuardian final : public DashboardGuardian {
 public:
  explicit LegacyGuardian(const Assignment& assignment) : my(assignment) {}

  Result<bool> CanSave() override { return HasPermission(PermissionType::Edit); }
  Result<bool> CanEdit() override {
    return HasPermission(my.Services.Cfg.ViewersCanEdit ? PermissionType::View : PermissionType::Edit);
  }
  Result<bool> CanView() override { return HasPermission(PermissionType::View); }
  Result<bool> CanAdmin() override { return HasPermission(PermissionType::Admin); }
  Result<bool> CanDelete() override { return HasPermission(PermissionType::Edit); }
  Result<bool> CanCreate(int64_t, bool) override { return HasPermission(PermissionType::Edit); }

  Result<bool> CheckPermissionBeforeUpdate(PermissionType level,
                                           const std::vector<models::DashboardACL>& items) override {
    // Admins may do everything anyway.
    const Entry forAdmins{.Role = roletype::RoleAdmin};
    ACL next;
    for (const models::DashboardACL& item : items) {
      const Entry entry{.UserId = item.UserID, .TeamId = item.TeamID, .Role = item.Role, .Permission = item.Permission};
      const auto isForSame = [&](const Entry& taken) { return entry.IsDuplicateOf(taken); };
      // The level plays no part here, so in "vera View, vera Edit" the second entry is a
      // repetition. The Admin role counts as listed from the start, and an entry for it is refused
      // at any level.
      if (isForSame(forAdmins) || std::ranges::any_of(next, isForSame)) {
        return ErrPermissionAlreadyExists;
      }
      next.push_back(entry);
    }
    // Repetitions are refused before the stored list is read. Both checks come before the shortcut
    // for Admins below, so an invalid list fails for them too.
    const ACL inherited = TRY(InheritedEntries());
    if (std::ranges::any_of(next, [&](const Entry& entry) { return Covers(inherited, entry); })) {
      return ErrOverrideNotHigher;
    }
    next.insert(next.end(), inherited.begin(), inherited.end());
    return IsOrgAdmin() || TRY(Allows(next, level));
  }

  Result<ACL> GetACL() override {
    TRY(Load());
    return *acl;
  }

  Result<ACL> GetACLWithoutDuplicates() override {
    // Has to come first, because it loads `acl`, which is dereferenced below. All inherited
    // entries are kept, while an own entry must allow more than the inherited one for the same
    // holder, if there is one.
    const ACL inherited = TRY(InheritedEntries());
    ACL distinct = inherited;
    std::ranges::copy_if(*acl, std::back_inserter(distinct),
                         [&](const Entry& entry) { return !entry.Inherited && !Covers(inherited, entry); });
    return distinct;
  }

  Result<std::vector<models::DashboardACL>> GetHiddenACL(const setting::Cfg& cfg) override {
    return HiddenACL(*this, my.User, cfg);
  }

 private:
  bool IsOrgAdmin() const { return my.User.OrgRole == roletype::RoleAdmin; }

  Result<> Load() {
    // A list that was read and is empty counts as loaded; after a failure the next question reads
    // again.
    if (!acl) {
      acl = TRY(my.Services.Dashboards.GetDashboardACLInfoList(my.Ctx, my.OrgID, my.DashboardID));
    }
    return {};
  }

  Result<ACL> InheritedEntries() {
    TRY(Load());
    ACL inherited;
    std::ranges::copy_if(*acl, std::back_inserter(inherited), &Entry::Inherited);
    return inherited;
  }

  Result<bool> HasPermission(PermissionType level) {
    bool granted = IsOrgAdmin();
    if (!granted) {
      TRY(Load());
      granted = TRY(Allows(*acl, level));
    }
    my.Logger.Debug(granted ? "User granted access to execute action" : "User denied access to execute action",
                    "userId", my.User.UserID, "orgId", my.OrgID, "uname", my.User.Login, "dashId", my.DashboardID,
                    "action", models::String(level));
    return granted;
  }

  Result<bool> Allows(const ACL& entries, PermissionType level) {
    const user::SignedInUser& user = my.User;
    const bool byUserOrRole = std::ranges::any_of(entries, [&](const Entry& entry) {
      // An anonymous user is matched by role only. Id 0 marks an entry that isn't for a user, so
      // it must not match somebody whose own id is 0.
      const bool isForUser = !user.IsAnonymous && entry.UserId > 0 && entry.UserId == user.UserID;
      return entry.Permission >= level && (isForUser || entry.Role == user.OrgRole);
    });
    if (byUserOrRole) {
      return true;
    }
    // Spares the query for teams when no entry is for one.
    if (std::ranges::none_of(entries, [](const Entry& entry) { return entry.TeamId > 0; })) {
      return false;
    }
    TRY(LoadTeams());
    return std::ranges::any_of(
        entries, [&](const Entry& entry) { return entry.Permission >= level && teams->contains(entry.TeamId); });
  }

  Result<> LoadTeams() {
    if (!teams) {
      // Collected apart, so that `teams` is set only after the query has succeeded. An empty set
      // counts as loaded, and a user without teams is looked up just once.
      std::set<int64_t> ids;
      for (const models::TeamDTO& team : TRY(my.Services.Teams.GetTeamsByUser(
               my.Ctx, {.OrgId = my.OrgID, .UserId = my.User.UserID, .SignedInUser = &my.User}))) {
        ids.insert(team.Id);
      }
      teams = std::move(ids);
    }
    return {};
  }

  const Assignment my;
  std::optional<ACL> acl;
  std::optional<std::set<int64_t>> teams;
};

}  // namespace

std::unique_ptr<DashboardGuardian> NewLegacyGuardian(const Assignment& assignment) {
  return std::make_unique<LegacyGuardian>(assignment);
}

}  // namespace lumeris::guardian
