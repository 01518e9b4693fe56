/*
 * Creates users, organisations and memberships through the store's own calls, so that they get all
 * that the store adds to them, but reads a user back straight from the table.
 */
#include "pkg/services/sqlstore/testkit/accounts.h"

#include "pkg/models/org.h"

namespace lumeris::sqlstore::testkit {

int64_t AccountsTest::NewUser(const std::string& login, user::CreateUserCommand command) {
  command.Login = login;
  if (command.Email.empty()) {
    command.Email = login + "@example.org";
  }
  return MUST(store.CreateUser(ctx, command)).ID;
}

int64_t AccountsTest::NewOrg(std::string_view name) {
  return MUST(store.CreateOrgWithMember(name, AdminID)).Id;
}

void AccountsTest::Join(int64_t userID, int64_t orgID, const roletype::RoleType& role) {
  MUST(store.AddOrgUser(ctx, {.Role = role, .OrgId = orgID, .UserId = userID}));
}

user::User AccountsTest::StoredUser(int64_t userID) {
  return MUST(store.NewSession(ctx).Get<user::User>("id = ?", userID)).value();
}

// Permissions are kept by organisation, so OrgID and the key name the same one.
user::SignedInUser AccountsTest::Holder(user::ScopesByAction permissions) {
  return {.OrgID = MainOrgID, .Permissions = {{MainOrgID, std::move(permissions)}}};
}

}  // namespace lumeris::sqlstore::testkit
