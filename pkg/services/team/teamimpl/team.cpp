/*
 * Implements the team service on top of the store. The methods open a session, or for writes a
 * transaction, and do their work in a lambda that gets it; membership changes go to the steps
 * shared with access control, and searches and member lists to the listing queries. Because a
 * check and the write that depends on it share one transaction, an error from either undoes the
 * whole operation.
 */
#include "pkg/services/team/teamimpl/team.h"

#include "base/tasks/clock.h"
#include "pkg/models/errors.h"
#include "pkg/services/accesscontrol/scope.h"
#include "pkg/services/sqlstore/store.h"
#include "pkg/services/team/membership.h"
#include "pkg/services/team/teamimpl/listings.h"
#include "pkg/services/user/signed_in_user.h"
#include "pkg/setting/cfg.h"

namespace lumeris::team {
namespace {

using db::DBSession;

// `DeleteTeam` runs these with the same two arguments, so a statement must take the organisation
// first and the team second.
constexpr std::string_view TeamDeletions[] = {
    "DELETE FROM team_member WHERE org_id=? and team_id = ?",
    "DELETE FROM team WHERE org_id=? and id = ?",
    "DELETE FROM dashboard_acl WHERE org_id=? and team_id = ?",
    "DELETE FROM team_role WHERE org_id=? and team_id = ?",
};

/// `ownID` is that of the team which is to have the name; 0 for a new one.
Result<> CheckNameIsFree(DBSession& session, int64_t orgID, std::string_view name, int64_t ownID) {
  // Leaving out `ownID` lets a team keep its name in an update, for instance when only the address
  // changes.
  if (TRY(session.Where("org_id=? and name=? and id<>?", orgID, name, ownID).Exist(models::Team{}))) {
    return models::ErrTeamNameTaken;
  }
  return {};
}

class TeamService final : public Service {
 public:
  TeamService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock)
      : store(store), cfg(cfg), clock(clock) {}

  Result<models::Team> CreateTeam(const Context& ctx, std::string_view name, std::string_view email,
                                  int64_t orgID) override {
    return store.FromTransaction(ctx, [&](DBSession& session) -> Result<models::Team> {
      TRY(CheckNameIsFree(session, orgID, name, 0));
      // Read once, so that `Created` and `Updated` of a new team are exactly equal.
      const Time now = clock.Now();
      models::Team team{
          .OrgId = orgID, .Name = std::string(name), .Email = std::string(email), .Created = now, .Updated = now};
      // The insert also fills in the generated id, which callers read from the returned team.
      TRY(session.Insert(team));
      return team;
    });
  }

  Result<> UpdateTeam(const Context& ctx, const models::UpdateTeamCommand& command) override {
    // The organisation and the id are not among the changes; they only select the row below.
    const models::Team changes{.Name = command.Name, .Email = command.Email, .Updated = clock.Now()};
    return store.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      TRY(CheckNameIsFree(session, command.OrgId, command.Name, command.Id));
      session.Where("org_id = ? AND id = ?", command.OrgId, command.Id).MustCols("email");
      // A positive count already proves that the organisation has the team, so the extra lookup is
      // left to the case of zero.
      if (TRY(session.Update(changes)) > 0) {
        return {};
      }
      // MySQL does not count a row that already held these values.
      return CheckTeamExists(session, command.OrgId, command.Id);
    });
  }

  Result<> DeleteTeam(const Context& ctx, const models::DeleteTeamCommand& command) override {
    return store.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      // Must come before the deletions. They succeed even when they match nothing, and the one on
      // permission has no condition on the organisation: without this check, another
      // organisation's team would lose its permissions.
      TRY(CheckTeamExists(session, command.OrgId, command.Id));
      for (const std::string_view deletion : TeamDeletions) {
        TRY(session.Exec(deletion, command.OrgId, command.Id));
      }
      // For team 7 this is "teams:id:7". The scope is compared as a whole, so permissions granted
      // on a wildcard such as "teams:*" stay.
      const std::string scope = accesscontrol::Scope({"teams", "id", std::to_string(command.Id)});
      return session.Exec("DELETE FROM permission WHERE scope=?", scope).Status();
    });
  }

  Result<models::SearchTeamQueryResult> SearchTeams(const Context& ctx,
                                                    const models::SearchTeamsQuery& query) override {
    // The setting is read at the time of the call, so a change to the configuration holds from the
    // next search on.
    return store.FromSession(ctx, [&](DBSession& session) { return Search(session, query, cfg.RBACEnabled); });
  }

  Result<models::TeamDTO> GetTeamById(const Context& ctx, const models::GetTeamByIdQuery& query) override {
    return store.FromSession(ctx, [&](DBSession& session) { return GetById(session, query); });
  }

  Result<std::vector<models::TeamDTO>> GetTeamsByUser(const Context& ctx,
                                                      const models::GetTeamsByUserQuery& query) override {
    return store.GetTeamsByUser(ctx, query);
  }

  Result<> AddTeamMember(int64_t userID, int64_t orgID, int64_t teamID, bool isExternal,
                         models::PermissionType permission) override {
    const models::AddTeamMemberCommand command{
        .UserId = userID, .OrgId = orgID, .TeamId = teamID, .External = isExternal, .Permission = permission};
    // There is no context in the signature, so the background one is used and a cancellation on
    // the caller's side does not reach this work.
    return store.WithTransactionalDbSession(Context::Background(),
                                            [&](DBSession& session) { return AddMember(session, command); });
  }

  Result<> UpdateTeamMember(const Context& ctx, const models::UpdateTeamMemberCommand& command) override {
    return store.WithTransactionalDbSession(ctx, [&](DBSession& session) { return UpdateMember(session, command); });
  }

  Result<> RemoveTeamMember(const Context& ctx, const models::RemoveTeamMemberCommand& command) override {
    // The qualifier is needed: inside the class the plain name finds this method, which hides the
    // function of the namespace.
    return store.WithTransactionalDbSession(
        ctx, [&](DBSession& session) { return team::RemoveTeamMember(session, command); });
  }

  Result<bool> IsTeamMember(int64_t orgID, int64_t teamID, int64_t userID) override {
    return store.FromSession(Context::Background(),
                             [&](DBSession& session) { return IsMember(session, orgID, teamID, userID); });
  }

  Result<std::vector<models::TeamMemberDTO>> GetTeamMembers(const Context& ctx,
                                                            const models::GetTeamMembersQuery& query) override {
    return store.FromSession(ctx, [&](DBSession& session) { return GetMembers(session, query, cfg.RBACEnabled); });
  }

  Result<std::vector<models::TeamMemberDTO>> GetUserTeamMemberships(const Context& ctx, int64_t orgID, int64_t userID,
                                                                    bool external) override {
    // No `SignedInUser` is set, which works only because enforcement is off below; with it on, the
    // filter fails for a missing caller. `TeamId` stays 0 to cover the user's teams throughout the
    // organisation.
    const models::GetTeamMembersQuery query{.OrgId = orgID, .UserId = userID, .External = external};
    return store.FromSession(ctx, [&](DBSession& session) { return GetMembers(session, query, /*enforce=*/false); });
  }

  Result<bool> IsAdminOfTeams(const Context& ctx, const user::SignedInUser& user) override {
    return store.FromSession(ctx, [&](DBSession& session) {
      // One row is enough for a yes. The condition on the team's organisation keeps an Admin
      // membership elsewhere from counting.
      return session.Table("team")
          .Join("INNER", "team_member", "team_member.team_id = team.id")
          .Where("team.org_id = ? AND team_member.user_id = ? AND team_member.permission = ?", user.OrgID, user.UserID,
                 std::to_underlying(models::PermissionType::Admin))
          .Exist();
    });
  }

 private:
  // The store, the configuration and the clock are borrowed and must outlive the service.
  sqlstore::Store& store;
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
};

}  // namespace

std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock) {
  return std::make_unique<TeamService>(store, cfg, clock);
}

}  // namespace lumeris::team
