#include "pkg/models/user.h"
#include "pkg/services/sqlstore/testkit/accounts.h"
#include "pkg/services/user/filter.h"

namespace lumeris::sqlstore::testkit {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// The members of a team who are among some users.
class TeamFilter final : public user::Filter {
 public:
  std::optional<user::JoinCondition> JoinCondition() const override {
    return user::JoinCondition{"INNER", "team_member", "team_member.user_id = u.id"};
  }
  std::optional<user::WhereCondition> WhereCondition() const override {
    return user::WhereCondition{"team_member.team_id = ?", 7};
  }
  std::optional<user::InCondition> InCondition() const override { return user::InCondition{"u.id", {2, 3}}; }
};

class UserSearchTest : public AccountsTest {
 protected:
  /// Also checks the total of a search without pages.
  std::vector<std::string> Logins(models::SearchUsersQuery query) {
    query.SignedInUser = &reader;
    const models::SearchUserQueryResult found = MUST(store.SearchUsers(ctx, query));
    EXPECT_EQ(found.TotalCount, query.Limit == 0 ? found.Users.size() : 4);
    return Pluck(found.Users, &models::UserSearchHitDTO::Login);
  }

  user::SignedInUser reader = Holder({{"users:read", {"global.users:*"}}});
  const int64_t cy = NewUser("cy", {.Name = "CORP\\Abbot"});
  const int64_t bob = NewUser("bob", {.Email = "crab@sea", .IsDisabled = true});
  const int64_t otherOrg = NewOrg("Other");
  const int64_t abe = NewUser("abe", {.Email = "first@sea", .OrgID = otherOrg});
  const int64_t robot = NewUser("abacus", {.IsServiceAccount = true});
};
ON_ALL_DATABASES(UserSearchTest);

TEST_P(UserSearchTest, RestrictsAndPages) {
  EXPECT_THAT(Logins({}), ElementsAre("abe", "admin", "bob", "cy"));
  EXPECT_THAT(Logins({.Query = "AB"}), ElementsAre("abe", "bob", "cy"));
  EXPECT_THAT(Logins({.Query = "\\"}), ElementsAre("cy"));
  EXPECT_THAT(Logins({.Query = "corp\\a%t"}), ElementsAre("cy"));
  EXPECT_THAT(Logins({.OrgId = otherOrg, .Query = "ab"}), ElementsAre("abe"));
  EXPECT_THAT(Logins({.IsDisabled = true}), ElementsAre("bob"));
  EXPECT_THAT(Logins({.IsDisabled = false}), ElementsAre("abe", "admin", "cy"));
  EXPECT_THAT(Logins({.Page = 0, .Limit = 1}), ElementsAre("abe"));
  EXPECT_THAT(Logins({.Page = 2, .Limit = 3}), ElementsAre("cy"));
  EXPECT_THAT(Logins({.Page = INT64_MAX, .Limit = 3}), IsEmpty());
}

TEST_P(UserSearchTest, AppliesFilters) {
  InsertRow(store, "team_member", {{"team_id", 7}, {"user_id", cy}});
  InsertRow(store, "team_member", {{"team_id", 8}, {"user_id", bob}});
  InsertRow(store, "team_member", {{"team_id", 7}, {"user_id", abe}});
  EXPECT_THAT(Logins({.Filters = {std::make_shared<TeamFilter>()}}), ElementsAre("cy"));
}

TEST_P(UserSearchTest, KnowsTheNewestExternalLogin) {
  InsertRow(store, "user_auth", {{"user_id", bob}, {"auth_module", "ldap"}, {"created", "2023-01-01 00:00:00"}});
  InsertRow(store, "user_auth", {{"user_id", bob}, {"auth_module", "jwt"}, {"created", "2022-01-01 00:00:00"}});
  EXPECT_THAT(Logins({.AuthModule = "ldap"}), ElementsAre("bob"));
  EXPECT_THAT(Logins({.AuthModule = "jwt"}), IsEmpty());

  const auto hits = MUST(store.SearchUsers(ctx, {.SignedInUser = &reader})).Users;
  ASSERT_EQ(hits.size(), 4);
  EXPECT_THAT(hits[1].AuthModule.Modules, IsEmpty());
  EXPECT_TRUE(hits[1].IsAdmin);
  EXPECT_THAT(hits[2].AuthModule.Modules, ElementsAre("ldap"));
  EXPECT_EQ(std::tie(hits[2].Id, hits[2].Email, hits[2].IsDisabled, hits[2].LastSeenAtAge),
            std::tuple(bob, "crab@sea", true, "10 years"));
}

TEST_P(UserSearchTest, ShowsOnlyWhomTheCallerMayRead) {
  reader = Holder({{"users:read", {text::Format("global.users:id:%d", bob)}}});
  EXPECT_THAT(Logins({.Query = "ab"}), ElementsAre("bob"));
  reader = Holder({});
  EXPECT_THAT(Logins({}), IsEmpty());
  EXPECT_FAILS(store.SearchUsers(ctx, {}), "missing permissions");
  around.Cfg.RBACEnabled = false;
  EXPECT_EQ(Logins({}).size(), 4);
}

}  // namespace
}  // namespace lumeris::sqlstore::testkit
