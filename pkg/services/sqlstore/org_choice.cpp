#include "pkg/services/sqlstore/org_choice.h"

#include "base/tasks/clock.h"
#include "base/text/strings.h"
#include "base/text/utf8.h"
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
constexpr size_t MaxNameLength = 190;  // In characters, by the table's schema.

/// Compares names as their unique index does: to MySQL, "Änn" is "ann".
Result<bool> IsNameTaken(DBSession& session, std::string_view name) {
  return session.Where("name=?", name).Exist(models::Org{});
}

/// "ann@example.org (2)", or with the next number that is free.
Result<std::string> NumberedName(DBSession& session, std::string_view name) {
  for (int number = 2;; ++number) {
    const std::string suffix = text::Format(" (%d)", number);
    std::string numbered = text::Concat(text::FirstRunes(name, MaxNameLength - suffix.size()), suffix);
    if (!TRY(IsNameTaken(session, numbered))) {
      return numbered;
    }
  }
}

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
  std::string name = util::StringsFallback3(command.OrgName, command.Email, command.Login);
  if (!Cfg.AutoAssignOrg && TRY(IsNameTaken(Session, name))) {
    if (!command.OrgName.empty()) {
      return models::ErrOrganizationNameTaken;
    }
    // The organisation of that name may be the one that a deleted user has left. Nobody gets it for his address alone,
    // since anybody can sign up with somebody else's.
    name = TRY(NumberedName(Session, name));
  }
  return GetOrCreate(name);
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
