/*
 * Serves organisations and their memberships by passing calls to the shared SQL store. Picking an
 * organisation for a user is left to an OrgChoice, built on the session of the running callback.
 * Renaming, inserting a membership and raising a role run their own statements here; the other
 * calls forward to the store, at most dropping a value from its result. The service keeps no state
 * of its own between calls, only references to the store, the settings and the clock, so those
 * three must outlive it.
 */
#include "pkg/services/org/orgimpl/org.h"

#include "base/tasks/clock.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/services/sqlstore/org_choice.h"
#include "pkg/services/sqlstore/store.h"

namespace lumeris::org {
namespace {

using db::DBSession;

class OrgService final : public Service {
 public:
  OrgService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock)
      : store(store), cfg(cfg), clock(clock) {}

  // Copies the command into the user command that OrgChoice takes and runs the choice in a
  // transaction. With SkipOrgSetup set the answer is -1, which is no organisation's id, so callers
  // must check for it.
  Result<int64_t> GetIDForNewUser(const Context& ctx, const GetOrgIDForNewUserCommand& command) override {
    const user::CreateUserCommand newUser{.Email = command.Email,
                                          .Login = command.Login,
                                          .OrgID = command.OrgID,
                                          .OrgName = command.OrgName,
                                          .SkipOrgSetup = command.SkipOrgSetup};
    Result<int64_t> orgID =
        store.FromTransaction(ctx, [&](DBSession& session) { return Choice(session).ForNewUser(newUser); });
    // Callers of this interface compare with its own ErrOrgNotFound, so the model's error is
    // translated here. Other failures pass through unchanged.
    if (!orgID && orgID.Err().Is(models::ErrOrganizationNotFound)) {
      return ErrOrgNotFound;
    }
    return orgID;
  }

  Result<int64_t> GetOrCreate(const Context& ctx, std::string_view orgName) override {
    return store.FromSession(ctx, [&](DBSession& session) { return Choice(session).GetOrCreate(orgName); });
  }

  // The name is checked before the row is touched, so a taken name is reported as such even when
  // the organisation does not exist.
  Result<> UpdateOrg(const Context& ctx, const UpdateOrgCommand& command) override {
    // The clock is read once, so the row and the event carry the same time.
    const models::Org changes{.Name = command.Name, .Updated = clock.Now()};
    return store.WithTransactionalDbSession(ctx, [&](DBSession& session) -> Result<> {
      // The organisation's own row is left out of the check; otherwise saving it under its present
      // name would fail as taken.
      if (TRY(session.Where("name=? AND id<>?", command.Name, command.OrgId).Exist(models::Org{}))) {
        return models::ErrOrganizationNameTaken;
      }
      // MySQL does not count a row that already held these values.
      if (TRY(session.ID(command.OrgId).Update(changes)) == 0 && !TRY(sqlstore::OrgExists(session, command.OrgId))) {
        return models::ErrOrganizationNotFound;
      }
      // Queued after the checks, so a refused rename announces nothing, and listeners hear of the
      // new name only once it is committed.
      session.PublishAfterCommit(
          events::OrgUpdated{.Timestamp = changes.Updated, .Id = command.OrgId, .Name = command.Name});
      return {};
    });
  }

  // A second row for the same user and organisation fails with the database's unique constraint
  // error, which is handed on untranslated.
  Result<int64_t> InsertOrgUser(const Context& ctx, const models::OrgUser& membership) override {
    return store.FromSession(ctx, [&](DBSession& session) { return session.Insert(membership); });
  }

  // Only a membership whose stored role is among Children() of the new role is rewritten, so any
  // other role stays as it is. The row count is dropped: no matching membership is a success too.
  Result<> RaiseOrgUserRole(const Context& ctx, const models::UpdateOrgUserCommand& command) override {
    return store.WithTransactionalDbSession(ctx, [&](DBSession& session) {
      return session.Where("org_id=? AND user_id=?", command.OrgId, command.UserId)
          .In("role", command.Role.Children())
          .Update(models::OrgUser{.Role = command.Role, .Updated = clock.Now()})
          .Status();
    });
  }

  // The rest are the store's own queries.

  Result<models::Org> CreateWithMember(const Context& ctx, const models::CreateOrgCommand& command) override {
    return store.CreateOrg(ctx, command);
  }

  Result<models::Org> GetByID(const Context& ctx, const models::GetOrgByIdQuery& query) override {
    return store.GetOrgById(ctx, query);
  }

  Result<models::Org> GetByNameHandler(const Context& ctx, const models::GetOrgByNameQuery& query) override {
    return store.GetOrgByNameHandler(ctx, query);
  }

  Result<models::Org> GetByName(std::string_view name) override { return store.GetOrgByName(name); }

  Result<std::vector<models::OrgDTO>> Search(const Context& ctx, const models::SearchOrgsQuery& query) override {
    return store.SearchOrgs(ctx, query);
  }

  Result<std::vector<models::UserOrgDTO>> GetUserOrgList(const Context& ctx,
                                                         const models::GetUserOrgListQuery& query) override {
    return store.GetUserOrgList(ctx, query);
  }

  Result<> UpdateAddress(const Context& ctx, const models::UpdateOrgAddressCommand& command) override {
    return store.UpdateOrgAddress(ctx, command);
  }

  Result<> Delete(const Context& ctx, const models::DeleteOrgCommand& command) override {
    return store.DeleteOrg(ctx, command);
  }

  Result<> AddOrgUser(const Context& ctx, const models::AddOrgUserCommand& command) override {
    return store.AddOrgUser(ctx, command);
  }

  Result<> UpdateOrgUser(const Context& ctx, const models::UpdateOrgUserCommand& command) override {
    return store.UpdateOrgUser(ctx, command);
  }

  Result<> RemoveOrgUser(const Context& ctx, const models::RemoveOrgUserCommand& command) override {
    return store.RemoveOrgUser(ctx, command).Status();
  }

  Result<std::vector<models::OrgUserDTO>> GetOrgUsers(const Context& ctx,
                                                      const models::GetOrgUsersQuery& query) override {
    return store.GetOrgUsers(ctx, query);
  }

  Result<models::SearchOrgUsersQueryResult> SearchOrgUsers(const Context& ctx,
                                                           const models::SearchOrgUsersQuery& query) override {
    return store.SearchOrgUsers(ctx, query);
  }

 private:
  // Bound to one session, so make a new one inside each callback rather than keeping it.
  sqlstore::OrgChoice Choice(DBSession& session) const { return {session, cfg, logger}; }

  sqlstore::Store& store;
  // Held by reference, so a changed setting takes effect at the next call.
  const setting::Cfg& cfg;
  const tasks::Clock& clock;
  const log::Logger logger = log::New("org service");
};

}  // namespace

std::unique_ptr<Service> ProvideService(sqlstore::Store& store, const setting::Cfg& cfg, const tasks::Clock& clock) {
  return std::make_unique<OrgService>(store, cfg, clock);
}

}  // namespace lumeris::org
