/*
 * Races two changes that would each take away one of the last two administrators, once for the
 * server and once for an organisation. The first change always succeeds in removing the new
 * administrator, so the second must fail and leave exactly one. Each pair of ways to lose an
 * administrator is tried in turn, with a fresh administrator as the first victim.
 */
#include "pkg/models/errors.h"
#include "pkg/models/org.h"
#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"

namespace lumeris::sqlstore::testkit {
namespace {

using roletype::RoleAdmin;

/// Takes an administrator away.
using Road = std::function<Result<>(const Context&, int64_t userID)>;

class LastAdminTest : public AccountsTest {
 protected:
  /// What becomes of the second change.
  Result<> Race(const Road& first, int64_t firstUser, const Road& second, int64_t secondUser) {
    // Only the first change gets the context of the transaction; the second runs with the test's
    // own, as a separate caller would.
    return AccountsTest::Race([&](const Context& inside) { return first(inside, firstUser); },
                              [&] { return second(ctx, secondUser); });
  }

  int64_t Count(std::string_view table, std::string_view condition) {
    return MUST(store.NewSession(ctx).Table(table).Where(condition).Count());
  }

  int64_t Another(bool isServerAdmin) {
    return NewUser(text::Format("user%d", ++users), {.IsAdmin = isServerAdmin, .SkipOrgSetup = true});
  }

  int users = 0;
};
ON_ALL_DATABASES(LastAdminTest);

TEST_P(LastAdminTest, OfTwoChangesAtOnceOnlyOneTakesAServerAdministrator) {
  // The organisation has an admin of its own who is no server administrator. The others join as
  // viewers, so removing them can't fail for want of an organisation's admin.
  const int64_t org = MUST(store.CreateOrgWithMember("Other", Another(false))).Id;
  // It takes no context and so can't run within the first transaction. That is why it appears only
  // among the second changes.
  const Road demote = [&](const Context&, int64_t userID) { return store.UpdateUserPermissions(userID, false); };
  const Road remove = [&](const Context& ctx, int64_t userID) { return store.DeleteUser(ctx, {.UserId = userID}); };
  const Road orphan = [&](const Context& ctx, int64_t userID) {
    return store.RemoveOrgUser(ctx, {userID, org, true, true}).Status();
  };
  const auto newAdmin = [&] {
    const int64_t userID = Another(true);
    Join(userID, org, roletype::RoleViewer);
    return userID;
  };
  // The survivor has to exist before the built-in administrator is demoted, or that demotion would
  // itself hit the last one.
  const int64_t survivor = newAdmin();
  MUST(demote(ctx, AdminID));
  for (const Road& first : {remove, orphan}) {
    for (const Road& second : {demote, remove, orphan}) {
      EXPECT_FAILS(Race(first, newAdmin(), second, survivor), user::ErrLastServerAdmin);
      ASSERT_EQ(Count("user", "is_admin"), 1);
    }
  }
}

TEST_P(LastAdminTest, OfTwoChangesAtOnceOnlyOneTakesAnOrganisationsAdmin) {
  const Road demote = [&](const Context& ctx, int64_t userID) {
    return store.UpdateOrgUser(ctx, {.Role = roletype::RoleEditor, .OrgId = MainOrgID, .UserId = userID});
  };
  const Road remove = [&](const Context& ctx, int64_t userID) {
    return store.RemoveOrgUser(ctx, {userID, MainOrgID}).Status();
  };
  for (const Road& first : {demote, remove}) {
    for (const Road& second : {demote, remove}) {
      // Each round starts with one admin, adds another and must end with one again, or the next
      // round would not race for the last.
      const int64_t other = Another(false);
      Join(other, MainOrgID, RoleAdmin);
      EXPECT_FAILS(Race(first, other, second, AdminID), models::ErrLastOrganizationAdmin);
      ASSERT_EQ(Count("org_user", "role = 'Admin'"), 1);
    }
  }
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
