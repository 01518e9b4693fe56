/*
 * Checks the SQL text and arguments that Filter builds from hand-written permissions, and the
 * cases it refuses. Permissions are set up for organisation 2, and the tests vary scopes, actions,
 * column or current organisation to reach each result.
 */
#include "pkg/services/accesscontrol/filter.h"

#include "base/testkit/expect.h"
#include "pkg/services/user/signed_in_user.h"

namespace lumeris::accesscontrol {
namespace {

TEST(SQLFilterTest, KeepsTheIDsThatEveryActionGrants) {
  struct Case {
    std::vector<std::string> Read;
    std::vector<std::string> Write;
    std::string_view Where;
    sql::Values Args;
  };
  // Each case gives the scopes held for read and for write, then the condition and arguments
  // expected when both are required. "users:*" does not reach "global.users:" scopes, and "abc" or
  // an empty text after ":id:" is no number, so these end in " 1 = 0".
  const Case cases[] = {
      {{"*"}, {"global.users:id:1", "global.users:*"}, " 1 = 1"},
      {{"global.users:id:*"},
       {"global.users:id:9", "global.users:id:4", "global.users:id:9"},
       " u.id IN (?,?)",
       {4, 9}},
      {{"global.users:id:4", "global.users:id:5"}, {"*"}, " u.id IN (?,?)", {4, 5}},
      {{"global.users:id:4", "global.users:id:5"}, {"global.users:id:5", "global.users:id:6"}, " u.id IN (?)", {5}},
      {{"global.users:id:4", "global.users:id:4"}, {"global.users:id:5"}, " 1 = 0"},
      {{"users:*", "users:id:4"}, {"global.users:id:4"}, " 1 = 0"},
      {{"global.users:id:abc", "global.users:id:"}, {"*"}, " 1 = 0"},
      {{"*"}, {}, " 1 = 0"},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::PrintToString(std::tie(test.Read, test.Write)));
    const user::SignedInUser user{.OrgID = 2, .Permissions = {{2, {{"read", test.Read}, {"write", test.Write}}}}};
    const SQLFilter filter = MUST(Filter(&user, "u.id", "global.users:id:", {"read", "write"}));
    EXPECT_EQ(filter.Where, test.Where);
    EXPECT_TRUE(filter.Args == test.Args);
  }
}

TEST(SQLFilterTest, TakesOtherAttributesAsTexts) {
  const user::SignedInUser user{.OrgID = 2,
                                .Permissions = {{2, {{"read", {"dashboards:uid:7", "dashboards:uid:a:b"}}}}}};
  // The prefix does not end in ":id:", so 7 is bound as the text "7".
  EXPECT_TRUE(MUST(Filter(&user, "dashboard.uid", "dashboards:uid:", {"read"})).Args == (sql::Values{"7", "b"}));
  EXPECT_EQ(MUST(Filter(&user, "dashboard.uid", "dashboards:uid:", {"read", "write"})).Where, " 1 = 0");
}

TEST(SQLFilterTest, WithoutActionsLetsEveryRowPass) {
  // Organisation 2 has an entry, though an empty one; without it Filter would fail before looking
  // at the actions.
  const user::SignedInUser user{.OrgID = 2, .Permissions = {{2, {}}}};
  EXPECT_EQ(MUST(Filter(&user, "id", "users:id:", {})).Where, " 1 = 1");
}

TEST(SQLFilterTest, RefusesUnknownColumnsAndUsersWithoutPermissions) {
  user::SignedInUser user{.OrgID = 2, .Permissions = {{2, {{"read", {"*"}}}}}};
  EXPECT_FAILS(Filter(&user, "user.id", "users:id:", {"read"}), "sqlID is not in the accept list");
  EXPECT_FAILS(Filter(nullptr, "id", "users:id:", {"read"}), "missing permissions");
  // Permissions exist for organisation 2 alone, so switching the current one makes the lookup
  // fail.
  user.OrgID = 3;
  EXPECT_FAILS(Filter(&user, "id", "users:id:", {"read"}), "missing permissions");
}

}  // namespace
}  // namespace lumeris::accesscontrol
