#include "pkg/services/sqlstore/org_choice.h"

#include "base/tasks/clock.h"
#include "brelko/engine.h"
#include "pkg/events/events.h"
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/services/sqlstore/accounts.h"
#include "pkg/setting/cfg.h"
#include "pkg/util/strings.h"

namespace lumeris::sqlstore {
namespace {

constexpr int64_t MainOrgID = 1;
constexpr int64_t NoOrgID = -1;

}  // namespace

Result<int64_t> OrgChoice::ForNewUser(const user::CreateUserCommand& command) const {
  if (command.SkipOrgSetup) {
    return NoOrgID;
  }
  if (Cfg.AutoAssignOrg && command.OrgID != 0) {
    if (!TRY(OrgExists(Session, command.OrgID))) {
      return models::ErrOrganizationNotFound;
    }
    return command.OrgID;
  }
  return GetOrCreate(util::StringsFallback3(command.OrgName, command.Email, command.Login));
}

Result<int64_t> OrgChoice::GetOrCreate(std::string_view name) const {
  const Time now = Session.GetEngine().GetClock().Now();
  models::Org org{.Name = std::string(name), .Created = now, .Updated = now};
  if (!Cfg.AutoAssignOrg) {
    TRY(Session.InsertOne(org));
  } else if (TRY(OrgExists(Session, Cfg.AutoAssignOrgId))) {
    return Cfg.AutoAssignOrgId;
  } else if (Cfg.AutoAssignOrgId != MainOrgID) {
    Logger.Error("Could not create user: organization ID does not exist", "orgID", Cfg.AutoAssignOrgId);
    return errors::Format("could not create user: organization ID %d does not exist", Cfg.AutoAssignOrgId);
  } else {
    org.Id = MainOrgID;
    org.Name = MainOrgName;
    TRY(Session.InsertId(org));
  }
  Session.PublishAfterCommit(events::OrgCreated{.Timestamp = now, .Id = org.Id, .Name = org.Name});
  return org.Id;
}

}  // namespace lumeris::sqlstore
